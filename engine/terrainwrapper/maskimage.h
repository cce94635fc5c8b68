#pragma once

// A grid of weights from 0 to 255, for the terrain's textures and scattered models. Its file holds "MASK", a
// reserved word, the width, the height, and one byte for each cell. The first row is the terrain's far edge.

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/kztypes.h"

class KZRawDataAsset;
class KZStream;
class KZString;

class MaskImage {
public:
    static constexpr u32 cMagic = 0x4B53414D;
    static constexpr u32 cMaxSize = 4096;

    // A damaged or oversized file is logged with the name, and leaves the image unchanged.
    bool Load(KZStream* stream, const KZString& name);
    // Returns false without a log line for an asset that is null or has not loaded.
    bool Load(const KZRawDataAsset* asset);

    u32 GetWidth() const { return mWidth; }
    u32 GetHeight() const { return mHeight; }
    bool IsEmpty() const { return mData.empty(); }
    u8 GetValue(u32 column, u32 row) const { return mData[row * mWidth + column]; }

private:
    u32 mWidth = 0;
    u32 mHeight = 0;
    KZArray<u8> mData;
};
