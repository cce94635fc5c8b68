#include "engine/messages/kzremotestoragecontext.h"

#include "engine/fileio/kzserialize.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

namespace {

// The engine asserts on an unknown version word, so check it first. A context file may come from anybody.
bool HasKnownVersion(KZStream* stream) {
    u32 version = 0;
    return stream->ReadU32(&version) && (version == 1 || version == 0x01000000) && stream->SetPosition(0);
}

} // namespace

bool KZRemoteStorageContext::SerializeFile(const KZString& fileName, bool write) {
    mFileName = fileName;
    KZRemoteStorageContext read;
    KZSerializeContext context(mFileName);
    KZStream stream;
    if (!stream.Open(mFileName, write) || (!write && !HasKnownVersion(&stream)) ||
        !KZSerializeContext::SerializeVersion(&context, &stream, write) ||
        !KZSerializeContext::SerializeObject(&context, &stream, write, write ? this : &read) ||
        context.mSkippedBlock || (write && !stream.Close())) {
        KZLogPrintf(KZLogCategory::Online, KZLogLevel::Error,
                    "KZRemoteStorageContext serialization failed - %s", mFileName.GetUtf8Ptr());
        return false;
    }
    // The name inside the file is not used: the file may come from another player, and the name is later
    // written to and deleted.
    if (!write) {
        mAssets = std::move(read.mAssets);
        mUserID = read.mUserID;
    }
    return true;
}

KZRemoteStorageAsset* KZRemoteStorageContext::FindAsset(const KZString& name) {
    const KZFileName wanted = name;
    const auto found = std::ranges::find_if(mAssets, [&](const KZRemoteStorageAsset& asset) {
        return KZStrCmp(KZFileName(asset.mAssetName).GetUtf8Ptr(), wanted.GetUtf8Ptr(), true) == 0;
    });
    return found != mAssets.end() ? &*found : nullptr;
}
