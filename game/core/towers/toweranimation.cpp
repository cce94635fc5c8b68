// The fire, reload and idle animations, and the looping effects that are tied to them.

#include "game/core/towers/tower.h"

#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/utilities/debug/kzlog.h"

KZGrannyAnimationController* Tower::GetAnimationController() const {
    return mDrawable ? mDrawable->GetAnimationController() : nullptr;
}

i8 Tower::FindAnimation(const KZString& name) const {
    if (name.IsEmpty() || !GetAnimationController())
        return cNoAnimation;
    return mDrawable->GetModelInstanceDescription()->GetAnimationBucketIndex(name);
}

bool Tower::IsPlaying(i8 animation) const {
    const KZGrannyAnimationController* animations = GetAnimationController();
    return animation >= 0 && animations && animations->IsAnimationPlaying(animation);
}

void Tower::PlayAnimation(i8 animation) {
    mLastAnimation = animation;
    GetAnimationController()->PlayAnimationByHandle(animation);
}

// Firing.

bool Tower::GetIsOkToFireWeapon() {
    KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Verbose, "0x%x: GetIsOkToFireWeapon", GetHandle());
    if (mTowerDescription->mAnimate_FireWeapon.IsEmpty() || mIdleAnimation < 0)
        return true;
    if (!IsPlaying(mIdleAnimation)) {
        EndIdle();
        return true;
    }
    GetAnimationController()->SetAnimationEndAfterCycle(mIdleAnimation);
    return false;
}

void Tower::PlayFireAnimation(bool continuous) {
    const TowerDescription& description = *mTowerDescription;
    if (!description.mAnimate_FireWeapon.IsEmpty())
        EndIdle();
    if (!mFiring && !mFireAnimationPlaying)
        mFireTime = 0.0f;
    mFiring = true;
    mContinuousFire = continuous;
    if (continuous)
        RequestTracerBurst();

    // A firing run may begin while the last one's animation is ending. That one is replaced once it has ended.
    if (IsPlaying(mFireAnimation) || mReloadAnimation >= 0)
        return;
    if (std::exchange(mFireLooping, continuous) &&
        !continuous) { // Another weapon takes over from a continuous one.
        mFireLoop.Stop();
        mHitLoop.Stop();
    }
    mFireAnimation = FindAnimation(description.mAnimate_FireWeapon);
    if (mFireAnimation < 0)
        return;
    KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Verbose,
                "0x%x: PlayAnimation: FireWeapon() on looping anim? %s", GetHandle(),
                continuous ? "true" : "false");
    PlayAnimation(mFireAnimation);
    mFireAnimationPlaying = true;
    if (continuous) {
        mFireLoop.AddLoopingAnim(mFireAnimation);
        mHitLoop.AddLoopingAnim(mFireAnimation);
    }
}

void Tower::UpdateFireAnimation(f32 seconds) {
    if (!mFiring && mFireAnimation < 0 && mReloadAnimation < 0)
        return;
    mFireTime += seconds;
    if (!mFiring || !mFireLooping) {
        CheckFireAnimationEnd();
        return;
    }

    if (mReloadAnimation >= 0) {
        if (!IsPlaying(mReloadAnimation)) {
            mReloadAnimation = -1;
            PlayFireAnimation(true);
        }
        return;
    }
    const u32 period = mTowerDescription->mAnimate_ReloadWeaponPeriod;
    if (period == 0 || mFireAnimation < 0)
        return;
    KZGrannyAnimationController* animations = GetAnimationController();
    if (std::round(animations->GetAnimationTime(mFireAnimation) * mFireAnimationRate) <
        static_cast<f32>(period))
        return;
    mReloadAnimation = FindAnimation(mTowerDescription->mAnimate_ReloadWeapon);
    if (mReloadAnimation >= 0) {
        animations->StopAnimation(std::exchange(mFireAnimation, cNoAnimation));
        PlayAnimation(mReloadAnimation);
    }
}

void Tower::CheckFireAnimationEnd() {
    if (!mFireAnimationPlaying)
        return;
    if (!IsPlaying(mFireAnimation))
        mFireAnimation = -1;
    if (!IsPlaying(mReloadAnimation))
        mReloadAnimation = -1;
    if (mFireAnimation >= 0 || mReloadAnimation >= 0)
        return;
    mFiring = mFireAnimationPlaying = false;
    if (std::exchange(mFireLooping, false)) {
        mFireLoop.Stop();
        mHitLoop.Stop();
    }
}

void Tower::StopFiring() {
    mFiring = false;
    mTracersFiring = false;
    if (mFireAnimation >= 0)
        GetAnimationController()->SetAnimationEndAfterCycle(mFireAnimation);
    CheckFireAnimationEnd();
}

// Idling.

void Tower::UpdateIdle(f32 seconds) {
    mIdleTime += seconds;
    if (mIdleAnimation >= 0) {
        if (!IsPlaying(mIdleAnimation))
            EndIdle();
        return;
    }
    if (mIdleLoop.IsRunning() || mFireAnimation >= 0 || mFireLoop.IsAnimationRunning())
        return;

    mIdleLoop.SetActive(true);
    mIdleAnimation = FindAnimation(mTowerDescription->mAnimate_Idle);
    if (mIdleAnimation >= 0) {
        PlayAnimation(mIdleAnimation);
        mIdleLoop.AddLoopingAnim(mIdleAnimation);
    } else {
        HandleAnimationEvent("event_loop_idle", GetHandle(), TowerEventKind::Idle);
    }
}

void Tower::EndIdle() {
    mIdleTime = 0.0f;
    if (mIdleAnimation >= 0 && GetAnimationController())
        GetAnimationController()->StopAnimation(mIdleAnimation);
    mIdleAnimation = -1;
    mIdleLoop.Stop();
}
