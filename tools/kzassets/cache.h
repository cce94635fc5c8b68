#pragma once

// What the last build left: for each source its last good asset, so that the next build knows what has
// changed.

#include "tools/kzassets/compilers.h"

#include <map>

struct FileStamp {
    u64 mSize = 0;
    i64 mTime = 0;

    bool operator==(const FileStamp&) const = default;
};

// All zero for a missing file.
FileStamp GetFileStamp(const std::filesystem::path& path);

struct BuiltAsset {
    std::string mName;
    u32 mClassHash = 0; // 0 until the source could be compiled once
    std::vector<AssetReference> mReferences;
    // The source, the files it included and the output, as they were. Empty for an asset that must be built again.
    std::vector<std::pair<std::filesystem::path, FileStamp>> mInputs;

    bool IsUpToDate(const std::filesystem::path& source) const;
};

using BuiltAssets = std::map<std::string, BuiltAsset>; // by source

// A cache of another version of this program, or a damaged one, leaves everything to be built again.
BuiltAssets ReadCache(const std::filesystem::path& path);
bool WriteCache(const std::filesystem::path& path, const BuiltAssets& assets);

// Replaces the file as a whole, or leaves it as it was and prints the reason.
bool WriteFile(const std::filesystem::path& path, const std::string& bytes);
