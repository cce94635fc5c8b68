/*
 * Reads a mask from a stream, or from an asset by attaching a stream to its bytes and passing that
 * on. The header's checks all come before the first change to a member.
 */
#include "engine/terrainwrapper/maskimage.h"

#include "engine/assets/kzdataassets.h"
#include "engine/utilities/debug/kzlog.h"

bool MaskImage::Load(KZStream* stream, const KZString& name) {
    const auto refuse = [&](const char* problem) {
        KZLogPrintf(KZLogCategory::Terrain, KZLogLevel::Error, "%s: %s", problem, name.GetUtf8Ptr());
        return false;
    };
    struct {
        u32 mMagic, mReserved, mWidth, mHeight;
    } header;
    if (!stream->SetPosition(0) || !stream->Read(&header, sizeof header) || header.mMagic != cMagic)
        return refuse("Invalid header on mask file");
    if (header.mWidth > cMaxSize || header.mHeight > cMaxSize)
        return refuse("The mask is too large");
    // The limit on both sides keeps this product within a u32: 4096 * 4096 is 16777216. Checking
    // it against the bytes left also stops a false header from causing a large allocation.
    const u32 size = header.mWidth * header.mHeight;
    if (size > stream->GetBytesLeft())
        return refuse("The mask is shorter than its header says");
    mWidth = header.mWidth;
    mHeight = header.mHeight;
    mData.resize(size);
    return stream->Read(mData.data(), size);
}

bool MaskImage::Load(const KZRawDataAsset* asset) {
    if (!asset || !asset->HasData())
        return false;
    KZStream stream;
    stream.AttachBuffer(asset->GetData(), asset->GetStreamSize());
    return Load(&stream, asset->GetFileName());
}
