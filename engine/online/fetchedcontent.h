#pragma once

// Remembers which user-made content this machine has, so that it is not downloaded again.

#include "engine/fileio/kzfilename.h"
#include "engine/online/steamdownloadablecontentmap.h"

class FetchedContent {
public:
    // Forgets content whose files are gone.
    void Load();
    void Save();

    // The handle is that of the content's context.
    bool Contains(u64 handle) const;
    // The content's files are the packs beside its context.
    void Add(u64 handle, const KZFileName& contextName);

private:
    bool SerializeContexts(bool write);
    bool SerializeFiles(bool write);
    bool IsMissing(u64 handle) const;

    SteamDownloadableContentMap mContexts; // without items
    // These are parallel arrays of a file and the context that it belongs to.
    KZArray<KZString> mFileNames;
    KZArray<u64> mFileContexts;
};
