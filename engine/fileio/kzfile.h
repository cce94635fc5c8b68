#pragma once

// The file system. Names are KZFileNames, relative ones start at the working folder. A name that does not
// exist as written is looked up without regard to case, since content from other systems spells its folders
// freely; a new file keeps the spelling given.

#include "engine/allocator/kzcontainers.h"
#include "engine/fileio/kzfilename.h"

#include <string>

class KZFile {
public:
    // A file or a folder.
    static bool Exists(const KZFileName& name);
    static bool Delete(const KZFileName& name);

    // In units of 100 ns since 1601-01-01 UTC. False for a missing file.
    static bool GetLastWriteTime(const KZFileName& name, u64* time);

    // Appends the folder's files with the extension (any case; without its dot), sorted by name. Full paths
    // begin with the folder as given, the others are bare names.
    static void GetFileNames(KZArray<KZFileName>* names, const KZFileName& folder, const KZString& extension,
                             bool recurse, bool fullPaths);

    // Makes every missing folder along the name and the last one too. True also when all existed.
    static bool CreateDirectories(const KZFileName& name);

    // "name.ext" gives "name0001.ext", or the first number after it that is free.
    static KZFileName MakeUniqueFileName(const KZFileName& name, u32* number = nullptr);

    // The working folder and the name, cut to the buffer's size. Always true.
    static bool GetFullPath(char* buffer, u32 size, const KZFileName& name);

    // The user's folder for documents, without a separator at its end.
    static KZFileName GetDocumentsFolder();

    // The name as the operating system takes it, for libraries that open files themselves.
    static std::string GetNativeName(const KZFileName& name);
};

// -1, 0 or 1.
int KZCompareFileTime(u64 a, u64 b);
