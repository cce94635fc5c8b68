/*
 * Keeps the record of fetched content in three cache files and checks it against the disk. The
 * context handles and the list of pack files lie in the player's documents folder, while ucc.seen
 * is opened by its bare name. Load replaces the whole state, Add extends it in memory, and only
 * Save writes it back.
 */
#include "engine/online/fetchedcontent.h"

#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzserialize.h"
#include "engine/online/kzdownloadablecontent.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

namespace {

constexpr const char* cPackExtension = "kzz";

// Calls the function with a context and the open stream of the file. Returns false if that failed.
template <class Serialize>
bool SerializeFile(const KZFileName& fileName, bool write, Serialize&& serialize) {
    // A missing cache is an ordinary case when reading, so it fails without a warning.
    if (!write && !KZFile::Exists(fileName))
        return false;
    KZStream stream;
    KZSerializeContext context(fileName);
    // Closing counts towards success, so an error that only shows up there is reported too.
    const bool ok = stream.Open(fileName, write) && serialize(&context, &stream) && stream.Close();
    if (!ok)
        KZLogPrintf(KZLogCategory::FileIO, KZLogLevel::Warning, "Could not %s cache file: %s",
                    write ? "write to" : "open", fileName.GetUtf8Ptr());
    return ok;
}

KZFileName GetPlayerFolder() {
    const KZFileName folder = KZFile::GetDocumentsFolder() + "\\VU2\\";
    KZFile::CreateDirectories(folder);
    return folder;
}

// If the list of files is lost, they are taken to be there unless there are no packs at all. Fetching them again could
// replace newer ones that their author has packed.
bool HasAnyPacks() {
    KZArray<KZFileName> packs;
    KZFile::GetFileNames(&packs, SteamDownloadableContent::cContentFolder, cPackExtension, true, true);
    return !packs.empty();
}

} // namespace

void FetchedContent::Load() {
    *this = {};
    if (!SerializeContexts(false))
        mContexts = {};
    // Contains uses one index for both arrays, so lists of unequal length are dropped together.
    // Each cache is read on its own, and losing one leaves the others usable.
    if (!SerializeFiles(false) || mFileNames.size() != mFileContexts.size()) {
        mFileNames.clear();
        mFileContexts.clear();
    }
    if (!SerializeSeen(false))
        mSeenHere.clear();
}

void FetchedContent::Save() {
    // This runs before the writes so that ucc.seen includes the content added in this run.
    for (const u64 handle : mContexts.mContentHandles) {
        if (Contains(handle) && !std::ranges::count(mSeenHere, handle))
            mSeenHere.push_back(handle);
    }
    SerializeContexts(true);
    SerializeFiles(true);
    SerializeSeen(true);
}

bool FetchedContent::SerializeContexts(bool write) {
    return SerializeFile(GetPlayerFolder() + "ucc.cache", write,
                         [&](KZSerializeContext* context, KZStream* stream) {
                             return mContexts.Serialize(context, stream, write);
                         });
}

bool FetchedContent::SerializeFiles(bool write) {
    return SerializeFile(GetPlayerFolder() + "ucc.files", write,
                         [&](KZSerializeContext* context, KZStream* stream) {
                             return KZSerialize(context, stream, write, &mFileNames) &&
                                    KZSerialize(context, stream, write, &mFileContexts);
                         });
}

bool FetchedContent::SerializeSeen(bool write) {
    return SerializeFile("ucc.seen", write, [&](KZSerializeContext* context, KZStream* stream) {
        return KZSerialize(context, stream, write, &mSeenHere);
    });
}

bool FetchedContent::Contains(u64 handle) const {
    if (!std::ranges::count(mContexts.mContentHandles, handle))
        return false;
    for (size_t i = 0; i < mFileNames.size(); ++i) {
        const KZFileName file = mFileNames[i];
        // The first missing file decides. Say context 7 has packs a and b, and b is gone. If the
        // folder is still there, the result is false and 7 is fetched again. If the folder is gone
        // too, the result is true only if 7 is in mSeenHere, which means that the player removed
        // it.
        if (mFileContexts[i] == handle && !KZFile::Exists(file))
            return !KZFile::Exists(file.GetDirectory()) && std::ranges::count(mSeenHere, handle);
    }
    return std::ranges::count(mFileContexts, handle) || HasAnyPacks();
}

void FetchedContent::Add(u64 handle, const KZFileName& contextName) {
    if (!std::ranges::count(mContexts.mContentHandles, handle)) {
        // The zero keeps mItemIds as long as mContentHandles.
        mContexts.mItemIds.push_back(0);
        mContexts.mContentHandles.push_back(handle);
    }
    KZArray<KZFileName> packs;
    KZFile::GetFileNames(&packs, contextName.GetDirectory(), cPackExtension, false, true);
    for (const KZFileName& pack : packs) {
        mFileNames.push_back(pack);
        mFileContexts.push_back(handle);
    }
}
