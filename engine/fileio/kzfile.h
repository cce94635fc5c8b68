#pragma once

// File system functions. Names are KZFileNames, and relative ones start at the working directory. If a name
// does not exist as written, it is looked up case-insensitively, because content from other systems is
// inconsistent about case. A new file keeps the given spelling.

#include "engine/allocator/kzcontainers.h"
#include "engine/fileio/kzfilename.h"

#include <string>

class KZFile {
public:
    // Returns true for a folder as well as for a file.
    static bool Exists(const KZFileName& name);
    static bool Delete(const KZFileName& name);

    // The time is in units of 100 ns since 1601-01-01 UTC. Returns false if the file is missing.
    static bool GetLastWriteTime(const KZFileName& name, u64* time);

    // Appends the folder's files that have the extension, sorted by name. The extension has no dot and is
    // case-insensitive. With `fullPaths`, each name begins with the folder as given.
    static void GetFileNames(KZArray<KZFileName>* names, const KZFileName& folder, const KZString& extension,
                             bool recurse, bool fullPaths);

    // Creates the folder and any missing parents. Also returns true if it already exists.
    static bool CreateDirectories(const KZFileName& name);

    // Turns "name.ext" into "name0001.ext", or the first higher number that is not in use.
    static KZFileName MakeUniqueFileName(const KZFileName& name, u32* number = nullptr);

    // Joins the working directory and the name, truncated to fit the buffer. Always returns true.
    static bool GetFullPath(char* buffer, u32 size, const KZFileName& name);

    // Returns the folder for the user's files, without a trailing separator.
    static KZFileName GetDocumentsFolder();

    // Returns the name in the operating system's form, for libraries that open files themselves.
    static std::string GetNativeName(const KZFileName& name);
};

// Returns -1, 0 or 1 if a is earlier than, equal to or later than b.
int KZCompareFileTime(u64 a, u64 b);
