#pragma once

// Which item unlocks which downloadable content.

#include "engine/fileio/kzrecord.h"

struct SteamDownloadableContentMap : KZSerializable {
    // These are parallel arrays of the item that a player must own and the handle of the content that it
    // unlocks.
    KZArray<u32> mItemIds;
    KZArray<u64> mContentHandles;

    KZ_PLAIN_RECORD(SteamDownloadableContentMap, KZSerializable, 1, mItemIds, mContentHandles)
};
