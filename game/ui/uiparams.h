#pragma once

// The records that the openers of panels and message boxes pass to their scenes.

#include "engine/core/kzruntimehandle.h"
#include "engine/fileio/kzserializable.h"
#include "engine/utilities/kzstring.h"

class MissionSystem;

struct TowerUIParams : KZTypedClass {
    RuntimeHandle mBlockHandle = cNoHandle; // the pad, for the build and upgrade panels
    KZSafePtr<MissionSystem> mMissionSystem;
    i32 mPlayer = 1; // the local player, 1 or 2

    KZ_CLASS(TowerUIParams, KZTypedClass)
};

struct MessageBoxUIParams : KZTypedClass {
    KZString mTitle;
    KZString mText;
    KZArray<KZString> mButtonLabels;
    i32 mTimer = -1; // in milliseconds; -1 for no countdown
    RuntimeHandle mAnswerTarget = cNoHandle;

    KZ_CLASS(MessageBoxUIParams, KZTypedClass)
};
