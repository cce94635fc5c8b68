#pragma once

// The number by which messages address an object. Managers have fixed handles, and every other message target
// gets the next free one when it is registered. Handles are never reused, so it is safe to keep one after its
// object is deleted.

#include "engine/utilities/kztypes.h"

using RuntimeHandle = u32;
// The handle of a replicated object. It is the same on every machine of a network game.
using RuntimeNetworkHandle = u32;

constexpr RuntimeHandle cNoHandle = 0;
constexpr RuntimeHandle cSubscribers = 2; // as a destination, all subscribers of the message's type

constexpr RuntimeHandle cAudioManagerHandle = 3;
constexpr RuntimeHandle cCollisionManagerHandle = 4;
constexpr RuntimeHandle cGameManagerHandle = 6;
constexpr RuntimeHandle cGraphicsManagerHandle = 7;
constexpr RuntimeHandle cDeviceManagerHandle = 8;
constexpr RuntimeHandle cInputLayerManagerHandle = 9;
constexpr RuntimeHandle cUserManagerHandle = 10;
constexpr RuntimeHandle cMessageManagerHandle = 11;
constexpr RuntimeHandle cObjectManagerHandle = 12;
constexpr RuntimeHandle cScriptManagerHandle = 13;
constexpr RuntimeHandle cAssetManagerHandle = 14;
constexpr RuntimeHandle cDLCManagerHandle = 15;
constexpr RuntimeHandle cCheatManagerHandle = 16;
constexpr RuntimeHandle cUIManagerHandle = 17;
constexpr RuntimeHandle cLightManagerHandle = 18;
constexpr RuntimeHandle cNetworkManagerHandle = 19;
constexpr RuntimeHandle cOnlineManagerHandle = 20;
constexpr RuntimeHandle cNetworkGameHandle = 24;
constexpr RuntimeHandle cNetworkGameSearchHandle = 25;
constexpr RuntimeHandle cGameWorldHandle = 29;

constexpr RuntimeHandle cFirstRuntimeHandle = 200000000;
constexpr RuntimeNetworkHandle cFirstNetworkHandle = 1200000000;

constexpr bool IsNetworkHandle(RuntimeHandle handle) {
    return handle >= cFirstNetworkHandle;
}
