#include "tools/kzassets/modpack.h"

#include "engine/fileio/kzfile.h"
#include "tools/kzassets/namechecks.h"
#include "tools/kzassets/packs.h"
#include "tools/kzassets/parallel.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <functional>
#include <system_error>

#include <stdlib.h>

namespace fs = std::filesystem;

namespace {

std::vector<std::string> ListFiles(const fs::path& folder) {
    std::vector<std::string> names;
    for (const fs::directory_entry& file : fs::recursive_directory_iterator(folder)) {
        if (file.is_regular_file())
            names.push_back(file.path().lexically_relative(folder).string());
    }
    return names;
}

// A temporary tree of links in which the mod lies over the game's content. Sources find the files that they
// include in either of the two.
class Overlay {
public:
    Overlay(const fs::path& content, const fs::path& mod) : mMod(mod) {
        for (const fs::path& folder : {mod, content}) {
            for (const std::string& name : ListFiles(folder)) {
                fs::create_directories((mRoot / name).parent_path());
                if (!fs::exists(mRoot / name))
                    fs::create_symlink(fs::absolute(folder / name), mRoot / name);
            }
        }
    }
    ~Overlay() {
        std::error_code ignored;
        fs::remove_all(mRoot, ignored);
    }

    const fs::path& GetRoot() const { return mRoot; }

    // Prints a message about a source with the path that its author knows.
    void Report(std::string text) const {
        if (text.starts_with(mRoot.string()))
            text.replace(0, mRoot.string().size(), mMod.string());
        std::fprintf(stderr, "%s\n", text.c_str());
    }

private:
    static fs::path MakeTemporaryFolder() {
        std::string path = fs::temp_directory_path() / "kzassets-mod-XXXXXX";
        if (!mkdtemp(path.data()))
            throw std::system_error(errno, std::generic_category(), path);
        return path;
    }

    const fs::path mRoot = MakeTemporaryFolder();
    const fs::path mMod;
};

// Gives the files their database entries, and sorts them so that each follows its dependencies.
std::vector<PackedAsset> AddEntries(const Database& database, std::map<std::string, PackedAsset> files) {
    std::vector<PackedAsset> sorted;
    const std::function<void(const DatabaseAsset&)> add = [&](const DatabaseAsset& entry) {
        auto file = files.extract(entry.mName);
        if (!file)
            return;
        for (const u32 id : entry.mDependencies) {
            add(database.mAssets[id]);
            file.mapped().mDependencies.push_back(database.mAssets[id].mName);
        }
        sorted.push_back(std::move(file.mapped()));
    };
    for (const DatabaseAsset& entry : database.mAssets)
        add(entry);
    return sorted;
}

bool IsSoundFile(const std::string& source) {
    const std::string ending = fs::path(source).extension().string();
    return std::ranges::any_of(std::array{".wav", ".ogg", ".mp3", ".flac"},
                               [&](const char* known) { return KZStrCmp(ending.c_str(), known, true) == 0; });
}

// Returns what a mod may use of the game's assets: their names, and the names that they define.
BuiltAssets ReadGameAssets(const fs::path& contentFolder) {
    BuiltAssets assets;
    std::vector<BuiltAssets::value_type*> definitions;
    for (const std::string& source : ListFiles(contentFolder)) {
        constexpr u32 cAnyClass = 1;
        const std::string name = GetAssetName(source);
        if (name.empty())
            continue;
        const auto entry =
            assets.emplace(source, BuiltAsset{name, IsProgramFile(source) ? 0 : cAnyClass, {}, {}}).first;
        if (MayDefineNames(source))
            definitions.push_back(&*entry);
    }
    ParallelFor(definitions.size(), [&](size_t i) {
        auto& [source, asset] = *definitions[i];
        asset.mReferences = CompileAsset(contentFolder, source).mReferences;
        for (AssetReference& reference : asset.mReferences)
            reference.mPlace.clear(); // The mod's author does not answer for the game.
    });
    return assets;
}

} // namespace

int BuildModPack(const fs::path& contentFolder, const fs::path& modFolder, const fs::path& packFolder) {
    for (const fs::path& folder : {contentFolder, modFolder}) {
        if (!fs::is_directory(folder)) {
            std::fprintf(stderr, "%s: is no folder\n", folder.c_str());
            return 1;
        }
    }
    const Overlay overlay(contentFolder, modFolder);
    BuiltAssets assets = ReadGameAssets(contentFolder);

    bool ok = true;
    std::map<std::string, PackedAsset> files;
    for (const std::string& source : ListFiles(modFolder)) {
        const std::string name = GetAssetName(source);
        if (name.empty())
            continue;
        CompiledAsset compiled = CompileAsset(overlay.GetRoot(), source);
        if (IsProgramFile(source))
            compiled.mErrors.push_back((modFolder / source).string() +
                                       ": this kind of file cannot be packed");
        if (IsSoundFile(source))
            compiled.mWarnings.push_back((modFolder / source).string() +
                                         ": the game does not play this file, because a pack cannot hold "
                                         "sounds; only the game's own can be used");
        if (files.contains(name))
            compiled.mErrors.push_back((modFolder / source).string() +
                                       ": another source of the mod makes the same asset");
        for (const auto* messages : {&compiled.mErrors, &compiled.mWarnings}) {
            for (const std::string& message : *messages)
                overlay.Report(message);
        }
        ok = ok && compiled.mErrors.empty();
        // The game may make the asset that this one replaces from another kind of source.
        std::erase_if(assets, [&](const auto& known) { return known.second.mName == name; });
        assets[source] = {name, compiled.mClassHash, std::move(compiled.mReferences), {}};
        files[name] = {name, std::move(compiled.mBytes), 0, compiled.mClassHash, {}};
        KZFile::GetLastWriteTime((modFolder / source).c_str(), &files[name].mTime);
    }

    const Database database = MakeDatabase(overlay.GetRoot(), assets);
    for (const std::string& warning : database.mWarnings)
        overlay.Report(warning);
    if (ok) {
        for (const std::string& warning : CheckNames(overlay.GetRoot(), assets, database))
            overlay.Report(warning);
    }
    const size_t count = files.size();
    if (!ok || !WritePacks(packFolder, AddEntries(database, std::move(files)), true))
        return 1;
    std::fprintf(stderr, "%zu assets packed into %s\n", count, packFolder.c_str());
    return 0;
}
