#pragma once

// The leaderboards and their columns.

#include "engine/fileio/kzrecord.h"

struct KZLeaderboardColumnDescription : KZSerializable {
    u8 mAlignmentType = 0;
    u8 mColumnType = 0;
    KZString mFriendlyName;
    bool mVisible = false;

    KZ_RECORD(KZLeaderboardColumnDescription, KZSerializable, 0, 0xC5C6BFBB, mAlignmentType, mColumnType,
              mFriendlyName, mVisible)
};

struct KZLeaderboardDescription : KZSerializable {
    KZArray<KZLeaderboardColumnDescription> mColumns;
    KZString mFriendlyName;
    KZString mNameId;
    bool mRepresentsActualLeaderboard = false;

    KZ_RECORD(KZLeaderboardDescription, KZSerializable, 2, 0x30BEA9F7, mColumns, mFriendlyName, mNameId,
              mRepresentsActualLeaderboard)
};

struct KZLeaderboardDescriptions : KZSerializable {
    KZArray<KZOwned<KZLeaderboardDescription>> mLeaderboards;

    KZ_RECORD(KZLeaderboardDescriptions, KZSerializable, 0, 0xF661056A, mLeaderboards)
};
