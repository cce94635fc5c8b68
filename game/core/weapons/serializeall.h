#pragma once

#include "engine/fileio/kzserialize.h"

// Writes or reads the values in order, up to the first that fails.
template <class... Values>
bool SerializeAll(KZSerializeContext* context, KZStream* stream, bool isWriting, Values&... values) {
    return (KZSerialize(context, stream, isWriting, &values) && ...);
}
