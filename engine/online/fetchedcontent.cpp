#include "engine/online/fetchedcontent.h"

#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzserialize.h"
#include "engine/online/kzdownloadablecontent.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

namespace {

// Calls the function with a context and the open stream of the file. Returns false if that failed.
template <class Serialize>
bool SerializeFile(const KZFileName& fileName, bool write, Serialize&& serialize) {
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
}

void FetchedContent::Save() {
    SerializeContexts(true);
    SerializeFiles(true);
}

bool FetchedContent::SerializeContexts(bool write) {
    const KZFileName folder = KZFile::GetDocumentsFolder() + "\\VU2\\";
    KZFile::CreateDirectories(folder);
    return SerializeFile(folder + "ucc.cache", write, [&](KZSerializeContext* context, KZStream* stream) {
        return mContexts.Serialize(context, stream, write);
    });
}

bool FetchedContent::SerializeFiles(bool write) {
    return SerializeFile("ucc.files", write, [&](KZSerializeContext* context, KZStream* stream) {
        return KZSerialize(context, stream, write, &mFileNames) &&
               KZSerialize(context, stream, write, &mFileContexts);
    });
}

// Players remove content by deleting its folder. If the folder is there without one of the files, it is damaged.
bool FetchedContent::Contains(u64 handle) const {
    const auto isLost = [](const KZFileName& file) {
        return !KZFile::Exists(file) && KZFile::Exists(file.GetDirectory());
    };
    bool isListed = false;
    for (size_t i = 0; i < mFileNames.size(); ++i) {
        if (mFileContexts[i] == handle && isLost(mFileNames[i]))
            return false;
        isListed |= mFileContexts[i] == handle;
    }
    return isListed && std::ranges::count(mContexts.mContentHandles, handle) > 0;
}

void FetchedContent::Add(u64 handle, const KZFileName& contextName) {
    if (!std::ranges::count(mContexts.mContentHandles, handle)) {
        mContexts.mItemIds.push_back(0);
        mContexts.mContentHandles.push_back(handle);
    }
    KZArray<KZFileName> packs;
    KZFile::GetFileNames(&packs, contextName.GetDirectory(), "kzz", false, true);
    for (const KZFileName& pack : packs) {
        mFileNames.push_back(pack);
        mFileContexts.push_back(handle);
    }
}
