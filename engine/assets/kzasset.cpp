/*
 * Handles an asset's reference count, state timing and parse step. LoadNow gets the bytes, from a
 * pack if there is one, lets the derived Load parse them and reports the result to the asset
 * manager through AssetLoadComplete. The code here replaces the stream only through SetStream,
 * which keeps its references balanced.
 */
#include "engine/assets/kzasset.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzpackfileasset.h"
#include "engine/core/kzgamemanager.h"
#include "engine/utilities/debug/kzlog.h"

#include <zlib.h>

KZAsset::KZAsset() : mStateStartTime(gGameTime.load()) {}

KZAsset::~KZAsset() {
    SetStream(nullptr);
}

void KZAsset::AddRef() {
    // The increment is atomic and returns this thread's own result, so just one caller sees the
    // step from 0 to 1.
    if (++mRefCount == 1)
        gpAssetManager->RequestDependencies(*this);
}

i32 KZAsset::Release() {
    const i32 count = --mRefCount;
    KZ_ASSERT(count >= 0,
              "We've got a reference counting problem for %s ( %d. )  It should never go below 0 ( %d )!",
              mFileName.GetUtf8Ptr(), mRadId, count);
    if (count == 0)
        gpAssetManager->OnUnreferenced(mRadId);
    return count;
}

void KZAsset::Load(bool*) {}

void KZAsset::AssetLoadComplete() {
    // A reload completes again on the same object, so the check covers only the first load.
    if (!IsReloading() && mLoadCompleteReported) {
        KZ_FAIL("AssetLoadComplete should only be called once per resource ( %s )!", mFileName.GetUtf8Ptr());
        return;
    }
    mLoadCompleteReported = true;
    gpAssetManager->FinishAssetLoad(this, mLoadSucceeded);
}

void KZAsset::SetStream(KZStream* stream) {
    // The new stream is referenced before the old one is released, so passing the current stream
    // again cannot drop its last reference.
    if (stream)
        stream->AddRef();
    KZStream* old = mStream;
    mStream = stream;
    if (old)
        old->Release();
}

bool KZAsset::ReleaseStreamAndHandleFailure() {
    SetStream(nullptr);
    return OnLoadFailed();
}

KZAssetState KZAsset::SetState(KZAssetState state) {
    const KZAssetState old = mState;
    if (state != old) {
        mStateTimes[static_cast<u32>(old)] = gGameTime - mStateStartTime;
        mStateStartTime = gGameTime.load();
    }
    mState = state;
    return old;
}

f64 KZAsset::GetStateTime(KZAssetState state) const {
    return state == GetState() ? gGameTime - mStateStartTime : mStateTimes[static_cast<u32>(state)].load();
}

f64 KZAsset::GetTotalLoadTime() const {
    f64 total = 0.0;
    // Relies on the enum order: Unloaded to Parsing are 0 to 6, and Loaded and Failed come after
    // them. A new loading state must be placed before Parsing to be counted.
    for (u32 state = 0; state <= static_cast<u32>(KZAssetState::Parsing); ++state)
        total += GetStateTime(static_cast<KZAssetState>(state));
    return total;
}

void KZAsset::LoadNow() {
    bool loadComplete = true;
    // If unpacking fails, loadComplete stays true, so the failure is still reported below.
    if (mPackFile && !ReadPackedStream())
        mLoadSucceeded = false;
    else if (KZ_ASSERT(mStream, "We should have a valid data stream now in %s!", mFileName.GetUtf8Ptr()))
        Load(&loadComplete);
    if (loadComplete)
        AssetLoadComplete();
}

// Extracts the asset's data from its pack. Returns false if the pack does not match its map.
bool KZAsset::ReadPackedStream() {
    KZStream* pack = mPackFile->GetStream();
    // Equal sizes mean that the data is stored uncompressed, so a child stream over its range is
    // enough.
    if (mPackedSize == mUnpackedSize) {
        SetStream(KZStream::CreateChildStream(pack, mPackOffset, mPackedSize));
        return KZ_ASSERT(mStream, "We need a valid child stream!");
    }
    // The sum needs 64 bits. With an offset of 4294967000 and a size of 1000, a 32-bit sum would
    // wrap to 704 and pass.
    if (!KZ_ASSERT(u64(mPackOffset) + mPackedSize <= pack->GetSize(), "We need a valid child stream!"))
        return false;
    SetStream(KZStream::Create());
    if (!mStream || !mStream->AllocateBuffer(mUnpackedSize, mMemoryCategory)) {
        KZ_FAIL("Failed to create a memory stream for uncompressing a resource (%s)!",
                mFileName.GetUtf8Ptr());
        return false;
    }
    // Holds the buffer's capacity on entry and the bytes written on return. Data that is too short
    // still gives Z_OK, so the size is compared afterwards.
    uLongf size = mUnpackedSize;
    const int result = uncompress(mStream->GetBuffer(), &size, pack->GetBuffer() + mPackOffset, mPackedSize);
    if (!KZ_ASSERT(result == Z_OK, "Failed to uncompress asset (%s - %d)", mFileName.GetUtf8Ptr(), result))
        return false;
    return KZ_ASSERT(size == mUnpackedSize,
                     "The uncompressed asset size didn't match what we expected! (%s - %d != %d)",
                     mFileName.GetUtf8Ptr(), static_cast<u32>(size), mUnpackedSize);
}
