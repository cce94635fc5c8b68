#include "engine/online/fetchedcontent.h"

#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzserialize.h"
#include "engine/online/kzdownloadablecontent.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

namespace {

constexpr const char* cPackExtension = "kzz";

// Calls the function with a context and the open stream of a file in the player's folder. Returns false if that failed.
template <class Serialize>
bool SerializeFile(const char* name, bool write, Serialize&& serialize) {
    const KZFileName folder = KZFile::GetDocumentsFolder() + "\\VU2\\";
    const KZFileName fileName = folder + name;
    KZFile::CreateDirectories(folder);
    if (!write && !KZFile::Exists(fileName))
        return false;
    KZStream stream;
    KZSerializeContext context(fileName);
    const bool ok = stream.Open(fileName, write) && serialize(&context, &stream) && stream.Close();
    if (!ok)
        KZLogPrintf(KZLogCategory::FileIO, KZLogLevel::Warning, "Could not %s cache file: %s",
                    write ? "write to" : "open", fileName.GetUtf8Ptr());
    return ok;
}

} // namespace

void FetchedContent::Load() {
    *this = {};
    if (!SerializeContexts(false))
        mContexts = {};
    if (!SerializeFiles(false) || mFileNames.size() != mFileContexts.size()) {
        mFileNames.clear();
        mFileContexts.clear();
    }
    std::erase_if(mContexts.mContentHandles, [this](u64 handle) { return IsMissing(handle); });
    mContexts.mItemIds.resize(mContexts.mContentHandles.size());
}

void FetchedContent::Save() {
    SerializeContexts(true);
    SerializeFiles(true);
}

bool FetchedContent::SerializeContexts(bool write) {
    return SerializeFile("ucc.cache", write, [&](KZSerializeContext* context, KZStream* stream) {
        return mContexts.Serialize(context, stream, write);
    });
}

bool FetchedContent::SerializeFiles(bool write) {
    return SerializeFile("ucc.files", write, [&](KZSerializeContext* context, KZStream* stream) {
        return KZSerialize(context, stream, write, &mFileNames) &&
               KZSerialize(context, stream, write, &mFileContexts);
    });
}

// Earlier versions of the game did not note the files. They are taken to be there unless there are no packs at all.
bool FetchedContent::IsMissing(u64 handle) const {
    if (!std::ranges::count(mFileContexts, handle)) {
        KZArray<KZFileName> packs;
        KZFile::GetFileNames(&packs, SteamDownloadableContent::cContentFolder, cPackExtension, true, true);
        return packs.empty();
    }
    for (size_t i = 0; i < mFileNames.size(); ++i) {
        if (mFileContexts[i] == handle && !KZFile::Exists(mFileNames[i]))
            return true;
    }
    return false;
}

bool FetchedContent::Contains(u64 handle) const {
    return std::ranges::count(mContexts.mContentHandles, handle) > 0;
}

void FetchedContent::Add(u64 handle, const KZFileName& contextName) {
    mContexts.mItemIds.push_back(0);
    mContexts.mContentHandles.push_back(handle);
    KZArray<KZFileName> packs;
    KZFile::GetFileNames(&packs, contextName.GetDirectory(), cPackExtension, false, true);
    for (const KZFileName& pack : packs) {
        mFileNames.push_back(pack);
        mFileContexts.push_back(handle);
    }
}
