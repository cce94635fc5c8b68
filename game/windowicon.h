#pragma once

#include "host/window/icon.h"

// The picture of the beacon, which stands for the game's windows on the desktop.
host::window::Icon MakeWindowIcon();
