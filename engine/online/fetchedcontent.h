#pragma once

// Remembers which user-made content this machine has, so that it is not downloaded again.
//
// A player removes content by deleting its folder. Content is damaged if the folder is there without one of the files,
// and missing if this game's folder has never had it.

#include "engine/fileio/kzfilename.h"
#include "engine/online/steamdownloadablecontentmap.h"

class FetchedContent {
public:
    void Load();
    void Save();

    // The handle is that of the content's context. Also returns true for content that the player has removed.
    bool Contains(u64 handle) const;
    // The content's files are the packs beside its context.
    void Add(u64 handle, const KZFileName& contextName);

private:
    bool SerializeContexts(bool write);
    bool SerializeFiles(bool write);
    bool SerializeSeen(bool write);

    SteamDownloadableContentMap mContexts; // without items
    // These are parallel arrays of a file and the context that it belongs to.
    KZArray<KZString> mFileNames;
    KZArray<u64> mFileContexts;
    KZArray<u64> mSeenHere; // the contexts that this game's folder has had
};
