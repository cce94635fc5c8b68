#include "engine/core/app/kzmain.h"
#include "game/gameclasses.h"
#include "game/vorlune.h"

int main(int argumentCount, char** arguments) {
    InstallGameFactories();
    Vorlune game;
    return KZMain(&game, argumentCount, arguments);
}
