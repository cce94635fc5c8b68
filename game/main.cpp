#include "engine/core/kzmain.h"
#include "game/core/gameclasses.h"
#include "game/vorlune.h"

int main(int argumentCount, char** arguments) {
    InstallGameFactories();
    Vorlune game;
    return KZMain(&game, argumentCount, arguments);
}
