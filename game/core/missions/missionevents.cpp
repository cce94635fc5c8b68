// What the mission events do. Their records are among the descriptions, because blocks and mobs name them too.

#include "game/core/descriptions/missionevents.h"

#include "engine/audio/kzaudiomanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "engine/networking/kzplayers.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/core/descriptions/spawnevents.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/towers/boosttower.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"
#include "game/core/world/gamesession.h"

#include <algorithm>
#include <cinttypes>

namespace {

// Posts to all subscribers of the message type and names no sender. The event does not learn who
// received it.
template <MessageType Type, class... Values>
void Broadcast(Values&&... values) {
    KZPost<Type>(cNoHandle, cSubscribers, std::forward<Values>(values)...);
}

// Returns the sound's handle, or 0 if nothing plays.
u64 PlayCue(const KZString& cue, KZMessageData_MsgResults* results) {
    const u64 sound = gpAudioManager ? gpAudioManager->PlayCue(cue, cNoHandle) : 0;
    // The answer goes out only if a sound really started and the results name a target. Whoever
    // waits for SoundPlayed must therefore cope with its absence.
    if (sound && results && results->mResultsMsgTarget != cNoHandle)
        KZPost<MessageType::SoundPlayed>(cNoHandle, results->mResultsMsgTarget, sound, results);
    return sound;
}

// In a match, a sound that has no place would seem to come from the player's own side.
bool IsOfRival(RuntimeHandle source) {
    // A handle without an object, or with an object of another class, gives null, and the source
    // then does not count as the rival's.
    const auto* object = dynamic_cast<const KZGameObject3D*>(gpObjectManager->GetObjectByHandle(source));
    // The players of a match are numbered 1 and 2. For local player 2 the rival is 1, so an object
    // with permissions 1 is the rival's and its sound is held back.
    const u32 rival = GetLocalPlayerId() == 1 ? 2 : 1;
    return IsOnline() && object && object->mPlayerPermissions == static_cast<i32>(rival);
}

// The lists can contain null slots, so their size would count towers that are not there.
template <class List>
u32 CountLive(const List& objects) {
    return static_cast<u32>(
        std::ranges::count_if(objects, [](const auto& object) { return object != nullptr; }));
}

} // namespace

// Waits.

void WaitMissionEvent::Begin() {
    KZLogPrintf(KZLogCategory::Scripting, KZLogLevel::Verbose, "Executing WaitMissionEvent.");
}

bool WaitTimeMissionEvent::SerializeState(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    // One function both saves and restores, as isWriting decides. The remaining time is stored, so
    // a restored wait goes on from where it was.
    return KZSerialize(context, stream, isWriting, &mRemainingTime);
}

// Asking also counts the time down, so call this once in each update with the time since the last
// one. A remaining time of 1.0 with steps of 0.4 goes to 0.6, 0.2 and -0.2, and the third call
// returns true.
bool WaitTimeMissionEvent::IsComplete(f32 deltaTime) {
    mRemainingTime -= deltaTime;
    return mRemainingTime <= 0.0f;
}

bool WaitForTowerBuildMissionEvent::SerializeState(KZSerializeContext* context, KZStream* stream,
                                                   bool isWriting) {
    return KZSerialize(context, stream, isWriting, &mTowerCount);
}

void WaitForTowerBuildMissionEvent::Begin() {
    // Paired with the message in End, which sends false. If End is left out, listeners keep the
    // waiting state.
    Broadcast<MessageType::WaitForTowerBuildState>(true);
}

// Ordinary and boost towers count alike. With 3 wanted, 1 tower leaves 2 missing, and 5 towers
// leave 3 - min(5, 3) = 0. Without the min the unsigned result would wrap to a huge number.
// Without a tower system all of them are missing.
u32 WaitForTowerBuildMissionEvent::CountMissingTowers() const {
    const u32 towers =
        gTowerSystem ? CountLive(gTowerSystem->GetTowers()) + CountLive(gTowerSystem->GetBoostTowers()) : 0;
    return mTowerCount - std::min(towers, mTowerCount);
}

bool WaitForTowerBuildMissionEvent::IsComplete(f32 /*deltaTime*/) {
    const MissionSystem* mission = GetSessionMissionSystem();
    // An activated master key event ends the wait even if towers are still missing. Without a
    // mission system only the towers decide.
    return CountMissingTowers() == 0 || (mission && !mission->GetActivatedMasterKeyEvents().empty());
}

void WaitForTowerBuildMissionEvent::End() {
    Broadcast<MessageType::WaitForTowerBuildState>(false);
}

// Events that run at once.

void ImmediateMissionEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    KZLogPrintf(KZLogCategory::Scripting, KZLogLevel::Verbose, "Executing ImmediateMissionEvent.");
}

// Calls the base version by its full name, so an override of Execute is not run for a positioned
// trigger. A class that should react to a position has to override this method.
void ImmediateMissionEvent::ExecuteAtPosition(RuntimeHandle source, const KZVector3&) const {
    ImmediateMissionEvent::Execute(source, nullptr);
}

void TriggerEventMissionEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    // The tables handle this inside the call, so the triggered event runs before the next step of
    // the current one. The depth limit in EventsSystem is what ends a chain that comes back to
    // itself.
    Broadcast<MessageType::TriggerEvent>(mTriggerEventName);
}

void SpawnGroundMobsEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    // Without a mob system the event is dropped, not kept for later.
    if (gMobSystem)
        gMobSystem->AddGroundSpawnGroup(*this);
}

void SpawnFlyingMobsEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    if (gMobSystem)
        gMobSystem->AddFlyingSpawnGroup(*this);
}

void FollowCurveEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    // The command line option turns off the camera flight alone. The other steps of the same event
    // still run.
    if (gpGameSession && !gpCommandLineArgs->IsSpecified(KZOption::NoFlythrough))
        gpGameSession->StartFollowCurve(*this);
}

// Sounds.

void PlaySoundMissionEvent::Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const {
    // A sound with a subtitle goes to the dialogue queue, whoever the source is. The results are
    // not passed on in that case, so this method sends no SoundPlayed for it.
    if (mHasSubtitle)
        Broadcast<MessageType::QueueSoundDialogue>(mCueName, mEssential, mDelay);
    else if (!IsOfRival(source))
        PlayCue(mCueName, results);
}

// The position is not used, because this kind of sound has no place. Execute takes over for
// subtitles, and for a rival's source it plays nothing. The rest of the method only adds the
// handle to the log.
void PlaySoundMissionEvent::ExecuteAtPosition(RuntimeHandle source, const KZVector3&) const {
    if (mHasSubtitle || IsOfRival(source))
        return Execute(source, nullptr);
    const u64 sound = PlayCue(mCueName, nullptr);
    KZLogPrintf(KZLogCategory::MissionSystem, KZLogLevel::Verbose,
                "PlaySoundMissionEvent.  CueName = %s; handle = %" PRIu64, mCueName.GetUtf8Ptr(), sound);
}

void PlayPositionalSoundMissionEvent::Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const {
    // Without an object there is no place to play from, so the cue is played as an ordinary sound
    // after a warning, and the results still get their answer.
    if (source == cNoHandle) {
        KZLogPrintf(KZLogCategory::MissionSystem, KZLogLevel::Warning,
                    "Positional sound played without a source object.  CueName = %s", mCueName.GetUtf8Ptr());
        PlayCue(mCueName, results);
        return;
    }
    KZMessageData_PlayPositionalSound sound;
    sound.mBoneName = mBoneName;
    sound.mCueName = mCueName;
    sound.mMaxDistance = mMaxDistance;
    sound.mMinDistance = mMinDistance;
    sound.mpMsgResultsPtr = results;
    // Sent to the source object alone, which has to turn the bone name into a place. The message
    // carries the results pointer itself, not a copy of what it points to.
    KZPost<MessageType::PlayPositionalSound>(cNoHandle, source, sound);
}

// Needs only the point, so it also works for a source that no longer exists. Without an audio
// manager nothing happens.
void PlayPositionalXYZSoundMissionEvent::ExecuteAtPosition(RuntimeHandle, const KZVector3& position) const {
    if (gpAudioManager)
        gpAudioManager->PlayPositionalCue(mCueName, position, KZVector3(), mMinDistance, mMaxDistance,
                                          cNoHandle);
}

// Particles and animations.

void SpawnParticlesMissionEvent::ExecuteWithOffset(RuntimeHandle source, KZMessageData_MsgResults* results,
                                                   const KZVector3& offset) const {
    // Particles need an object to appear at, so the step is dropped without a log line if there is
    // none.
    if (source == cNoHandle)
        return;
    KZMessageData_SpawnParticles particles;
    particles.mAttachToBone = mAttachToBone;
    particles.mBoneName = mBoneName;
    particles.mEffectName = mParticleName;
    particles.mHeading = mHeading;
    particles.mOffset = offset;
    particles.mpMsgResultsPtr = results;
    // Delivered in the next update, not inside this call. The results pointer travels along, so
    // what it points to must still exist by then.
    KZPostDelayed<MessageType::SpawnParticleEffect>(cNextUpdate, cNoHandle, source, particles);
}

// The step's own position is added to that of the trigger: a trigger at (10, 0, 5) with mPosition
// (0, 2, 0) plays at (10, 2, 5). An unknown effect name plays nothing and is not reported here.
void SpawnPositionParticlesMissionEvent::ExecuteAtPosition(RuntimeHandle, const KZVector3& position) const {
    if (KZParticleEffectData* effect =
            gpParticleSystem ? gpParticleSystem->FindEffectData(mParticleName) : nullptr)
        gpParticleSystem->PlayEffect(effect, position + mPosition);
}

void AnimationMissionEvent::Execute(RuntimeHandle source, KZMessageData_MsgResults*) const {
    // An animation has no substitute without an object, unlike a positional sound, so the step
    // ends after the warning.
    if (source == cNoHandle) {
        KZLogPrintf(KZLogCategory::MissionSystem, KZLogLevel::Warning,
                    "Animation played without a source object. Event name = %s",
                    mAnimationEventName.GetUtf8Ptr());
        return;
    }
    KZMessageData_ExecuteAnimation animation;
    animation.mAction = mAction;
    animation.mLoop = mLoop;
    animation.mName = mAnimationEventName;
    KZPost<MessageType::ExecuteAnimation>(cNoHandle, source, animation);
}

// Addressed by the name of the block group instead of a source object, so it is broadcast and also
// works in events that have no source.
void BlockGroupAnimationBucketMissionEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    KZMessageData_ExecuteBlockGroupAnimationFromBucket animation;
    animation.mAction = mAction;
    animation.mAnimationBucketName = mAnimationBucketName;
    animation.mBlockGroupName = mBlockGroupName;
    animation.mLoopState = mLoopState;
    Broadcast<MessageType::ExecuteBlockGroupAnimationFromBucket>(animation);
}

// Finds its blocks by group name in the same way, so the source is not needed.
void BlockGroupParticleEffectMissionEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    KZMessageData_ExecuteBlockGroupParticleEffect particles;
    particles.mAction = mAction;
    particles.mBlockGroupName = mBlockGroupName;
    Broadcast<MessageType::ExecuteBlockGroupParticleEffect>(particles);
}

// Changes to the level and its rules.

void BlockTransformMissionEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    // EventsSystem does not subscribe to this message, so the name is not looked up in the tables
    // of events and may be the same as one there.
    Broadcast<MessageType::TriggerBlockTransformationEvent>(mBlockTransformEventName);
}

// Like the other rule changes below, this only announces the new value. The change is made by the
// subscribers, and nothing comes back to the event.
void ModifyEnvironmentEffectMissionEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    Broadcast<MessageType::ModifyEnvironmentEffect>(mName, mEnabled);
}

void ModifyTowerAvailabilityMissionEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    // The tower is given by its type name, so no description has to be at hand when the event
    // runs.
    Broadcast<MessageType::ModifyTowerAvailability>(mTowerTypeName, mMaxUpgrade);
}

void ModifyPreferredHousingMissionEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    Broadcast<MessageType::ModifyPreferredHousing>(mStorageBuilding);
}

void ShowTutorialMissionEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    Broadcast<MessageType::ShowTutorial>(mName, mHideAfterDelay);
}

void AllowSpecialWeaponMissionEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    // Sends the flag as it is, so the same class serves to allow the weapon and to forbid it
    // again.
    Broadcast<MessageType::AllowSpecialWeapon>(mAllow);
}

void ModifySpecialWeaponMissionEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    Broadcast<MessageType::ModifySpecialWeapon>(mCoolDownTime);
}

void TriggerSpecialWeaponMissionEvent::Execute(RuntimeHandle, KZMessageData_MsgResults*) const {
    // Five values travel together in one payload. The two cooldown flags are independent, so any
    // combination of them can be sent.
    KZMessageData_TriggerSpecialWeapon trigger;
    trigger.mIgnoreCooldown = mIgnoreCooldown;
    trigger.mTargetMobType = mTargetMobType;
    trigger.mTriggerCooldown = mTriggerCooldown;
    trigger.mX = mX;
    trigger.mY = mY;
    Broadcast<MessageType::TriggerSpecialWeapon>(trigger);
}
