#include "tools/kzassets/modpack.h"

#include "engine/fileio/kzfile.h"
#include "tools/kzassets/build.h"
#include "tools/kzassets/eventchecks.h"
#include "tools/kzassets/moviecheck.h"
#include "tools/kzassets/namechecks.h"
#include "tools/kzassets/packs.h"
#include "tools/kzassets/parallel.h"
#include "tools/kzassets/weaponchecks.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <fstream>
#include <functional>
#include <set>
#include <system_error>

#include <stdlib.h>

namespace fs = std::filesystem;

namespace {

// A temporary tree of links in which the mod lies over the game's content. Sources find the files that they
// include in either of the two.
class Overlay {
public:
    Overlay(const fs::path& content, const fs::path& mod) : mContent(content), mMod(mod) {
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

    // Prints messages about sources with the paths that their author knows.
    void Report(const std::vector<std::string>& messages) {
        for (std::string text : messages) {
            if (const size_t length = mRoot.string().size(); text.starts_with(mRoot.string())) {
                const std::string source = text.substr(length + 1, text.find(':', length) - length - 1);
                text.replace(0, length, fs::exists(mMod / source) ? mMod.string() : mContent.string());
            }
            std::fprintf(stderr, "%s\n", text.c_str());
        }
        mNumReported += messages.size();
    }
    size_t GetNumReported() const { return mNumReported; }

private:
    static fs::path MakeTemporaryFolder() {
        const char* chosen = std::getenv("TMPDIR");
        const std::string folder = chosen ? chosen : "/tmp";
        std::string path = folder + "/kzassets-mod-XXXXXX";
        if (!mkdtemp(path.data()))
            throw std::system_error(errno, std::generic_category(),
                                    folder + ": no temporary folder can be made here");
        return path;
    }

    const fs::path mRoot = MakeTemporaryFolder();
    const fs::path mContent, mMod;
    size_t mNumReported = 0;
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
                               [&](const char* known) { return IsSameName(ending, known); });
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

// Finds files that the game cannot use, such as those of a modelling program: they are of no kind that it knows, no
// source names them, and they replace none of its own.
std::vector<std::string> FindUselessFiles(const fs::path& contentFolder, const fs::path& modFolder,
                                          const BuiltAssets& assets, const Database& database) {
    std::set<std::string> used;
    for (const DatabaseAsset& asset : database.mAssets) {
        for (const u32 id : asset.mDependencies)
            used.insert(database.mAssets[id].mName);
    }
    std::vector<std::string> warnings;
    for (const auto& [source, asset] : assets) {
        if (IsPlainFile(source) && !IsSoundFile(source) && !used.contains(asset.mName) &&
            !fs::exists(contentFolder / source))
            warnings.push_back(
                (modFolder / source).string() +
                ": is packed, but the game has no use for it; keep it outside the mod's folder");
    }
    return warnings;
}

// A script of the mod may be one that movies of the game use.
std::vector<std::string> CheckMoviesOfGame(const fs::path& contentFolder, const fs::path& modFolder,
                                           const BuiltAssets& assets) {
    std::set<std::string> warnings; // Many movies may use the same script.
    const auto isScript = [&](const auto& asset) {
        return ToLower(asset.first).ends_with(".js") && fs::exists(modFolder / asset.first);
    };
    if (std::ranges::none_of(assets, isScript))
        return {};
    for (const auto& [source, asset] : assets) {
        if (!ToLower(source).ends_with(".gfx") || fs::exists(modFolder / source))
            continue;
        CompiledAsset trial;
        CheckMovie(contentFolder, source, &trial);
        warnings.insert(trial.mWarnings.begin(), trial.mWarnings.end());
    }
    return {warnings.begin(), warnings.end()};
}

std::vector<AssetReference> GetDefinitions(const std::vector<AssetReference>& references) {
    std::vector<AssetReference> definitions;
    std::ranges::copy_if(references, std::back_inserter(definitions), [](const AssetReference& reference) {
        return reference.mRole == NameRole::Defines && !reference.mText.empty();
    });
    return definitions;
}

bool IsSameFile(const fs::path& a, const fs::path& b) {
    using Bytes = std::istreambuf_iterator<char>;
    std::ifstream first(a, std::ios::binary), second(b, std::ios::binary);
    return std::equal(Bytes(first), Bytes(), Bytes(second), Bytes());
}

// Finds files that the mod has by accident under the name of another one of the game, which hides them: they define only
// other names, or a new file of the mod needs them. All others replace the game's on purpose.
std::vector<std::string> FindHiddenFiles(const fs::path& contentFolder, const fs::path& modFolder,
                                         const BuiltAssets& replaced, BuiltAssets* assets) {
    std::set<std::string> needed;
    for (const auto& [source, asset] : *assets) {
        if (fs::exists(modFolder / source) && !replaced.contains(source))
            needed.merge(GetNamedAssets(asset));
    }
    const auto isSame = [](const AssetReference& a, const AssetReference& b) {
        return a.mKind == b.mKind && a.mText == b.mText;
    };
    std::vector<std::string> warnings;
    for (auto& [source, asset] : *assets) {
        const auto ofGame = replaced.find(source);
        if (ofGame == replaced.end())
            continue;
        const std::vector<AssetReference> known = GetDefinitions(ofGame->second.mReferences);
        const std::vector<AssetReference> names = GetDefinitions(asset.mReferences);
        const bool hasOtherNames = !known.empty() && !names.empty() &&
                                   std::ranges::find_first_of(names, known, isSame) == names.end();
        if (!hasOtherNames &&
            (!needed.contains(asset.mName) || IsSameFile(contentFolder / source, modFolder / source)))
            continue;
        warnings.push_back((modFolder / source).string() +
                           ": the game has another file of this name, and uses that one unless it is "
                           "started with -preferpackfiles; rename yours");
        asset.mReferences.insert(asset.mReferences.end(), known.begin(), known.end());
    }
    return warnings;
}

bool IsInside(const fs::path& folder, const fs::path& outer) {
    const fs::path relative = fs::weakly_canonical(folder).lexically_relative(fs::weakly_canonical(outer));
    return !relative.empty() && *relative.begin() != "..";
}

bool CheckFolders(const fs::path& contentFolder, const fs::path& modFolder, const fs::path& packFolder) {
    for (const fs::path& folder : {contentFolder, modFolder}) {
        const char* problem = !fs::is_directory(folder)      ? "is no folder"
                              : IsInside(packFolder, folder) ? "must not contain the folder of the packs"
                                                             : nullptr;
        if (problem) {
            std::fprintf(stderr, "%s: %s\n", folder.c_str(), problem);
            return false;
        }
    }
    if (!fs::exists(contentFolder / cRootSource)) {
        std::fprintf(stderr, "%s: is not the game's content, because it has no %s\n", contentFolder.c_str(),
                     cRootSource);
        return false;
    }
    return true;
}

} // namespace

int BuildModPack(const fs::path& contentFolder, const fs::path& modFolder, const fs::path& packFolder) {
    if (!CheckFolders(contentFolder, modFolder, packFolder))
        return 1;
    Overlay overlay(contentFolder, modFolder);
    BuiltAssets assets = ReadGameAssets(contentFolder);
    BuiltAssets replaced; // those of the game, by the mod's source

    bool ok = true;
    std::map<std::string, PackedAsset> files;
    for (const std::string& source : ListFiles(modFolder)) {
        const std::string name = GetAssetName(source);
        if (name.empty())
            continue;
        if (IsProgramFile(source)) {
            overlay.Report({(modFolder / source).string() + ": this kind of file cannot be packed"});
            ok = false;
            continue;
        }
        CompiledAsset compiled = CompileAsset(overlay.GetRoot(), source);
        if (IsSoundFile(source))
            compiled.mWarnings.push_back((modFolder / source).string() +
                                         ": the game does not play this file, because a pack cannot hold "
                                         "sounds; only the game's own can be used");
        if (IsTooLargeToPublish(compiled.mBytes))
            compiled.mWarnings.push_back(
                (modFolder / source).string() +
                ": is larger than 16 MB when packed, so the mod can be played but not published");
        if (std::ranges::any_of(files, [&](const auto& file) { return IsSameName(file.first, name); }))
            compiled.mErrors.push_back((modFolder / source).string() +
                                       ": another source of the mod makes the same asset");
        const auto isReplaced = [&](const auto& known) { return IsSameName(known.second.mName, name); };
        overlay.Report(compiled.mErrors);
        overlay.Report(compiled.mWarnings);
        ok = ok && compiled.mErrors.empty();
        // The game may make the asset that this one replaces from another kind of source.
        if (const auto known = std::ranges::find_if(assets, isReplaced); known != assets.end()) {
            replaced.emplace(source, std::move(known->second));
            assets.erase(known);
        }
        assets[source] = {name, compiled.mClassHash, std::move(compiled.mReferences), {}};
        files[name] = {name, std::move(compiled.mBytes), 0, compiled.mClassHash, {}};
        KZFile::GetLastWriteTime((modFolder / source).c_str(), &files[name].mTime);
    }

    if (ok && files.empty()) {
        std::fprintf(stderr, "%s: has nothing to pack\n", modFolder.c_str());
        return 1;
    }

    const Database database = MakeDatabase(overlay.GetRoot(), assets);
    overlay.Report(database.mWarnings);
    overlay.Report(FindUselessFiles(contentFolder, modFolder, assets, database));
    if (!ok) {
        std::fputs("Nothing is packed, because the mod has mistakes\n", stderr);
        return 1;
    }
    overlay.Report(FindHiddenFiles(contentFolder, modFolder, replaced, &assets));
    overlay.Report(CheckNames(overlay.GetRoot(), assets, database));
    overlay.Report(CheckMissionEvents(overlay.GetRoot(), assets));
    overlay.Report(CheckWeapons(overlay.GetRoot(), assets));
    overlay.Report(CheckMoviesOfGame(overlay.GetRoot(), modFolder, assets));
    const size_t count = files.size();
    if (!WritePacks(packFolder, AddEntries(database, std::move(files)), true))
        return 1;
    const size_t numWarnings = overlay.GetNumReported();
    const std::string ending = numWarnings == 0   ? ""
                               : numWarnings == 1 ? ", with 1 warning"
                                                  : ", with " + std::to_string(numWarnings) + " warnings";
    std::fprintf(stderr, "%zu assets packed into %s%s\n", count, packFolder.c_str(), ending.c_str());
    return 0;
}
