#pragma once

// The build cache. It remembers the last good asset of each source, so that the next build knows what has changed.

#include "tools/kzassets/compilers.h"

#include <map>
#include <set>

struct FileStamp {
    u64 mSize = 0;
    i64 mTime = 0;

    bool operator==(const FileStamp&) const = default;
};

// Returns zeros for a missing file.
FileStamp GetFileStamp(const std::filesystem::path& path);

struct BuiltAsset {
    std::string mName;
    u32 mClassHash = 0; // 0 until the source could be compiled once
    std::vector<AssetReference> mReferences;
    // The stamps of the source, its includes and the output at the last build. It is empty for an asset that must be
    // rebuilt.
    std::vector<std::pair<std::filesystem::path, FileStamp>> mInputs;
    std::vector<std::string> mWarnings = {};

    bool IsUpToDate(const std::filesystem::path& source) const;
};

// Returns all texts of the source that may be the names of assets, as assets are named.
std::set<std::string> GetNamedAssets(const BuiltAsset& asset);

using BuiltAssets = std::map<std::string, BuiltAsset>; // by source

// A cache of another version of this program, or a damaged one, leaves everything to be built again.
BuiltAssets ReadCache(const std::filesystem::path& path);
bool WriteCache(const std::filesystem::path& path, const BuiltAssets& assets);

// Replaces the file as a whole, or leaves it as it was and prints the reason.
bool WriteFile(const std::filesystem::path& path, const std::string& bytes);
