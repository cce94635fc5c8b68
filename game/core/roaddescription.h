#pragma once

// A road: its materials, and the models that make up its length.

#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"

struct RoadSegment : KZSerializable {
    KZString mModelFileName;
    f32 mWeight = 0.0f; // of a random choice

    KZ_RECORD(RoadSegment, KZSerializable, 0, 0xB885750E, mModelFileName, mWeight)
};

KZ_ENUM(RoadSequenceMode, u8, Random, NeverTwiceInARow, InOrder);

struct RoadDescription : KZSerializable {
    KZString mMaterialListName;
    KZArray<RoadSegment> mRoadSegments;
    RoadSequenceMode mSequenceMode{};

    KZ_RECORD(RoadDescription, KZSerializable, 0, 0x514971DF, mMaterialListName, mRoadSegments, mSequenceMode)
};
