#pragma once

// A key and its value.

#include "engine/fileio/kzrecord.h"

struct KZStringPair : KZSerializable {
    KZString mKey;
    KZString mValue;

    KZ_RECORD(KZStringPair, KZSerializable, 0, 0x2088E674, mKey, mValue)
};
