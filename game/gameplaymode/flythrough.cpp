#include "game/gameplaymode/flythrough.h"

#include "engine/utilities/debug/kzlog.h"
#include "game/utilities/curvefollower.h"

#include <algorithm>

namespace {

constexpr f32 cSlowestSpeed = 1.5f; // so that easing out reaches the end

} // namespace

bool Flythrough::Start(const FollowCurveEvent& event) {
    const KZString path = KZFormat("CurveEditor/%s.curve", event.mCurveName.GetUtf8Ptr());
    if (!CurveEditor::LoadCurve(path)) {
        KZLogPrintf(KZLogCategory::MissionSystem, KZLogLevel::Error,
                    "Failed to load curve while activating FollowCurveEvent: %s", path.GetUtf8Ptr());
        KZ_FAIL(
            "FollowCurveEvent failed because \"%s\" failed to load. This is probably because the curve "
            "doesn't exist.",
            path.GetUtf8Ptr());
        return false;
    }
    mCurve = gpCurveEditor->GetCurve();
    mLookFrom = gpCurveEditor->GetLookAtPoint(0);
    mLookTo = gpCurveEditor->GetLookAtPoint(gpCurveEditor->GetLookAtCount() > 1);
    gpCurveEditor->ClearCurve();
    mEvent = event;

    mFollower->SetCurve(&mCurve);
    mFollower->SetEnabled(true);
    if (event.mUseLookAt)
        mFollower->SetLookAtPoint(mLookFrom);
    mFollower->SetLookAhead(!event.mUseLookAt, event.mLookAhead);
    mFollower->SetSpeed(0.0f);
    // The direction decides at which end the flight starts.
    mFollower->SetState(static_cast<CurveFollower::State>(event.mFollowMode));
    mFollower->SetProgress(0.0f);
    mFollower->SetState(CurveFollower::State::Stopped);
    Enter(Phase::StartWait);
    return true;
}

bool Flythrough::IsRunning() const {
    return mFollower && mFollower->IsEnabled();
}

void Flythrough::Enter(Phase phase) {
    mPhase = phase;
    mTimer = 0.0f;
}

// The progress of a stopped follower does not tell at which end of the curve it is.
f32 Flythrough::GetProgress() const {
    if (mPhase == Phase::StartWait)
        return 0.0f;
    return mFollower->GetState() == CurveFollower::State::Stopped ? 1.0f : mFollower->GetProgress();
}

bool Flythrough::Update(f32 deltaTime) {
    const f32 progress = GetProgress();
    const f32 speed = mEvent.mPrimarySpeed;
    if (mEvent.mUseLookAt)
        mFollower->SetLookAtPoint(mLookFrom + (mLookTo - mLookFrom) * SmootherStep(0.0f, 1.0f, progress));

    mTimer += deltaTime;
    switch (mPhase) {
        case Phase::StartWait:
            if (mTimer >= mEvent.mStartWaitTime) {
                mFollower->SetState(static_cast<CurveFollower::State>(mEvent.mFollowMode));
                Enter(Phase::EaseIn);
            }
            break;
        case Phase::EaseIn:
            mFollower->SetSpeed(SmootherStep(0.0f, mEvent.mEaseInDuration, mTimer) * speed);
            if (mTimer >= mEvent.mEaseInDuration)
                Enter(Phase::Cruise);
            break;
        case Phase::Cruise:
            if (progress >= std::min(mEvent.mEaseOutCurveTime, 1.0f))
                Enter(Phase::EaseOut);
            break;
        case Phase::EaseOut:
            if (progress >= 1.0f) {
                mFollower->SetSpeed(0.0f);
                Enter(Phase::EndWait);
            } else {
                const f32 fraction =
                    (progress - mEvent.mEaseOutCurveTime) / (1.0f - mEvent.mEaseOutCurveTime);
                mFollower->SetSpeed(std::min(
                    std::max((1.0f - fraction * fraction * fraction) * speed, cSlowestSpeed), speed));
            }
            break;
        case Phase::EndWait:
            return mTimer >= mEvent.mEndWaitTime;
    }
    return false;
}

void Flythrough::End() {
    if (!mFollower)
        return;
    mFollower->SetEnabled(false);
    mFollower->SetCurve(nullptr);
}
