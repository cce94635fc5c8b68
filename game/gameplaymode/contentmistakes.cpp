#include "game/gameplaymode/contentmistakes.h"

#include "engine/graphics/models/kzgrannymodel.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "game/core/descriptions/descriptionassets.h"
#include "game/core/descriptions/missionevents.h"
#include "game/core/descriptions/missionscript.h"
#include "game/core/descriptions/mobdescription.h"
#include "game/core/descriptions/projectiledescription.h"
#include "game/core/descriptions/towerdescription.h"
#include "game/core/missions/eventssystem.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/towers/towersystem.h"

#include <algorithm>
#include <set>
#include <string>

namespace {

// In units, of which a voxel has 30. A model that is smaller was most likely exported in another scale.
constexpr f32 cSmallestRadius = 1.0f;

void Report(const KZString& text) {
    static std::set<std::string, std::less<>> sReported;
    if (sReported.emplace(text.GetView()).second)
        KZLogPrintf(KZLogCategory::ArtError, KZLogLevel::Warning, "%s", text.GetUtf8Ptr());
}

void CheckEffect(const KZString& owner, const KZString& name) {
    if (!name.IsEmpty() && gpParticleSystem && !gpParticleSystem->FindEffectData(name))
        Report(KZFormat("%s names the particle effect \"%s\", which does not exist.", owner.GetUtf8Ptr(),
                        name.GetUtf8Ptr()));
}

// The model of a description, which is called the owner.
class NamedModel {
public:
    NamedModel(KZString owner, const KZString& name)
        : mOwner(std::move(owner)), mName(name), mDescription(FindModelDescription(name, &mAsset)) {
        if (!mDescription || !mDescription->GetFirstModel())
            return; // Whoever builds the object reports this.
        if (const f32 radius = mDescription->GetBoundingSphere().mRadius; radius < cSmallestRadius)
            Report(KZFormat("%s has the model %s, which is only %.2f units wide. A voxel has 30 units.",
                            mOwner.GetUtf8Ptr(), mName.GetUtf8Ptr(), static_cast<f64>(2.0f * radius)));
        for (const KZModelInstanceAttachedEffect& effect : mDescription->mAttachedEffects)
            CheckEffect(KZFormat("The model %s", mName.GetUtf8Ptr()), effect.mParticleEffectName);
    }

    bool HasBone(const KZString& name) const {
        const KZGrannyModel* model = mDescription ? mDescription->GetFirstModel() : nullptr;
        return !model || name.IsEmpty() || model->FindBone(name.GetUtf8Ptr()) >= 0;
    }
    void CheckBone(const KZString& name) const {
        if (!HasBone(name))
            ReportMissing("bone", name);
    }
    void CheckAnimation(const KZString& name) const {
        if (mDescription && !name.IsEmpty() && mDescription->GetAnimationBucketIndex(name) == cNoAnimation)
            ReportMissing("animation", name);
    }

private:
    void ReportMissing(const char* kind, const KZString& name) const {
        Report(KZFormat("%s names the %s \"%s\", which its model %s does not have.", mOwner.GetUtf8Ptr(),
                        kind, name.GetUtf8Ptr(), mName.GetUtf8Ptr()));
    }

    KZString mOwner, mName;
    KZAssetReference<KZSerializedDataAsset> mAsset;
    const KZModelInstanceDescription* mDescription;
};

NamedModel GetModelOf(const MobDescription& mob) {
    return {KZFormat("The mob \"%s\"", mob.mMobName.GetUtf8Ptr()), mob.mModelAssetName};
}

// Towers aim at this bone of each mob.
void CheckTargetBone(const KZString& owner, const KZString& name) {
    const KZArray<MobDescription*>& mobs = gMobSystem->GetMobDescriptions();
    const auto hasBone = [&](const MobDescription* mob) { return GetModelOf(*mob).HasBone(name); };
    if (std::ranges::none_of(mobs, hasBone)) {
        Report(
            KZFormat("%s aims at the bone \"%s\", which no mob has.", owner.GetUtf8Ptr(), name.GetUtf8Ptr()));
        return;
    }
    for (const MobDescription* mob : mobs) {
        if (!hasBone(mob))
            Report(KZFormat("The mob \"%s\" lacks the bone \"%s\", at which towers aim.",
                            mob->mMobName.GetUtf8Ptr(), name.GetUtf8Ptr()));
    }
}

void CheckProjectile(const ProjectileDescription& projectile) {
    const KZString owner = KZFormat("The projectile \"%s\"", projectile.mProjectileTypeName.GetUtf8Ptr());
    const NamedModel model(owner, projectile.mModelAssetName);
    CheckEffect(owner, projectile.mPreImpactStreamerParticleName);
    CheckEffect(owner, projectile.mStreamerImpactParticleName);
}

void CheckTower(const TowerDescription& tower) {
    const KZString owner =
        KZFormat("The tower \"%s\" of level %u", tower.mTowerTypeName.GetUtf8Ptr(), tower.mUpgrade);
    const NamedModel model(owner, tower.mModelAssetName);
    for (const KZString& bone : {tower.mYawAimNodeName, tower.mPitchAimNodeName, tower.mAuraBoneAttachment})
        model.CheckBone(bone);
    for (const KZString& bone : tower.mFirePointNodeNameArray)
        model.CheckBone(bone);
    for (const KZString& animation : {tower.mAnimate_Deploy, tower.mAnimate_Retract, tower.mAnimate_Idle,
                                      tower.mAnimate_FireWeapon, tower.mAnimate_ReloadWeapon})
        model.CheckAnimation(animation);
    CheckTargetBone(owner, tower.mMobTargetNodeName);
    for (const TowerControllerDescription* weapon : tower.mControllerDescriptions) {
        if (!weapon || weapon->mFireProjectileTypeName.IsEmpty())
            continue;
        const KZString& name = weapon->mFireProjectileTypeName;
        if (const ProjectileDescription* projectile = gTowerSystem->GetProjectileDescription(name))
            CheckProjectile(*projectile);
        else
            Report(KZFormat("%s fires the projectile \"%s\", which does not exist.", owner.GetUtf8Ptr(),
                            name.GetUtf8Ptr()));
    }
}

void CheckMob(const MobDescription& mob) {
    const NamedModel model = GetModelOf(mob);
    model.CheckBone(mob.mAuraBoneAttachment);
    for (const KZString& animation :
         {mob.mAnimate_Appear, mob.mAnimate_Idle, mob.mAnimate_Walk, mob.mAnimate_Run, mob.mAnimate_Die})
        model.CheckAnimation(animation);
    CheckEffect(KZFormat("The mob \"%s\"", mob.mMobName.GetUtf8Ptr()), mob.mMobSpawnParticleEffect);
}

void CheckEvent(const Event& event) {
    const KZString owner = KZFormat("The event \"%s\"", event.mName.GetUtf8Ptr());
    for (const MissionScriptEvent* step : event.mScriptEvents) {
        if (const auto* particles = dynamic_cast<const SpawnParticlesMissionEvent*>(step))
            CheckEffect(owner, particles->mParticleName);
        else if (const auto* placed = dynamic_cast<const SpawnPositionParticlesMissionEvent*>(step))
            CheckEffect(owner, placed->mParticleName);
    }
}

} // namespace

void ReportContentMistakes(const EventsSystem& missionEvents) {
    for (const TowerDescription* tower : gTowerSystem->GetTowerDescriptions())
        CheckTower(*tower);
    for (const MobDescription* mob : gMobSystem->GetMobDescriptions())
        CheckMob(*mob);
    missionEvents.ForEachEvent(CheckEvent);
}
