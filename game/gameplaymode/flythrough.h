#pragma once

// Flies a camera along a stored curve. It waits, eases in, cruises, eases out and waits again.

#include "game/core/descriptions/missionevents.h"
#include "game/utilities/curveeditor.h"
#include "game/utilities/curvefollower.h"

class Flythrough {
public:
    // The follower must be disabled. It is enabled exactly while a flight runs.
    explicit Flythrough(CurveFollower* follower) : mFollower(follower) {}
    ~Flythrough() { End(); }

    // Asserts and returns false when the event's curve is not loaded.
    bool Start(const FollowCurveEvent& event);
    bool IsRunning() const;
    // Returns true when the flight is over. The caller then calls End.
    bool Update(f32 deltaTime);
    void End();

private:
    enum class Phase { StartWait, EaseIn, Cruise, EaseOut, EndWait };

    void Enter(Phase phase);
    f32 GetProgress() const;

    KZSafePtr<CurveFollower> mFollower;
    CameraCurve mCurve;
    FollowCurveEvent mEvent;
    KZVector3 mLookFrom, mLookTo;
    Phase mPhase = Phase::StartWait;
    f32 mTimer = 0.0f;
};
