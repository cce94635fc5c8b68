#include "game/ui/menus/shellscreens.h"

void InstallMenuFactories() {
    KZClassTypes::InstallFactories<ShellBackground>();
}
