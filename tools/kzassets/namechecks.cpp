#include "tools/kzassets/namechecks.h"

#include "host/sound/bank.h"

#include <algorithm>
#include <regex>
#include <set>
#include <unordered_map>

namespace {

using Names = std::set<std::pair<NameKind, std::string>>;

const char* GetTitle(NameKind kind) {
    switch (kind) {
        case NameKind::Animation:
            return "animation";
        case NameKind::AnimationBucket:
            return "animation bucket";
        case NameKind::AnimationEvent:
            return "animation that raises";
        case NameKind::BlockGroup:
            return "block group";
        case NameKind::Bone:
            return "bone";
        case NameKind::Campaign:
            return "campaign";
        case NameKind::Chapter:
            return "chapter or mission";
        case NameKind::Event:
            return "event";
        case NameKind::Material:
            return "material";
        case NameKind::Mob:
            return "mob";
        case NameKind::ParticleEffect:
            return "particle effect";
        case NameKind::Projectile:
            return "projectile";
        case NameKind::Sound:
            return "sound";
        case NameKind::SpecialWeapon:
            return "special weapon";
        case NameKind::Text:
            return "text with the key";
        case NameKind::TextKeyPart:
            return "text whose key begins with";
        case NameKind::Tower:
            return "tower";
        case NameKind::TowerLevel:
            return "tower";
        case NameKind::Transformation:
            return "transformation";
        default:
            return nullptr; // the name of an asset
    }
}

// A spoken line is named after its speaker, such as "DLG_landfall_kee01", and has no sound without one.
std::string DescribeName(const std::string& title, const std::string& text) {
    static const std::regex cLine("DLG_.*_([a-z]+)[0-9].*", std::regex::icase);
    std::smatch line;
    return title == "sound" && std::regex_match(text, line, cLine)
               ? "commander \"" + line[1].str() + "\", who would say \"" + text + "\""
               : title + " \"" + text + "\"";
}

// The game ignores the case of these names.
Names::value_type MakeKey(NameKind kind, std::string text) {
    if (kind == NameKind::Animation || kind == NameKind::AnimationBucket || kind == NameKind::Material ||
        kind == NameKind::Sound)
        text = ToLower(std::move(text));
    return {kind, std::move(text)};
}

// Whether the name must differ from those of all other records of its kind. Events differ only within a mission.
bool IsUnique(const AssetReference& name) {
    using enum NameKind;
    return name.mRole == NameRole::Defines && !name.mText.empty() &&
           (name.mKind == Campaign || name.mKind == Chapter || name.mKind == Id || name.mKind == Mob ||
            name.mKind == ParticleEffect || name.mKind == Projectile || name.mKind == SpecialWeapon ||
            name.mKind == TextOfOne || name.mKind == TowerLevel);
}

// The end of a source's name tells the kind of its record.
std::string MakeUniqueKey(const std::string& source, const AssetReference& name) {
    const std::string file = std::filesystem::path(source).filename().string();
    return name.mText + ToLower(file.substr(std::min(file.find('.'), file.size())));
}

class Checker {
public:
    Checker(const std::filesystem::path& contentFolder, const BuiltAssets& assets, const Database& database)
        : mContentFolder(contentFolder), mAssets(assets), mDatabase(database) {
        for (const auto& [source, asset] : assets) {
            mSources.emplace(asset.mName, &asset);
            AddNames(asset, &mNames);
            for (const AssetReference& reference : asset.mReferences) {
                if (IsTrigger(reference))
                    mTriggeredEvents.insert(reference.mText);
                if (reference.mKind == NameKind::Sound && host::sound::IsPattern(reference.mText))
                    mSoundPatterns.push_back(reference.mText);
                if (IsUnique(reference))
                    mOwners.emplace(MakeUniqueKey(source, reference), &source);
            }
        }
        for (u32 id = 0; id < database.mAssets.size(); ++id)
            mIds.emplace(database.mAssets[id].mName, id);
    }

    std::vector<std::string> Run() {
        for (const auto& [source, asset] : mAssets) {
            const Names modelNames = GetModelNames(asset);
            for (const AssetReference& reference : asset.mReferences) {
                if (reference.mPlace.empty())
                    continue;
                const char* title = GetTitle(reference.mKind);
                if (reference.mKind == NameKind::MaterialList)
                    CheckMaterials(source, asset, reference);
                if (reference.mKind == NameKind::Event && reference.mRole == NameRole::Defines)
                    CheckEvent(source, reference);
                if (IsUnique(reference))
                    CheckOwners(source, reference);
                if (!title || reference.mRole == NameRole::Defines || reference.mText.empty())
                    continue;
                const bool isOfModel = reference.mRole == NameRole::UsesOfModel;
                if (isOfModel && modelNames.empty()) // The model is missing, which is reported elsewhere.
                    continue;
                if (reference.mKind == NameKind::AnimationEvent && IsRaisedByGame(reference.mText))
                    continue;
                if (!(isOfModel ? modelNames : mNames).contains(MakeKey(reference.mKind, reference.mText)) &&
                    !FitsSoundPattern(reference) && !BeginsTextKey(reference))
                    Report(source, reference,
                           (isOfModel ? "the model has no " : "there is no ") +
                               DescribeName(title, reference.mText));
            }
            if (ToLower(source).ends_with(".mission.json"))
                CheckSpawnPoints(source, asset);
        }
        return std::move(mReports);
    }

private:
    void Report(const std::string& source, const AssetReference& reference, const std::string& text) {
        mReports.push_back((mContentFolder / source).string() + ":" + reference.mPlace + ": " + text);
    }

    static void AddNames(const BuiltAsset& asset, Names* names) {
        for (const AssetReference& reference : asset.mReferences) {
            if (reference.mRole == NameRole::Defines)
                names->insert(MakeKey(reference.mKind, reference.mText));
        }
    }

    bool FitsSoundPattern(const AssetReference& reference) const {
        return reference.mKind == NameKind::Sound &&
               std::ranges::any_of(mSoundPatterns, [&](const std::string& pattern) {
                   return host::sound::IsNameOf(pattern, reference.mText);
               });
    }

    bool BeginsTextKey(const AssetReference& reference) const {
        const auto text = mNames.lower_bound({NameKind::Text, reference.mText});
        return reference.mKind == NameKind::TextKeyPart && text != mNames.end() &&
               text->first == NameKind::Text && text->second.starts_with(reference.mText);
    }

    static bool IsTrigger(const AssetReference& reference) {
        return (reference.mKind == NameKind::Event && reference.mRole == NameRole::Uses) ||
               (reference.mKind == NameKind::AnimationEvent && reference.mRole == NameRole::Defines);
    }

    void CheckOwners(const std::string& source, const AssetReference& name) {
        const auto [first, last] = mOwners.equal_range(MakeUniqueKey(source, name));
        for (auto owner = first; owner != last; ++owner) {
            if (*owner->second != source)
                Report(source, name, "\"" + name.mText + "\" is also that of " + *owner->second);
        }
    }

    void CheckEvent(const std::string& source, const AssetReference& event) {
        const bool isOfScreens = ToLower(source).starts_with("ui/"); // whose scripts trigger it
        if (!isOfScreens && !event.mText.empty() && !mTriggeredEvents.contains(event.mText) &&
            !IsRaisedByGame(event.mText))
            Report(source, event, "nothing triggers the event \"" + event.mText + "\"");
    }

    // Returns what the models and animations define that the asset depends on.
    Names GetModelNames(const BuiltAsset& asset) const {
        Names names;
        const auto usesModel = [](const AssetReference& reference) {
            return reference.mRole == NameRole::UsesOfModel && !reference.mPlace.empty();
        };
        const auto id = mIds.find(asset.mName);
        if (id == mIds.end() || std::ranges::none_of(asset.mReferences, usesModel))
            return names;
        std::vector<u32> open = {id->second};
        std::set<u32> seen;
        while (!open.empty()) {
            const DatabaseAsset& entry = mDatabase.mAssets[open.back()];
            open.pop_back();
            AddNames(*mSources.at(entry.mName), &names);
            for (const u32 dependency : entry.mDependencies) {
                if (seen.insert(dependency).second)
                    open.push_back(dependency);
            }
        }
        const bool hasModel =
            std::ranges::any_of(names, [](const auto& name) { return name.first == NameKind::Bone; });
        return hasModel ? names : Names();
    }

    const BuiltAsset* FindAsset(std::string name) const {
        std::ranges::replace(name, '/', '\\');
        const auto found = mSources.find(name);
        return found != mSources.end() ? found->second : nullptr;
    }

    // A list of materials serves the models that the same record names, or a record inside it.
    void CheckMaterials(const std::string& source, const BuiltAsset& asset, const AssetReference& list) {
        const BuiltAsset* materials = FindAsset(list.mText);
        if (!materials)
            return;
        Names known;
        AddNames(*materials, &known);
        const auto getPath = [](const AssetReference& reference) {
            return std::string_view(reference.mPlace).substr(reference.mPlace.find(' ') + 1);
        };
        const std::string_view record = getPath(list).substr(0, getPath(list).rfind('.') + 1);
        for (const AssetReference& reference : asset.mReferences) {
            if (reference.mKind != NameKind::AssetName || !getPath(reference).starts_with(record))
                continue;
            for (const std::string& material : GetMaterials(reference.mText)) {
                if (!known.contains(MakeKey(NameKind::Material, material)))
                    Report(source, list,
                           "\"" + list.mText + "\" has no material \"" + material + "\", which \"" +
                               reference.mText + "\" uses");
            }
        }
    }

    // Only a mission tells in which level its script is played.
    void CheckSpawnPoints(const std::string& missionSource, const BuiltAsset& mission) {
        Names known;
        std::set<const BuiltAsset*> files;
        for (const AssetReference& reference : mission.mReferences) {
            if (const BuiltAsset* file = FindAsset(reference.mText); file && files.insert(file).second)
                AddNames(*file, &known);
        }
        for (const auto& [source, asset] : mAssets) {
            if (!files.contains(&asset))
                continue;
            for (const AssetReference& name : asset.mReferences) {
                const char* title = name.mKind == NameKind::Entry  ? "entry"
                                    : name.mKind == NameKind::Exit ? "exit"
                                                                   : nullptr;
                if (title && !name.mText.empty() && !name.mPlace.empty() &&
                    !known.contains({name.mKind, name.mText}))
                    Report(source, name,
                           "the level of " + missionSource + " has no " + title + " \"" + name.mText + "\"");
            }
        }
    }

    std::set<std::string> GetMaterials(const std::string& model) const {
        std::set<std::string> materials;
        const BuiltAsset* asset = FindAsset(model);
        if (!asset)
            return materials;
        for (const AssetReference& name : asset->mReferences) {
            if (name.mKind == NameKind::Material && !name.mText.empty())
                materials.insert(name.mText);
        }
        return materials;
    }

    const std::filesystem::path& mContentFolder;
    const BuiltAssets& mAssets;
    const Database& mDatabase;
    std::unordered_map<std::string, const BuiltAsset*> mSources; // by the asset's name
    std::unordered_map<std::string, u32> mIds;
    Names mNames;
    std::unordered_multimap<std::string, const std::string*> mOwners; // the sources by unique key
    std::set<std::string> mTriggeredEvents;
    std::vector<std::string> mSoundPatterns;
    std::vector<std::string> mReports;
};

} // namespace

std::vector<std::string> CheckNames(const std::filesystem::path& contentFolder, const BuiltAssets& assets,
                                    const Database& database) {
    return Checker(contentFolder, assets, database).Run();
}
