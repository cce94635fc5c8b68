#include "tools/kzassets/recordchecks.h"

#include "game/core/descriptions/mobdescription.h"
#include "game/core/descriptions/projectiledescription.h"
#include "game/core/descriptions/towerdescription.h"
#include "tools/kzassets/record.h"

namespace {

class Checker {
public:
    Checker(const JsonSource& source, CompiledAsset* asset) : mSource(source), mAsset(asset) {}

    void Check(const MobDescription& mob) {
        if (mob.mSpeed <= 0.0f && !mob.mIsImmobile)
            Warn("mSpeed", "must be above 0, or the mob never moves; one that shall not move is mIsImmobile");
        for (u32 core = 1; core <= mob.mCoreCapacity; ++core)
            AddName("mCoreCapacity", NameKind::Bone, NameRole::UsesOfModel, KZFormat("l_core_%02u", core));
    }

    void Check(const PowerCoreDescription& core) {
        if (core.mSpeed <= 0.0f)
            Warn("mSpeed", "must be above 0, or a core that was dropped never floats home");
    }

    void Check(const ProjectileDescription& projectile) {
        if (projectile.mLockOnTarget && projectile.mMaxFireSpeed <= 0.0f)
            Warn("mMaxFireSpeed", "must be above 0, or a projectile with mLockOnTarget never moves");
    }

    // Players build the upgrade 0, and reach each other one from the one before.
    void Check(const TowerDescription& tower) {
        const auto getName = [&](int upgrade) {
            return KZFormat("%s, upgrade %d", tower.mTowerTypeName.GetUtf8Ptr(), upgrade);
        };
        AddName("mTowerTypeName", NameKind::TowerLevel, NameRole::Defines, getName(tower.mUpgrade));
        if (tower.mUpgrade > 0)
            AddName("mUpgrade", NameKind::TowerLevel, NameRole::Uses, getName(tower.mUpgrade - 1));
    }

private:
    // A member that is missing counts as standing in the record's first line.
    const Json::Value& GetPlace(const char* member) const {
        const Json::Value& root = mSource.GetRoot();
        return root.isMember(member) ? root[member] : root;
    }

    void Warn(const std::string& member, const std::string& text) {
        mAsset->mWarnings.push_back(mSource.MakeError(GetPlace(member.c_str()), member + ": " + text));
    }

    void AddName(const std::string& member, NameKind kind, NameRole role, const KZString& name) {
        const std::string line = std::to_string(mSource.GetLine(GetPlace(member.c_str())));
        mAsset->mReferences.push_back({name.GetUtf8Ptr(), line + ": " + member, kind, role});
    }

    const JsonSource& mSource;
    CompiledAsset* mAsset;
};

// The game finds records by the ends of their names, and then by the names inside them.
void WarnIfNeverFound(const std::filesystem::path& path, const JsonSource& source, KZSerializable* record,
                      CompiledAsset* asset) {
    const std::string title = record->GetClassType()->mName;
    if (!path.stem().has_extension())
        asset->mWarnings.push_back(path.string() + ": the game does not find this " + title +
                                   ", because the file's name lacks the kind, such as \".tower\" in "
                                   "gun.tower.json");
    if (const std::string member = FindMissingName(record); !member.empty())
        asset->mWarnings.push_back(source.MakeError(
            source.GetRoot(), member + ": is missing, so the game does not find this " + title));
}

} // namespace

void CheckRecord(const std::filesystem::path& path, const JsonSource& source, KZSerializable* record,
                 CompiledAsset* asset) {
    WarnIfNeverFound(path, source, record, asset);
    Checker checker(source, asset);
    if (const auto* mob = dynamic_cast<const MobDescription*>(record))
        checker.Check(*mob);
    else if (const auto* core = dynamic_cast<const PowerCoreDescription*>(record))
        checker.Check(*core);
    else if (const auto* projectile = dynamic_cast<const ProjectileDescription*>(record))
        checker.Check(*projectile);
    else if (const auto* tower = dynamic_cast<const TowerDescription*>(record))
        checker.Check(*tower);
}
