// What a mob carries: power cores, and other mobs. Every change of a core's holder goes through a message that
// only the authority posts and that every machine applies.

#include "game/core/mobs/mob.h"

#include "engine/core/devtools/kzcheatmanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kzplayers.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/world/gamesession.h"

namespace {

constexpr KZLogCategory cLog = KZLogCategory::MobSystem;
constexpr f32 cPickupRadius = 60.0f;

} // namespace

// Power cores.

bool Mob::CanTakeCore() const {
    // A capacity of 0 means the mob takes no cores, and with a capacity of 2 a second core still
    // fits while one is carried. Picking up from the ground and taking from a housing both pass
    // this test first.
    return !mDead && !mDespawned && mCarriedCores.size() < mDescription->mCoreCapacity;
}

// An empty result can mean that the mob may not take a core, that there is no power core system,
// or that nothing lies within the radius. The cores found need not be loose, so the caller has to
// check that.
KZArray<PowerCore*> Mob::FindCoresToPickUp() const {
    KZArray<PowerCore*> cores;
    if (CanTakeCore() && gPowerCoreSystem)
        gPowerCoreSystem->GetCoresInRadius(GetWorldPlacement().mPosition, cPickupRadius, cores);
    return cores;
}

// Nothing is attached here. mCarriedCores grows when CapturePowerCore handles the message that
// RequestCoreCapture posts.
void Mob::PickUpNearbyCores() {
    const KZArray<PowerCore*> cores = FindCoresToPickUp();
    if (!cores.empty())
        KZLogPrintf(cLog, KZLogLevel::Verbose, "%d cores nearby!", static_cast<int>(cores.size()));
    for (const PowerCore* core : cores)
        if (CanTakeCore() && core->IsLoose())
            RequestCoreCapture(core);
}

void Mob::RequestCoreCapture(const PowerCore* core) {
    // The cheat blocks the request and not the capture, so a MobCapturedPowerCore message that is
    // already posted still gets applied.
    if (!IsAuthority() || (gpCheatManager && gpCheatManager->IsCheatOn(KZCheat::UncapturableCores)))
        return;
    auto* capture = KZCreate<KZMessageData_CoreCapture>();
    capture->mHandle = GetHandle();
    capture->mCoreHandle = core->GetHandle();
    // The origin is noted now because CapturePowerCore releases the housing slot, after which the
    // core itself may no longer tell where it came from.
    capture->mCoreState =
        core->IsInHousing() ? CoreCaptureState::FromHousing : CoreCaptureState::FromElsewhere;
    KZPost<MessageType::MobCapturedPowerCore>(GetHandle(), cSubscribers, capture);
}

void Mob::CapturePowerCore(PowerCore* core) {
    // HandleCoreMessage passes null when the handle in the message does not lead to a PowerCore.
    if (!core) {
        KZLogPrintf(cLog, KZLogLevel::Error, "Can't capture a null power core");
        return;
    }
    // Bones are numbered from 1 with two digits. A mob without cores uses "l_core_01", and one
    // that carries two uses "l_core_03". The name depends on the count before this core is added,
    // so it must be built ahead of the push_back below.
    const KZString boneName = KZFormat("l_core_%02d", static_cast<int>(mCarriedCores.size()) + 1);
    const i32 bone = KZ_ASSERT(mDrawable, "Where's my granny drawable?") ? mDrawable->FindBone(boneName) : -1;
    // A missing bone or drawable does not stop the capture. The core is still attached, with the
    // negative index, and still counts against the capacity.
    if (bone < 0)
        KZLogPrintf(cLog, KZLogLevel::Error, "Invalid bone for attaching core: %s of the mob %s",
                    boneName.GetUtf8Ptr(), mDescription->mMobName.GetUtf8Ptr());
    core->ReleaseHousingSlot();
    core->SetHeldBy(this);
    core->AttachToParent(this, bone);
    core->UpdateWorldPlacementFromLocalPlacement();
    mCarriedCores.push_back(core);
}

void Mob::ReleasePowerCores() {
    // The list is emptied before the first Drop, so code that runs during a drop already sees a
    // mob without cores, and a second release finds nothing to do.
    for (PowerCore* core : std::exchange(mCarriedCores, {}))
        if (core)
            core->Drop();
}

// The housing name is stored before the authority test, so machines without authority know it too.
// Choosing a core and requesting it is left to the authority.
void Mob::OnReachedCoreHousing(const KZString& housingName) {
    mHousingName = housingName;
    if (!IsAuthority() || !CanTakeCore() || !mMovementController->GetState().mAtHousing || !gpGameSession)
        return;
    const PowerCoreHousingBlock* housing =
        gpGameSession->FindNearestPowerCoreHousing(GetWorldPlacement().mPosition);
    // One arrival yields at most one core, even if the mob has room for more.
    if (const auto cores = gPowerCoreSystem->GetCoresHeldBy(housing); !cores.empty())
        RequestCoreCapture(cores.front());
}

void Mob::OnArrivedAtDestination(const KZString& destination) {
    // The message is a frame old. It may refer to the housing although the mob has since turned towards the exit.
    if (!IsAuthority() || !mHeadingToExit || destination != mMovementController->GetDestination() || mDead ||
        mDespawned)
        return;
    // The cores learn of the exit before MobReachedExit is posted, because MobSystem answers that
    // message by posting the mob's MobDespawn. The list itself is left as it is.
    for (PowerCore* core : mCarriedCores) {
        if (core)
            core->ReachedExit();
        else
            KZLogPrintf(cLog, KZLogLevel::Error,
                        "Mob was carrying a NULL core on exit.  This should not happen.");
    }
    auto* exit = KZCreate<KZMessageData_PropagatedMessage>();
    exit->mHandle = GetHandle();
    KZPost<MessageType::MobReachedExit>(GetHandle(), cSubscribers, exit);
}

// The first two branches react to the end of a path and may post a broadcast. The last three act
// on broadcasts that MobSystem::Relay hands to the mob. MobReachedCoreHousing is thus posted by
// the first branch and comes back to the third, which may request a core.
void Mob::HandleCoreMessage(KZMessage* message) {
    if (const KZString* housingName = KZRead<MessageType::PathingArrivedAtCorePickup>(message)) {
        // This is set ahead of the test below, so it also happens without authority and for a dead
        // mob.
        mNetworkObject.Set(mNetworkObject.mAtCorePickup, true);
        if (!IsAuthority() || mDead)
            return;
        auto* reached = KZCreate<KZMessageData_MobReachedCoreHousing>();
        reached->mHandle = GetHandle();
        reached->mCoreHousingName = *housingName;
        KZPost<MessageType::MobReachedCoreHousing>(GetHandle(), cSubscribers, reached);
    } else if (const KZString* destination = KZRead<MessageType::PathingArrivedAtDestination>(message)) {
        OnArrivedAtDestination(*destination);
    } else if (const auto* reached = KZRead<MessageType::MobReachedCoreHousing>(message)) {
        if (reached->mHandle == GetHandle())
            OnReachedCoreHousing(reached->mCoreHousingName);
    } else if (const auto* capture = KZRead<MessageType::MobCapturedPowerCore>(message)) {
        if (capture->mHandle == GetHandle())
            CapturePowerCore(
                dynamic_cast<PowerCore*>(gpObjectManager->GetObjectByHandle(capture->mCoreHandle)));
    } else if (const auto* released = KZRead<MessageType::MobReleasedPowerCores>(message)) {
        if (released->mHandle == GetHandle())
            ReleasePowerCores();
    }
}

// Other mobs.

void Mob::SetupSubSpawns(const KZArray<KZString>& types, const KZArray<u32>& counts,
                         const KZArray<f32>& healthScales, MobAbility ability, f32 interval, f32 delay) {
    if (ability == MobAbility::SpawnOnDeath) {
        mSubSpawnMode = cSpawnOnDeath;
    } else if (ability == MobAbility::SpawnPeriodically) {
        mSubSpawnMode = cSpawnPeriodically;
        mSubSpawnDelayTimer = delay;
        mSubSpawnInterval = interval;
    } else {
        return;
    }
    // The entries are appended, so a second call with the same ability adds to the list instead of
    // replacing it.
    KZArray<MobSubSpawnInfo>& list = mSubSpawnMode == cSpawnOnDeath ? mOnDeathSubSpawns : mPeriodicSubSpawns;
    // The shorter of the two arrays decides. With three types and two counts the third type is
    // ignored, while a missing health scale merely falls back to 1.
    for (size_t i = 0; i < std::min(types.size(), counts.size()); ++i) {
        MobSubSpawnInfo info;
        info.mMobName = types[i];
        info.mHealthScale = i < healthScales.size() ? healthScales[i] : 1.0f;
        // The cast catches negative numbers that were stored as unsigned. 0xFFFFFFFF becomes -1
        // and is skipped, where it would otherwise ask for over four billion entries.
        if (static_cast<i32>(counts[i]) > 0)
            list.insert(list.end(), counts[i], info);
    }
}

// Adds up the rewards of the periodic sub-mobs that have not been released yet. TriggerSubSpawns
// removes an entry before spawning it, so a released mob no longer counts here. Names without a
// description add nothing. MobSystem::Update sends the sum along in MobDied.
f32 Mob::GetRemainingPeriodicSubSpawnScore() const {
    f32 score = 0.0f;
    for (const MobSubSpawnInfo& info : mPeriodicSubSpawns)
        if (const MobDescription* description = gMobSystem->GetMobDescription(info.mMobName))
            score += description->mReward;
    return score;
}

void Mob::UpdateSubSpawns(f32 deltaTime) {
    // The initial delay has to run out before the interval timer moves. A timer that is already at
    // or below zero is not decremented further, and a delay of 0 has no effect.
    if (mSubSpawnDelayTimer > 0.0f && (mSubSpawnDelayTimer -= deltaTime) > 0.0f)
        return;
    if (mSubSpawnIntervalTimer > 0.0f && (mSubSpawnIntervalTimer -= deltaTime) > 0.0f)
        return;
    // The timer restarts from the full interval and drops the overshoot. With an interval of 2 and
    // a timer that has reached -0.02, the next wait is 2 and not 1.98.
    mSubSpawnIntervalTimer = mSubSpawnInterval;
    TriggerSubSpawns(cSpawnPeriodically);
}

void Mob::TriggerSubSpawns(SubSpawnMode mode) {
    if (!(mSubSpawnMode & mode))
        return;
    if (mDescription->mIsDropPod)
        GetAuraPropertyBag().SetBaseValue(KZAuraProperty::Detection, 1.0f);
    if (mode == cSpawnOnDeath) {
        // Taking the whole list out first means that a second death trigger finds it empty and
        // spawns nothing.
        for (const MobSubSpawnInfo& info : std::exchange(mOnDeathSubSpawns, {}))
            SpawnSubMob(info, true);
    } else if (!mPeriodicSubSpawns.empty()) {
        // Periodic spawning releases one entry per call, in the order of the list. The entry is
        // copied because erasing it would leave a reference dangling.
        const MobSubSpawnInfo info = mPeriodicSubSpawns.front();
        mPeriodicSubSpawns.erase(mPeriodicSubSpawns.begin());
        SpawnSubMob(info, false);
    }
}

void Mob::SpawnSubMob(const MobSubSpawnInfo& info, bool isOnDeath) {
    KZMessageData_MobSpawn request;
    request.mMobName = info.mMobName;
    request.mHealthScale = info.mHealthScale;
    // Its own entry is where a versus mission lets the released mob cross over to the other player.
    request.mEntrySpawnName = mNetworkObject.mEntrySpawnName;
    request.mExitSpawnName = mNetworkObject.mExitSpawnName;
    request.mRespawnAllowed = mNetworkObject.mRespawnAllowed;
    request.mSpawnPos = GetWorldPlacement().mPosition;
    request.mUseSpawnPos = true;
    // The value is a fraction despite its name: 50 health out of 200 gives 0.25. After a death the
    // field keeps its default, since the dead parent's health would be useless as a share.
    if (!isOnDeath && mMaximumHealth > 0.0f)
        request.mSpawnHealthPercentage = GetBaseHealth() / mMaximumHealth;

    const KZString& effectName = mDescription->mMobSpawnParticleEffect;
    if (KZParticleEffectData* effect =
            effectName.IsEmpty() ? nullptr : gpParticleSystem->FindEffectData(effectName))
        gpParticleSystem->PlayEffect(
            effect,
            request.mSpawnPos + KZVector3::cUnitZ * mDescription->mMobSpawnParticleEffectHeightOffset);
    KZPost<MessageType::MobSpawn>(GetHandle(), cSubscribers, request);
}
