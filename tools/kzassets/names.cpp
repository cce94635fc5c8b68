#include "tools/kzassets/names.h"

#include <algorithm>
#include <iterator>

namespace {

using enum NameKind;
using enum NameRole;

struct Member {
    std::string_view mRecord;
    std::string_view mName;
    NameRule mRule;
};

// Any other text is of no interest, or the name of an asset.
constexpr Member cMembers[] = {
    {"BoostTowerDescription", "mTowerTypeName", {Tower, Defines}},
    {"CampaignDescription", "mId", {Campaign, Defines}},
    {"ChapterDescription", "mId", {Chapter, Defines}},
    {"Event", "mName", {Event, Defines}},
    {"KZAnimationBucketSettings", "mName", {AnimationBucket, Defines}},
    {"KZAnimationSettings", "mName", {Animation, Defines}},
    {"KZMaterialDescription", "mMaterialName", {Material, Defines}},
    {"KZParticleEffectData", "mName", {ParticleEffect, Defines}},
    {"MissionDescription", "mName", {Chapter, Defines}},
    {"MobDescription", "mMobName", {Mob, Defines}},
    {"ProjectileDescription", "mProjectileTypeName", {Projectile, Defines}},
    {"TowerDescription", "mTowerTypeName", {Tower, Defines}},

    {"BlockDescription", "mAuraBoneAttachment", {Bone, UsesOfModel}},
    {"BlockDescription", "mOnLoadAnimationBucketName", {AnimationBucket, UsesOfModel}},
    {"KZModelInstanceAttachedEffect", "mBoneName", {Bone, UsesOfModel}},
    {"MobDescription", "mAnimate_Appear", {Animation, UsesOfModel}},
    {"MobDescription", "mAnimate_Die", {Animation, UsesOfModel}},
    {"MobDescription", "mAnimate_Idle", {Animation, UsesOfModel}},
    {"MobDescription", "mAnimate_Run", {Animation, UsesOfModel}},
    {"MobDescription", "mAnimate_Walk", {Animation, UsesOfModel}},
    {"MobDescription", "mAuraBoneAttachment", {Bone, UsesOfModel}},
    {"ProjectileDescription", "mAuraBoneAttachment", {Bone, UsesOfModel}},
    {"TowerDescription", "mAnimate_Deploy", {Animation, UsesOfModel}},
    {"TowerDescription", "mAnimate_FireWeapon", {Animation, UsesOfModel}},
    {"TowerDescription", "mAnimate_Idle", {Animation, UsesOfModel}},
    {"TowerDescription", "mAnimate_ReloadWeapon", {Animation, UsesOfModel}},
    {"TowerDescription", "mAnimate_Retract", {Animation, UsesOfModel}},
    {"TowerDescription", "mAuraBoneAttachment", {Bone, UsesOfModel}},
    {"TowerDescription", "mFirePointNodeNameArray", {Bone, UsesOfModel}},
    {"TowerDescription", "mPitchAimNodeName", {Bone, UsesOfModel}},
    {"TowerDescription", "mYawAimNodeName", {Bone, UsesOfModel}},

    {"AchievementSelectableTowerType", "mTowerTypeName", {Tower}},
    {"AnimationMissionEvent", "mAnimationEventName", {Animation}},
    {"BlockGroupAnimationBucketMissionEvent", "mAnimationBucketName", {AnimationBucket}},
    {"BlockTransformMissionEvent", "mBlockTransformEventName", {Transformation}},
    {"ChapterDescription", "mCampaignId", {Campaign}},
    {"GameSettings", "mVLFighterTeleportArriveEffect", {ParticleEffect}},
    {"GameSettings", "mVLFighterTeleportDepartEffect", {ParticleEffect}},
    {"ItemDescription", "mTowerTypeName", {Tower}},
    {"KZModelInstanceAttachedEffect", "mParticleEffectName", {ParticleEffect}},
    {"KZModelInstanceDescription", "mEffectFileName", {EffectTemplate}},
    {"KZModelInstanceLOD", "mMaterialListName", {MaterialList}},
    {"KZStringPair", "mValue", {Event}}, // All of them are in members called mEventMap.
    {"MasterKeyEventDescription", "mEventName", {Event}},
    {"MissionDescription", "mAmbientSoundName", {Sound}},
    {"MissionDescription", "mChapterId", {Chapter}},
    {"MobDescription", "mMobSpawnParticleEffect", {ParticleEffect}},
    {"ModifyTowerAvailabilityMissionEvent", "mTowerTypeName", {Tower}},
    {"PlayPositionalSoundMissionEvent", "mBoneName", {Bone}},
    {"PlayPositionalSoundMissionEvent", "mCueName", {Sound}},
    {"PlayPositionalXYZSoundMissionEvent", "mCueName", {Sound}},
    {"PlaySoundMissionEvent", "mCueName", {Sound}},
    {"ProjectileDescription", "mMobTargetNodeName", {Bone}},
    {"ProjectileDescription", "mPreImpactStreamerParticleName", {ParticleEffect}},
    {"ProjectileDescription", "mStreamerImpactParticleName", {ParticleEffect}},
    {"ResourceBlastControllerDescription", "mMobHitParticleEffect", {ParticleEffect}},
    {"RoadDescription", "mMaterialListName", {MaterialList}},
    {"SelectableTowerType", "mTowerTypeName", {Tower}},
    {"SpawnGroundMobsEvent", "mEntrySpawnName", {SpawnPoint}},
    {"SpawnGroundMobsEvent", "mExitSpawnName", {SpawnPoint}},
    {"SpawnMobsEvent", "mMobName", {Mob}},
    {"SpawnMobsEvent", "mSubMobTypes", {Mob}},
    {"SpawnParticlesMissionEvent", "mBoneName", {Bone}},
    {"SpawnParticlesMissionEvent", "mParticleName", {ParticleEffect}},
    {"SpawnPositionParticlesMissionEvent", "mParticleName", {ParticleEffect}},
    {"TeleportCoreControllerDescription", "mTeleportParticleEffect", {ParticleEffect}},
    {"TowerControllerDescription", "mFireProjectileTypeName", {Projectile}},
    {"TowerDescription", "mMobTargetNodeName", {Bone}},
    {"TriggerEventMissionEvent", "mTriggerEventName", {Event}},
};

} // namespace

NameRule GetNameRule(std::string_view record, std::string_view member) {
    const auto found = std::ranges::find_if(
        cMembers, [&](const Member& known) { return known.mRecord == record && known.mName == member; });
    return found != std::end(cMembers) ? found->mRule : NameRule();
}
