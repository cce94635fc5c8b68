/*
 * Runs the life of one effect: setting up, starting, stepping, sleeping, drawing and ending. Calls
 * such as Stop and Reset only record a wish under the lock, and Update acts on it in a fixed
 * order: reset, fade, end checks, sleep, then emitters. The emitters hold pointers into mState and
 * the effect data, so Start, Update and Submit call FollowReload before they use them. Emitters
 * are created when time first advances, and thrown away for sleep. Functions here call one another
 * with the lock held, so it must let its owner take it again.
 */
#include "engine/graphics/particleeffects/kzparticleeffectinstance.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/particleeffects/kzparticleeffectdrawable.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

namespace {

// If a warm-up is longer than this, only its end is simulated.
constexpr f32 cLongestWarmUp = 30.0f;
// A particle that lives this long, such as the glow of a lamp, is meant to last as long as its effect.
constexpr f32 cEndlessLife = 1000.0f;

} // namespace

// Defined here because the header only declares the emitter and drawable types, while the members
// that own them need the complete types.
KZParticleEffectInstance::KZParticleEffectInstance() = default;

KZParticleEffectInstance::~KZParticleEffectInstance() {
    if (gpLog && mEffect)
        KZLogPrintf(KZLogCategory::Particle, KZLogLevel::Verbose, "Deleting effect: 0x%08x ( %s )",
                    static_cast<u32>(reinterpret_cast<u64>(this)), mEffect->mName.GetUtf8Ptr());
}

// Without a log, every line goes to standard error, and effects are too numerous for that.
void KZParticleEffectInstance::Log(const char* format, f64 number) const {
    // Tested before the string is built, so that a silent log costs no formatting.
    if (!gpLog || !gpLog->ShouldLog(KZLogCategory::Particle, KZLogLevel::Verbose))
        return;
    KZString operation = format;
    operation.Replace("%f", KZFormat("%f", number));
    KZLogPrintf(KZLogCategory::Particle, KZLogLevel::Verbose, "%s: 0x%08x (%s)", operation.GetUtf8Ptr(),
                static_cast<u32>(reinterpret_cast<u64>(this)), mEffect ? mEffect->mName.GetUtf8Ptr() : "");
}

// Setting up.

bool KZParticleEffectInstance::Initialize(KZParticleSystem* system, KZParticleEffectData* effect) {
    const KZScopedLock lock(mLock);
    if (!system || !effect)
        return false;
    mEffect = effect;
    mState.mpSystem = system;
    // Without a graphics manager, instancing is taken to be on. Each emitter reads the flag once,
    // when it is initialized, to choose its form.
    mState.mUsesInstancing = !gpGraphicsManager || gpGraphicsManager->IsInstancingEnabled();
    Log("Initialize()");
    FollowData();
    return !effect->mEmitterData.empty();
}

// Drops the emitters, whose pointers lead to the old data, and leaves it to UpdateEmitters to
// create new ones. Takes one seed for each emitter: three emitters use mSeed to mSeed + 2.
void KZParticleEffectInstance::FollowData() {
    mEffectVersion = mEffect->mVersion;
    mState.mAge = mTimeWithoutParticles = 0.0;
    mEmitters.clear();
    mSeed = mState.mpSystem->TakeSeeds(static_cast<u32>(mEffect->mEmitterData.size()));
    u32 capacity = 0;
    for (const KZParticleEmitterData& emitter : mEffect->mEmitterData)
        capacity += std::min(emitter.mParticleCount, cMaxEmitterParticles);
    // Stored once, when the sum is complete, because GetCapacity reads it without the lock. The
    // emission scale is not counted.
    mCapacity = capacity;
}

// After a sleep the emitters get the same seeds as before, since only FollowData takes new ones.
void KZParticleEffectInstance::CreateEmitters() {
    mEmitters.resize(mEffect->mEmitterData.size());
    for (u32 i = 0; i < mEmitters.size(); ++i)
        mEmitters[i].Initialize(&mState, mEffect, &mEffect->mEmitterData[i], mSeed + i);
}

// The effect keeps its position, orientation and scale.
void KZParticleEffectInstance::SetInitialValues() {
    Log("SetInitialValues()");
    mState.mAge = mTimeWithoutParticles = mFadeRate = 0.0;
    // The time scale, the single emitter and the visibility also return to their defaults, so a
    // setting made between Reset and the update that carries it out is lost. The emission scale
    // and the callbacks are kept.
    mState.mFadeLevel = mTimeScale = 1.0;
    mState.mSpawnsParticles = mIsVisible = true;
    mIsRunning = mIsStopping = mIsFrozen = false;
    mPendingReset = PendingReset::None;
    mLastSleepCheck.reset();
    mSingleEmitter.Clear();
    mLiveCount = mPeakCount = 0;
    for (KZParticleEmitterInstance& emitter : mEmitters)
        emitter.Reset();
}

// Returns false when the effect data is gone. After a reload the old emitters point to data that has moved.
bool KZParticleEffectInstance::FollowReload() {
    if (!mEffect) {
        mIsActive = false;
        return false;
    }
    if (mEffectVersion != mEffect->mVersion) {
        // Must come before Start, which calls this function again: the stored version now matches,
        // so the recursion ends there.
        FollowData();
        if (mIsRunning)
            Start(true);
    }
    return true;
}

// Starting and ending.

void KZParticleEffectInstance::Start(bool warmUp) {
    const KZScopedLock lock(mLock);
    Log("Start()");
    if (!FollowReload())
        return;
    mIsRunning = true;
    // Spawn positions are shifted by the movement between these two, and a move made before the
    // start must not count.
    mState.mPreviousPosition = mState.mPosition;
    if (warmUp && mEffect->mStartTime > 0.0f)
        Simulate(mEffect->mStartTime);
}

// Advances the effect at once, in the place where it is.
void KZParticleEffectInstance::Simulate(f64 seconds) {
    // For 50 seconds, the age jumps by 20 and only the last 30 are simulated.
    const f64 simulated = std::min<f64>(seconds, cLongestWarmUp);
    mState.mAge += seconds - simulated;
    for (f64 left = simulated; left > 0.0; left -= cParticleStep) {
        const f64 step = std::min<f64>(left, cParticleStep);
        // The age moves first because the emitters evaluate their values at it. The last step may
        // be shorter than cParticleStep.
        mState.mAge += step;
        mLiveCount = UpdateEmitters(step);
    }
}

void KZParticleEffectInstance::Stop() {
    const KZScopedLock lock(mLock);
    Log("Stop()");
    mIsStopping = true;
}

void KZParticleEffectInstance::SetSpawnNewParticles(bool spawn) {
    const KZScopedLock lock(mLock);
    Log(spawn ? "SetSpawnNewParticles( 1 )" : "SetSpawnNewParticles( 0 )");
    mState.mSpawnsParticles = spawn;
}

void KZParticleEffectInstance::FadeOut(f32 seconds) {
    const KZScopedLock lock(mLock);
    Log("FadeOut( %f )", seconds);
    // The level falls by mFadeRate in each second, so 4 seconds give 0.25. A fade that begins at
    // level 0.5 takes half as long.
    if (seconds > 0.0f)
        mFadeRate = 1.0 / seconds;
    else
        EndFade();
}

// Living particles keep the alpha they got at birth, and the effect ends once they are gone.
// Clearing the rate keeps Update from ending the fade again in the next frame.
void KZParticleEffectInstance::EndFade() {
    mState.mFadeLevel = mFadeRate = 0.0;
    mState.mSpawnsParticles = false;
    mIsStopping = true;
}

void KZParticleEffectInstance::Deactivate() {
    Log("Deactivate()");
    mIsActive = false;
}

void KZParticleEffectInstance::Reset(bool restart) {
    const KZScopedLock lock(mLock);
    Log("Reset()");
    if (!KZ_ASSERT(!mIsReleased, "We should not be able to restart an effect after it has been released!"))
        return;
    // The values are ordered, so the strongest of several calls before one update wins: a Clear
    // after a Restart still restarts.
    mPendingReset = std::max(mPendingReset, restart ? PendingReset::Restart : PendingReset::Clear);
    mIsActive = true;
    // Ends a rest, since a sleeping effect would otherwise count as resting until its next check.
    mRestEnd = 0.0;
}

void KZParticleEffectInstance::Release(bool immediate) {
    const KZScopedLock lock(mLock);
    Log(immediate ? "Release( 1 )" : "Release( 0 )");
    mIsReleased = true;
    // A reset that still waits would start the effect again after its owner has let go of it.
    mPendingReset = PendingReset::None;
    // An effect that is not running does not reach the end checks in Update, so it has to be
    // deactivated here.
    if (immediate || !mIsRunning)
        mIsActive = false;
}

void KZParticleEffectInstance::StopAndRelease() {
    const KZScopedLock lock(mLock);
    Log("StopAndRelease()");
    mIsStopping = true;
    // Without this, the emitters would keep spawning and the effect might never become empty,
    // which is what mIsStopping waits for.
    mState.mSpawnsParticles = false;
    Release(false);
}

// Settings.

void KZParticleEffectInstance::SetVisible(bool visible) {
    const KZScopedLock lock(mLock);
    // An invisible effect still ages and moves its particles; only Submit leaves it out.
    mIsVisible = visible;
}

void KZParticleEffectInstance::Hide() {
    const KZScopedLock lock(mLock);
    mIsVisible = false;
    mIsFrozen = true;
}

void KZParticleEffectInstance::SetPosition(const KZVector3& position) {
    const KZScopedLock lock(mLock);
    KZ_ASSERT(!std::isnan(position.x) && !std::isnan(position.y) && !std::isnan(position.z), "NaN!");
    mState.mPosition = position;
}

// A forward vector that is parallel to the up vector is replaced.
void KZParticleEffectInstance::SetOrientation(const KZVector3& up, const KZVector3& forward) {
    const KZScopedLock lock(mLock);
    mState.mUp = up.LengthSquared() > 0.0f ? up.GetNormalized() : KZVector3::cUnitZ;
    KZVector3 side = forward.Cross(mState.mUp);
    // Up (0, 1, 0) with the default forward gives a zero cross product. Its z is below 0.5, so the
    // z axis steps in: the side becomes (-1, 0, 0) and forward (0, 0, 1). The axis chosen is never
    // parallel to up.
    if (side.LengthSquared() < 1e-8f)
        side = (std::abs(mState.mUp.z) < 0.5f ? KZVector3::cUnitZ : KZVector3::cUnitY).Cross(mState.mUp);
    mState.mSide = side.GetNormalized();
    mState.mForward = mState.mUp.Cross(mState.mSide);
}

void KZParticleEffectInstance::SetScale(f32 scale) {
    const KZScopedLock lock(mLock);
    mState.mScale = scale;
}

void KZParticleEffectInstance::SetEmissionScale(f32 scale) {
    const KZScopedLock lock(mLock);
    mState.mEmissionScale = scale;
}

void KZParticleEffectInstance::SetTimeScale(f64 scale) {
    const KZScopedLock lock(mLock);
    // Applies to the age and the particles, but not to a fade, which runs in unscaled time.
    mTimeScale = scale;
}

void KZParticleEffectInstance::SetSingleEmitter(const KZString& name) {
    const KZScopedLock lock(mLock);
    const bool isKnown =
        mEffect && std::ranges::count(mEffect->mEmitterData, name, &KZParticleEmitterData::mName) > 0;
    // An unknown name counts as empty, so all enabled emitters run rather than none.
    mSingleEmitter = isKnown ? name : KZString();
}

// The callback runs with the lock held, so it must not wait for another thread that uses this
// instance.
void KZParticleEffectInstance::SetEmissionShapeCallback(std::function<bool(KZVector3&, f32)> callback) {
    const KZScopedLock lock(mLock);
    mState.mEmissionShape = std::move(callback);
}

void KZParticleEffectInstance::SetSpawnPermissionCallback(std::function<bool(f64)> callback) {
    const KZScopedLock lock(mLock);
    mState.mMaySpawn = std::move(callback);
}

bool KZParticleEffectInstance::IsRunning() const {
    const KZScopedLock lock(mLock);
    return mIsRunning;
}

bool KZParticleEffectInstance::IsEndless() const {
    const KZScopedLock lock(mLock);
    return !mIsStopping && mEffect && mEffect->mSpawningTime == cMaxFloat;
}

bool KZParticleEffectInstance::IsVisible() const {
    const KZScopedLock lock(mLock);
    return mIsVisible;
}

KZVector3 KZParticleEffectInstance::GetPosition() const {
    const KZScopedLock lock(mLock);
    return mState.mPosition;
}

f64 KZParticleEffectInstance::GetAge() const {
    const KZScopedLock lock(mLock);
    return mState.mAge;
}

u32 KZParticleEffectInstance::GetLiveParticleCount() const {
    const KZScopedLock lock(mLock);
    // mLiveCount keeps the value of the last step when the effect is deactivated.
    return mIsActive ? mLiveCount : 0;
}

u32 KZParticleEffectInstance::GetPeakParticleCount() const {
    const KZScopedLock lock(mLock);
    return mPeakCount;
}

// The frame.

void KZParticleEffectInstance::Update(f64 deltaTime) {
    const KZScopedLock lock(mLock);
    if (!mIsActive || !FollowReload())
        return;
    if (mEffect->mHidden || mIsFrozen) {
        if (mIsReleased) // it would never finish
            Deactivate();
        return;
    }
    // Comes before the test of mIsRunning, because a restart must also work on an idle effect. A
    // Clear leaves the effect idle.
    if (const PendingReset reset = mPendingReset; reset != PendingReset::None) {
        Log("Restarting effect");
        SetInitialValues();
        if (reset == PendingReset::Restart)
            Start(true);
    }
    if (!mIsRunning)
        return;

    // A sleeping effect has missed frames.
    const f64 clock = mState.mpSystem->GetClock();
    // The caller's time covers one frame, but this effect has to catch up on all the time since
    // its last check.
    if (mLastSleepCheck)
        deltaTime = clock - *mLastSleepCheck;
    mState.mFadeLevel -= mFadeRate * deltaTime;
    if (mFadeRate > 0.0 && mState.mFadeLevel <= 0.0) {
        Log("Fade out complete");
        EndFade();
    }
    if (mState.mAge >= mEffect->mLifeTime) {
        Log("Deactivating effect because it has ended");
        Deactivate();
        return;
    }
    if (mIsStopping && mEffect->mLongestLife >= cEndlessLife) {
        Log("Deactivating effect because its particles would never end");
        Deactivate();
        return;
    }

    // Covers falling asleep, staying asleep and waking. The age advances in all three, and WakeUp
    // derives from it how much of the past to simulate.
    if (const bool sleeps = MaySleep(); sleeps || mLastSleepCheck) {
        mState.mAge += mTimeScale * deltaTime;
        return sleeps ? Sleep() : WakeUp();
    }
    // A pause leaves even mPreviousPosition alone, so a move made meanwhile counts in the next
    // step.
    if (deltaTime == 0.0)
        return;
    const f64 step = mTimeScale * deltaTime;
    mState.mAge += step;
    mLiveCount = UpdateEmitters(step);
    mState.mPreviousPosition = mState.mPosition;
    mPeakCount = std::max(mPeakCount, mLiveCount);
    // With an mStopTime of 2 and empty steps of 0.5, this reaches 2.5 in the fifth step and the
    // effect ends. A stopping effect ends at the first empty step. An mStopTime of 0 switches the
    // wait off.
    mTimeWithoutParticles = mLiveCount > 0 ? 0.0 : mTimeWithoutParticles + step;
    if ((mIsStopping && mTimeWithoutParticles > 0.0) ||
        (mEffect->mStopTime > 0.0 && mTimeWithoutParticles > mEffect->mStopTime)) {
        Log("Deactivating effect because it has not had any particles for %f seconds", mTimeWithoutParticles);
        Deactivate();
    }
}

// Sleeping.

bool KZParticleEffectInstance::IsResting() const {
    // Reads one atomic and takes no lock. It asks the global system because mState is guarded by
    // the lock.
    return mRestEnd.load(std::memory_order_relaxed) > gpParticleSystem->GetRestClock();
}

bool KZParticleEffectInstance::CouldShow(const KZVector3& position, f32 distance) const {
    const KZScopedLock lock(mLock);
    // The scale changes the accelerations as well as the speeds.
    const f32 scale = std::max(mState.mScale * mState.mScale, 1.0f);
    // At scale 2 the reach counts four times; at 0.5 it still counts once. Without effect data the
    // reach is unknown, so the answer is yes.
    return !mEffect || mState.mpSystem->IsNearView({position, distance + mEffect->mReach * scale});
}

// Callbacks and wind can take particles anywhere. A moving effect may have left some of them in view.
bool KZParticleEffectInstance::MaySleep() const {
    const KZParticleSystem& system = *mState.mpSystem;
    if (mState.mEmissionShape || mState.mMaySpawn || system.mWind != KZVector3::cZero ||
        CouldShow(mState.mPosition, 0.0f))
        return false;
    // The test above covers where new particles could go, this one where the living ones are. A
    // sleeping effect has no emitters, so the first test alone decides whether it wakes.
    return std::ranges::none_of(mEmitters, [&](const KZParticleEmitterInstance& emitter) {
        return emitter.GetVisibleCount() > 0 && system.IsNearView(emitter.GetBounds());
    });
}

// Runs when the effect falls asleep and again at each check. The particles can be dropped because
// WakeUp simulates them anew.
void KZParticleEffectInstance::Sleep() {
    mEmitters.clear();
    mLiveCount = 0;
    mLastSleepCheck = mState.mpSystem->GetClock();
    mRestEnd.store(mState.mpSystem->GetRestEnd(mSeed), std::memory_order_relaxed);

    // With a spawning time of 5 and a longest life of 3, no particle can be left after an age of
    // 8.
    const bool hasRunOut =
        !mState.mSpawnsParticles || mState.mAge > mEffect->mSpawningTime + mEffect->mLongestLife;
    if (hasRunOut && (mIsStopping || mEffect->mStopTime > 0.0)) {
        Log("Deactivating effect because it has run out unseen");
        Deactivate();
    }
}

// Simulates the past that shows, from the birth of the oldest particle that still lives. Where that is too long ago, the
// simulation ends with the last birth, and what lives on looks as it did then.
void KZParticleEffectInstance::WakeUp() {
    mLastSleepCheck.reset();
    mState.mPreviousPosition = mState.mPosition;
    const f64 age = mState.mAge;
    const f64 start = std::max(age - mEffect->mLongestLife, 0.0);
    // Age 100, longest life 4 and endless spawning give 96 to 100. Age 200, longest life 500 and a
    // spawning time of 40 give 0 to 40, of which Simulate steps through the last 30.
    const f64 end = std::min(age, std::max<f64>(mEffect->mSpawningTime, start + cLongestWarmUp));
    mState.mAge = start;
    Simulate(end - start);
    // Simulate leaves the age at the end of the span, which may lie before the present.
    mState.mAge = age;
}

bool KZParticleEffectInstance::IsSelected(const KZParticleEmitterInstance& emitter) const {
    // An emitter chosen by name runs even if its data is not enabled.
    return mSingleEmitter.IsEmpty() ? emitter.GetData().mEnabled : emitter.GetData().mName == mSingleEmitter;
}

// Emitters that are not selected keep their particles, but these neither move nor count.
u32 KZParticleEffectInstance::UpdateEmitters(f64 deltaTime) {
    if (mEmitters.empty())
        CreateEmitters();
    u32 count = 0;
    for (KZParticleEmitterInstance& emitter : mEmitters) {
        if (IsSelected(emitter))
            count += emitter.Update(deltaTime);
    }
    return count;
}

u32 KZParticleEffectInstance::Submit() {
    const KZScopedLock lock(mLock);
    // FollowReload has to come before mHidden is read, because it also finds out whether the
    // effect data still exists.
    if (!mIsActive || !mIsRunning || !mIsVisible || mIsFrozen || !FollowReload() || mEffect->mHidden)
        return 0;
    const auto isShown = [this](const KZParticleEmitterInstance& emitter) {
        // A ribbon needs two points before there is anything to draw between them.
        const u32 least = emitter.GetForm() == KZParticleForm::Ribbon ? 2 : 1;
        return emitter.GetVisibleCount() >= least && IsSelected(emitter) && emitter.IsInRange();
    };
    KZSphere bounds;
    for (const KZParticleEmitterInstance& emitter : mEmitters) {
        if (isShown(emitter))
            bounds.Merge(emitter.GetBounds());
    }
    const u32 segmentMask =
        bounds.IsEmpty() ? 0 : gpGraphicsManager->GetScreenSegmentVisibilityMask(bounds, false);
    if (segmentMask == 0)
        return 0;
    if (gpGraphicsManager->GetSettings().mShowBoundingSpheresParticles)
        gpGraphicsManager->GetDebugDrawable()->AddSphere(bounds.mCenter, bounds.mRadius, KZColor::cWhite,
                                                         cFillWireframe);

    // The drawable is not registered with the object manager, because otherwise the camera's view would
    // affect which handles objects get.
    if (!mDrawable)
        mDrawable = std::make_unique<KZParticleEffectDrawable>();
    mDrawable->BeginFrame(*mState.mpSystem, mState.mPosition, segmentMask);
    u32 count = 0;
    for (const KZParticleEmitterInstance& emitter : mEmitters) {
        // The same test as for the bounds, so that the visibility mask covers whatever is drawn.
        if (isShown(emitter)) {
            mDrawable->AddEmitter(emitter, mEffect->mTintColor);
            count += emitter.GetVisibleCount();
        }
    }
    return mDrawable->Submit() ? count : 0;
}
