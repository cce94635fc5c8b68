#include "engine/core/devtools/kzdebugassetfetcher.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/core/devtools/kzdebugchannel.h"
#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzstream.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <charconv>

void KZDebugAssetFetcher::RequestAsset(KZAsset* asset) {
    {
        KZScopedLock lock(mLock);
        mRequestedAssets.push_back(asset);
    }
    const char* name = asset->GetFileName().GetUtf8Ptr();
    KZLogPrintf(KZLogCategory::DebugChannel, KZLogLevel::Info, "Requested %s over the debug channel", name);
    gpDebugChannel->SendCommand(KZDebugChannel::Kind::AssetRequest, KZFormat("requestasset %s", name));
}

u64 KZDebugAssetFetcher::GetAssetLastWriteTime(const KZAsset& asset) const {
    KZScopedLock lock(mLock);
    const auto time = mAssetTimes.find(asset.GetRadId());
    return time != mAssetTimes.end() ? time->second : 0;
}

void KZDebugAssetFetcher::OnAssetChanged(const KZDebugCommand& command) {
    const KZString& file = command.mWords[1];
    const std::string_view word = command.mWords[2];
    u64 time = 0;
    std::from_chars(word.data(), word.data() + word.size(), time);
    const u32 id = gpAssetManager->FindAssetId(file);
    if (id != cNoRadId) {
        KZScopedLock lock(mLock);
        mAssetTimes[id] = time;
    }
    // The tool may have changed another copy of the game.
    const KZFileName path = gpAssetManager->GetCompiledAssetDirectory() + file + "bin";
    u64 ownTime = 0;
    if (!gpCommandLineArgs->IsSpecified(KZOption::AssetsFromAmp) &&
        (!KZFile::GetLastWriteTime(path, &ownTime) || KZCompareFileTime(ownTime, time) < 0))
        gpDebugChannel->Reply(command, KZFormat("WARNING: The running game reads %s, which has not changed",
                                                KZFile::GetNativeName(path).c_str()));
    KZLogPrintf(KZLogCategory::DebugChannel, KZLogLevel::Info,
                gpAssetManager->RequestReload(file) ? "Queued %s to be reloaded"
                                                    : "Failed to queue %s to be reloaded",
                file.GetUtf8Ptr());
}

void KZDebugAssetFetcher::OnAssetFile(const KZDebugCommand& command) {
    KZSafePtr<KZAsset> asset;
    {
        const u32 id = gpAssetManager->FindAssetId(command.mWords[1]);
        KZScopedLock lock(mLock);
        std::erase_if(mRequestedAssets, [&](const KZSafePtr<KZAsset>& requested) {
            if (requested && requested->GetRadId() != id)
                return false;
            if (requested)
                asset = requested;
            return true;
        });
    }
    if (!asset || asset->GetState() != KZAssetState::FileIO)
        return;
    KZStream* stream = KZStream::Create();
    if (command.mPayloadSize > 0 && stream->AllocateBuffer(command.mPayloadSize)) {
        stream->Write(command.mPayload, command.mPayloadSize);
        stream->SetPosition(0);
    }
    asset->SetStream(stream);
    gpAssetManager->OnAssetFileIOComplete(asset, true);
}

void KZDebugAssetFetcher::CancelRequests() {
    for (const KZSafePtr<KZAsset>& asset : TakeRequests()) {
        if (asset && asset->GetState() == KZAssetState::FileIO)
            gpAssetManager->OnAssetFileIOComplete(asset, false);
    }
}

void KZDebugAssetFetcher::RepeatRequests() {
    for (const KZSafePtr<KZAsset>& asset : TakeRequests()) {
        if (asset)
            RequestAsset(asset);
    }
}

KZArray<KZSafePtr<KZAsset>> KZDebugAssetFetcher::TakeRequests() {
    KZScopedLock lock(mLock);
    return std::exchange(mRequestedAssets, {});
}
