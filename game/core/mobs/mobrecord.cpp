// A mob in a checkpoint.

#include "game/core/mobs/mob.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/models/kzgrannyanimationcontroller.h"
#include "engine/messages/kzpost.h"
#include "game/core/mobs/behavior.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/powercores/powercore.h"

namespace {

// Writing uses this number, and reading accepts older ones. Version 2 added the appear length, the
// animations and the sub-spawns, version 3 the wave and version 4 the maximum health. A new field
// needs a higher number and a test against it in Serialize, or older checkpoints would be read out
// of step.
constexpr u32 cVersion = 4;
constexpr f32 cPostLoadDelay = -3.0f; // three frames, by when the shields' effects have started

} // namespace

bool Mob::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    // Handles the values from left to right and stops at the first failure, so the order of the
    // arguments is the order in the stream.
    const auto serialize = [&](auto*... values) {
        return (KZSerialize(context, stream, isWriting, values) && ...);
    };
    u32 version = cVersion;
    if (!serialize(&version))
        return false;
    if (version < 1 || version > cVersion)
        return true;
    // The name comes ahead of the other fields because Build needs its description, and the
    // behaviours must exist before SerializeBehaviors fills them.
    KZString name = mDescription ? mDescription->mMobName : KZString();
    if (!serialize(&name) || (!isWriting && !Build(gMobSystem->GetMobDescription(name), true)))
        return false;

    u32 requestedState = static_cast<u32>(mRequestedState), state = static_cast<u32>(mState);
    // Writing and reading share this chain, so the two cannot drift apart. A version 3 record
    // skips the maximum health but still reads the wave.
    const bool ok = SerializeBehaviors(context, stream, isWriting) &&
                    serialize(&mInitialized, &requestedState, &state, &mHeadingToExit, &mHousingName,
                              &mStateTime, &mDead) &&
                    (version < 4 || serialize(&mMaximumHealth)) && serialize(&mDespawned) &&
                    (version < 3 || serialize(&mWaveId)) && serialize(&mCarriedCores, &mDeathLength) &&
                    (version < 2 || serialize(&mAppearLength)) && serialize(&mLastAttacker) &&
                    (version < 2 ||
                     (SerializeAnimation(context, stream, isWriting) &&
                      serialize(&mOnDeathSubSpawns, &mPeriodicSubSpawns, &mSubSpawnMode, &mSubSpawnDelayTimer,
                                &mDecayTimer, &mSubSpawnIntervalTimer, &mSubSpawnInterval))) &&
                    mNetworkObject.Serialize(context, stream, isWriting) &&
                    KZGameObject3D::Serialize(context, stream, isWriting);
    if (isWriting || !ok)
        return ok;
    // The states are read as plain numbers and checked before the casts. Appear has to remain the
    // highest state, or valid records would be rejected here.
    if (std::max(requestedState, state) > static_cast<u32>(MobState::Appear))
        return false;
    mRequestedState = static_cast<MobState>(requestedState);
    FinishReading(static_cast<MobState>(state));
    return true;
}

// When reading, the behaviours have already been created from the description. The stored ones only supply their
// state.
bool Mob::SerializeBehaviors(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    if (isWriting)
        return KZSerialize(context, stream, isWriting, &mBehaviors);
    KZArray<Behavior*> stored;
    const bool ok = KZSerialize(context, stream, isWriting, &stored);
    for (size_t i = 0; i < stored.size(); ++i) {
        // State is copied where both position and type agree. If A, B and C were stored and the
        // mob now has A and C, A gets its state back, while the new C stays as it was built
        // because it is compared with B.
        if (stored[i] && i < mBehaviors.size() && stored[i]->GetTypeHash() == mBehaviors[i]->GetTypeHash())
            KZCopySerializable(stored[i], mBehaviors[i]);
        gpObjectManager->AddToDeleteList(stored[i]);
    }
    return ok;
}

bool Mob::SerializeAnimation(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    KZGrannyAnimationController* animations = GetAnimationController();
    bool hasAnimations = animations != nullptr;
    if (!KZSerialize(context, stream, isWriting, &hasAnimations))
        return false;
    if (!hasAnimations)
        return true;
    // A model that has lost its animations since the save must still get past their record.
    return animations ? animations->Serialize(context, stream, isWriting)
                      : KZGrannyAnimationController().Serialize(context, stream, isWriting);
}

// Continues the saved state without entering it again, which would restart its timer and its animation, and
// drop a dying mob's auras a second time.
void Mob::FinishReading(MobState savedState) {
    mState = savedState;
    const KZGrannyAnimationController* animations = GetAnimationController();
    // If neither animation is playing, mAnimation keeps its value. If both are, walking wins
    // because it is tested last.
    for (const i32 animation : {mRunAnimation, mWalkAnimation})
        if (animations && animations->IsAnimationPlaying(animation))
            mAnimation = animation;
    // The placement was read by KZGameObject3D::Serialize at the end of the chain, so the movement
    // controller can take it over now but not earlier.
    mMovementController->TakeOwnerPlacement();
    if (mState == MobState::Appear)
        mMovementController->FaceRoute(mNetworkObject.mTargetHousingName);
    mMovementController->SetEnabled(mState != MobState::Inactive && mState != MobState::Die &&
                                    mState != MobState::Stop);
    mSpawnHealthScale = mNetworkObject.mHealthScale;
    // Recovers the multiplier from the stored maximum. A described health of 100 with a scale of 2
    // and a maximum of 300 gives 1.5. A product of zero would mean dividing by zero, so the
    // multiplier is then left alone.
    if (mDescription->mHealth * mSpawnHealthScale > 0.0f)
        mHealthMultiplier = mMaximumHealth / (mDescription->mHealth * mSpawnHealthScale);
    if (mDespawned)
        Despawn();
    else
        KZPostDelayed<MessageType::MobLoadPostSerialize>(cPostLoadDelay, GetHandle(), GetHandle());
}
