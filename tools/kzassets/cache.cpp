#include "tools/kzassets/cache.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <sstream>

#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// Returns the cache's first line, which identifies this build of the program. Another build may compile the same
// source differently.
std::string GetCacheTitle() {
    const fs::path program = fs::read_symlink("/proc/self/exe");
    std::string title = "kzassets";
    for (const fs::path& part : {program, program.parent_path() / "effectcompiler"}) {
        const FileStamp stamp = GetFileStamp(part);
        title += "\t" + std::to_string(stamp.mSize) + "\t" + std::to_string(stamp.mTime);
    }
    return title;
}

std::vector<std::string> Split(const std::string& line) {
    std::vector<std::string> fields;
    std::istringstream stream(line);
    for (std::string field; std::getline(stream, field, '\t');)
        fields.push_back(field);
    return fields;
}

} // namespace

FileStamp GetFileStamp(const fs::path& path) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0)
        return {};
    return {static_cast<u64>(status.st_size), status.st_mtim.tv_sec * 1000000000ll + status.st_mtim.tv_nsec};
}

bool BuiltAsset::IsUpToDate(const fs::path& source) const {
    return !mInputs.empty() && mInputs[0].first == source &&
           std::all_of(mInputs.begin(), mInputs.end(),
                       [](const auto& input) { return GetFileStamp(input.first) == input.second; });
}

std::set<std::string> GetNamedAssets(const BuiltAsset& asset) {
    std::set<std::string> names;
    for (const AssetReference& reference : asset.mReferences) {
        std::string name = reference.mText;
        std::ranges::replace(name, '/', '\\');
        names.insert(std::move(name));
    }
    return names;
}

// The cache has lines of tab-separated fields. Each "asset" line is followed by the lines about it.
BuiltAssets ReadCache(const fs::path& path) {
    BuiltAssets assets;
    std::ifstream file(path);
    std::string line;
    std::getline(file, line);
    const bool isOurs = line == GetCacheTitle();
    BuiltAsset* asset = nullptr;
    while (std::getline(file, line)) {
        const std::vector<std::string> fields = Split(line);
        if (fields.size() == 4 && fields[0] == "asset") {
            asset = &assets[fields[1]];
            asset->mName = fields[2];
            asset->mClassHash = static_cast<u32>(std::strtoul(fields[3].c_str(), nullptr, 10));
        } else if (asset && isOurs && fields.size() == 4 && fields[0] == "input") {
            asset->mInputs.push_back({fields[1],
                                      {std::strtoull(fields[2].c_str(), nullptr, 10),
                                       std::strtoll(fields[3].c_str(), nullptr, 10)}});
        } else if (asset && fields.size() == 5 && fields[0] == "reference") {
            asset->mReferences.push_back({fields[4], fields[3],
                                          static_cast<NameKind>(std::atoi(fields[1].c_str())),
                                          static_cast<NameRole>(std::atoi(fields[2].c_str()))});
        } else if (asset && fields.size() == 2 && fields[0] == "warning") {
            asset->mWarnings.push_back(fields[1]);
        }
    }
    return assets;
}

bool WriteCache(const fs::path& path, const BuiltAssets& assets) {
    std::ostringstream text;
    text << GetCacheTitle() << '\n';
    for (const auto& [source, asset] : assets) {
        text << "asset\t" << source << '\t' << asset.mName << '\t' << asset.mClassHash << '\n';
        for (const auto& [input, stamp] : asset.mInputs)
            text << "input\t" << input.string() << '\t' << stamp.mSize << '\t' << stamp.mTime << '\n';
        for (const AssetReference& reference : asset.mReferences)
            text << "reference\t" << int(reference.mKind) << '\t' << int(reference.mRole) << '\t'
                 << reference.mPlace << '\t' << reference.mText << '\n';
        for (const std::string& warning : asset.mWarnings)
            text << "warning\t" << warning << '\n';
    }
    return WriteFile(path, text.str());
}

bool WriteFile(const fs::path& path, const std::string& bytes) {
    std::error_code error;
    fs::create_directories(path.parent_path(), error);
    const fs::path part = path.string() + "." + std::to_string(getpid()) + ".part";
    std::FILE* file = std::fopen(part.c_str(), "wb");
    // The bytes must be on the disk before the name changes, or a power cut could leave an empty file.
    bool ok = file && std::fwrite(bytes.data(), 1, bytes.size(), file) == bytes.size() &&
              std::fflush(file) == 0 && fsync(fileno(file)) == 0;
    ok = file && std::fclose(file) == 0 && ok;
    if (ok && std::rename(part.c_str(), path.c_str()) == 0)
        return true;
    std::fprintf(stderr, "%s: cannot be written: %s\n", path.c_str(), std::strerror(errno));
    fs::remove(part, error);
    return false;
}
