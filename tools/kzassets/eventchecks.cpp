#include "tools/kzassets/eventchecks.h"

#include "game/core/descriptions/missiondescription.h"
#include "tools/kzassets/record.h"

#include <algorithm>
#include <set>

namespace {

using Source = BuiltAssets::value_type;

bool IsAvailable(const std::string& tower, const MissionDescription& mission) {
    const bool isListed = std::ranges::any_of(mission.mTowerTypes, [&](const SelectableTowerType* type) {
        return type && type->mTowerTypeName.GetView() == tower;
    });
    return mission.mTowerTypeArrayMeaning == TowerTypeArrayMeaning::NoRestriction ||
           isListed == (mission.mTowerTypeArrayMeaning == TowerTypeArrayMeaning::Allowed);
}

class Checker {
public:
    Checker(const std::filesystem::path& contentFolder, const BuiltAssets& assets)
        : mContentFolder(contentFolder), mAssets(assets) {
        for (const Source& source : assets) {
            if (!IsMission(source))
                mSharedAssets.merge(GetNamedAssets(source.second));
            for (const AssetReference& name : source.second.mReferences) {
                if (name.mRole == NameRole::Defines)
                    mDefinitions.emplace(std::pair(name.mKind, name.mText), &source);
            }
        }
    }

    std::vector<std::string> Run() {
        const auto hasPlace = [](const AssetReference& reference) { return !reference.mPlace.empty(); };
        for (const Source& source : mAssets) {
            // A mod's author does not answer for the game's missions, whose references have no places.
            if (IsMission(source) && std::ranges::any_of(source.second.mReferences, hasPlace))
                Check(source);
        }
        return std::move(mReports);
    }

private:
    static bool IsMission(const Source& source) { return ToLower(source.first).ends_with(".mission.json"); }

    auto GetDefinitions(NameKind kind, const std::string& name) const {
        const auto [first, last] = mDefinitions.equal_range({kind, name});
        return std::ranges::subrange(first, last);
    }

    // Returns the sources that may trigger events in the mission.
    std::vector<const Source*> GetActors(const MissionDescription& mission,
                                         const std::set<std::string>& namedAssets) const {
        std::vector<const Source*> actors;
        for (const Source& source : mAssets) {
            if (namedAssets.contains(source.second.mName))
                actors.push_back(&source);
        }
        for (const auto& [name, owner] : mDefinitions) {
            if (name.first == NameKind::Tower && IsAvailable(name.second, mission))
                actors.push_back(owner);
        }
        for (size_t i = 0; i < actors.size(); ++i) {
            for (const AssetReference& name : actors[i]->second.mReferences) {
                if (name.mKind != NameKind::Mob && name.mKind != NameKind::Projectile)
                    continue;
                for (const auto& [key, owner] : GetDefinitions(name.mKind, name.mText)) {
                    if (std::ranges::count(actors, owner) == 0)
                        actors.push_back(owner);
                }
            }
        }
        return actors;
    }

    void Check(const Source& source) {
        const SourceRecord record(mContentFolder / source.first);
        const auto* mission = dynamic_cast<const MissionDescription*>(record.mRecord);
        if (!mission)
            return;
        std::set<std::string> namedAssets = GetNamedAssets(source.second);
        const auto isHeard = [&](const auto& definition) {
            const auto& [file, asset] = *definition.second;
            return namedAssets.contains(asset.mName) || mSharedAssets.contains(asset.mName) ||
                   ToLower(file).starts_with("ui/");
        };
        // Levels also define events, for their blocks.
        const auto isFile = [](const auto& definition) {
            return !ToLower(definition.second->second.mName).ends_with(".vlw");
        };
        for (const Source* actor : GetActors(*mission, namedAssets)) {
            for (const AssetReference& event : actor->second.mReferences) {
                if (event.mKind != NameKind::Event || event.mRole == NameRole::Defines)
                    continue;
                const auto definitions = GetDefinitions(NameKind::Event, event.mText);
                const auto file = std::ranges::find_if(definitions, isFile);
                if (file == definitions.end() || std::ranges::any_of(definitions, isHeard))
                    continue;
                std::string name = file->second->second.mName;
                namedAssets.insert(name); // One report for each file is enough.
                std::ranges::replace(name, '\\', '/');
                mReports.push_back(record.MakeWarning(record.mParts[0], "mEventsFileNames",
                                                      "must have \"" + name + "\", or the event \"" +
                                                          event.mText + "\" of " + actor->first +
                                                          " does nothing"));
            }
        }
    }

    const std::filesystem::path& mContentFolder;
    const BuiltAssets& mAssets;
    std::set<std::string> mSharedAssets; // those that others than missions name
    std::multimap<std::pair<NameKind, std::string>, const Source*> mDefinitions;
    std::vector<std::string> mReports;
};

} // namespace

std::vector<std::string> CheckMissionEvents(const std::filesystem::path& contentFolder,
                                            const BuiltAssets& assets) {
    return Checker(contentFolder, assets).Run();
}
