#pragma once

// Plays and blends the animations of one drawable, and builds its pose. It has a slot for each animation handle
// of the description, and ignores handles that have none.
//     const KZAnimationHandle walk = description->GetAnimationBucketIndex("walk");
//     drawable->GetAnimationController()->PlayAnimationByHandle(walk);
// The drawable's Update calls Advance, which sends text events to the owner's AnimationTextEvent. The visual
// component then calls Evaluate, during which the owner's OverridePose may turn bones.
//
// One job at a time may use a controller. It needs no graphics device. When a model or an animation is
// reloaded, the controller stays the same object and goes on playing.

#include "engine/graphics/models/kzmodelinstancedescription.h"
#include "engine/math/kzquaternion.h"
#include "engine/utilities/kzcriticalsection.h"
#include "host/models/models.h"

#include <span>

class KZGameObject;
class KZGrannyDrawable;

// All times are in seconds.
struct KZAnimationPlaySettings {
    bool mLoop = false;
    f32 mStartTime = 0.0f;
    f32 mBlendTime = 0.0f;
    f32 mSpeed = 1.0f;

    // Converts the frames of the settings to seconds.
    static KZAnimationPlaySettings From(const KZAnimationSettings& settings);
};

struct KZAnimationPlayRequest {
    KZAnimationHandle mHandle = cNoAnimation;
    f32 mTargetWeight = 1.0f;
    f32 mStartTime = 0.0f;
    f32 mSpeed = 1.0f;
    bool mLoop = false;
    bool mSynchronized = false; // synchronised animations stay in phase whatever their lengths
};

class KZGrannyAnimationController : public KZTypedClass {
public:
    KZGrannyAnimationController();
    KZGrannyAnimationController(const KZGrannyAnimationController&) = delete;
    ~KZGrannyAnimationController() override;

    // May be called again after the description's assets have changed; the slots keep their state.
    using KZTypedClass::Initialize;
    void Initialize(KZGrannyDrawable* drawable, const KZModelInstanceDescription* description,
                    KZGameObject* owner);
    void Release();

    // Each of these blends out all animations that it does not name.
    void PlayAnimations(std::span<const KZAnimationPlayRequest> requests, f32 blendTime);
    void PlayAnimation(i32 handle, const KZAnimationPlaySettings& settings);
    void PlayAnimationByHandle(i32 handle);

    void StopAnimation(i32 handle);
    void StopAllAnimations();
    void SetLooping(i32 handle, bool loop);
    // Stops a looping animation at the end of its current cycle.
    void SetAnimationEndAfterCycle(i32 handle);
    void SetSpeed(i32 handle, f32 speed);

    // The time keeps growing through the cycles of a loop.
    f32 GetAnimationTime(i32 handle) const;
    f32 GetAnimationDuration(i32 handle) const;
    f32 GetAnimationWeight(i32 handle) const;
    bool IsAnimationPlaying(i32 handle) const;

    // Replaces the bone's orientation relative to its parent. It has an effect only within OverridePose.
    void SetLocalQuatForBone(i32 bone, const KZQuaternion& rotation);

    // Advances the clocks and blends by the time multiplied by gTimeScale.
    void Advance(f32 deltaTime);
    // Builds the pose. Unless forced, it does so once in each update interval, and only for a visible model.
    void Evaluate(f32 deltaTime, bool force);

    // Forces every evaluation. Set it if the game depends on the bones, because otherwise the camera's view
    // would affect the game.
    void SetAlwaysEvaluate(bool always) { mAlwaysEvaluate = always; }
    // With this, Evaluate puts its work off until somebody reads the pose. That gives the same bones, and saves
    // posing the members of a crowd whom nobody sees or aims at. The owner must not turn bones.
    void SetPoseOnDemand(bool onDemand) { mPosesOnDemand = onDemand; }
    // Builds a pose that has been put off. Several jobs may call this at once.
    void CompletePose();
    void SetVisible(bool visible) { mIsVisible = visible; }
    void SetUpdateInterval(f32 seconds) { mUpdateInterval = seconds; }

    // Stored slots that the controller lacks are skipped, so one that was never initialised can skip a record.
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting);

private:
    struct Slot {
        host::models::GrannyControl* mpControl = nullptr; // null when the animation is missing
        std::span<const host::models::GrannyTextEvent> mEvents;
        f32 mDuration = 0.0f;
        f32 mWeight = 0.0f, mTargetWeight = 0.0f;
        f32 mSpeed = 0.0f, mTargetSpeed = 0.0f;
        f32 mClock = 0.0f;
        f32 mBlendTimeLeft = 0.0f;
        bool mIsActive = false, mLoop = false, mIsSynchronized = false;
        u32 mNextEvent = 0;
        f32 mLastEventTime = -0.1f; // within the current cycle
        f32 mPreviousClock = 0.0f;

        void Start(const KZAnimationPlayRequest& request, f32 clock);
        void Blend(f32 deltaTime);
        void CollectEvents(KZArray<const char*>* texts);
        void UpdateControl() const;
        void UpdateLoopCount() const;
        bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting, u8 handle);
    };

    const Slot* FindSlot(i32 handle) const;
    Slot* FindSlot(i32 handle);
    void BuildPose(f32 elapsed);

    KZSafePtr<KZGrannyDrawable> mDrawable;
    KZSafePtr<const KZModelInstanceDescription> mDescription;
    KZSafePtr<KZGameObject> mOwner;
    KZArray<KZAssetReference<KZGrannyModelAsset>> mAssets; // keeps the files alive that the controls read
    const KZGrannyModel* mpModel = nullptr;
    const host::models::GrannySkeleton* mpSkeleton = nullptr;
    host::models::GrannyModelInstance* mpInstance = nullptr;
    host::models::GrannyLocalPose* mpPoseBeingBuilt = nullptr;
    KZArray<Slot> mSlots;
    bool mIsVisible = true;
    bool mAlwaysEvaluate = false;
    bool mPosesOnDemand = false;
    f32 mSyncPhase = 0.0f, mSyncRate = 0.0f;
    f32 mUpdateInterval = 1.0f / 30.0f;
    f32 mTimeSinceEvaluation;
    KZCriticalSection mPoseLock{"KZGrannyAnimationController"};

    KZ_CLASS(KZGrannyAnimationController, KZTypedClass)
};
