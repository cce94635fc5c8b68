#include "tools/kzassets/matchversion.h"

#include "engine/fileio/kzrecord.h"

#include <algorithm>
#include <fstream>
#include <functional>
#include <span>

namespace {

// Every match can use these.
constexpr std::string_view cShared[] = {".aura",  ".boost",      ".core",         ".csv",
                                        ".game",  ".difficulty", ".item",         ".mob",
                                        ".tower", ".projectile", ".specialweapon"};
// These count only if a mission for a match needs them, because players may add missions of their own.
constexpr std::string_view cOfMissions[] = {".biome",       ".block",   ".commander", ".events",
                                            ".heightfield", ".loadout", ".road",      ".masterkey",
                                            ".mission",     ".score",   ".script",    ".vlw"};

bool HasEnding(const std::string& name, std::span<const std::string_view> endings) {
    return std::ranges::any_of(
        endings, [name = ToLower(name)](std::string_view ending) { return name.ends_with(ending); });
}

std::string ReadSource(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

} // namespace

std::string MakeMatchVersion(const std::filesystem::path& contentFolder, const BuiltAssets& sources,
                             const std::vector<DatabaseAsset>& assets) {
    std::vector<bool> isNeeded(assets.size());
    const std::function<void(u32)> need = [&](u32 id) {
        if (isNeeded[id])
            return;
        isNeeded[id] = true;
        std::ranges::for_each(assets[id].mDependencies, need);
    };
    std::vector<std::string> names; // of the sources, in the order of the assets
    for (const auto& [source, asset] : sources) {
        if (asset.mClassHash == 0)
            continue;
        if (ToLower(asset.mName).ends_with(".mission") &&
            ReadSource(contentFolder / source).find("\"TwoPlayers\"") != std::string::npos)
            need(static_cast<u32>(names.size()));
        names.push_back(source);
    }

    std::string content;
    for (u32 id = 0; id < assets.size(); ++id) {
        if (HasEnding(assets[id].mName, cShared) ||
            (isNeeded[id] && HasEnding(assets[id].mName, cOfMissions)))
            content += names[id] + ReadSource(contentFolder / names[id]);
    }
    char version[9];
    std::snprintf(version, sizeof version, "%08x", KZHashName(content));
    return version;
}
