#pragma once

// Runs its owner, a KZGameObject3D, along a curve. The owner can look at a fixed point, or at a point further
// along the curve. Enabling the component puts the owner on the first control point, stopped.

#include "engine/graphics/kzvisualcomponent.h"
#include "engine/math/kzcurve.h"

class KZGameObject3D;

class CurveFollower : public KZVisualComponent {
public:
    enum class State : u8 { Stopped, Forward, Backward };

    // The caller keeps ownership of the curve.
    void SetCurve(const KZCurve<KZVector3>* curve) { mCurve = curve; }
    // The follower stops by itself at the end of the curve.
    void SetState(State state) { mState = state; }
    State GetState() const { return mState; }
    void SetSpeed(f32 unitsPerSecond) { mSpeed = unitsPerSecond; }

    // Looks at the point that is this far ahead in the curve's parameter. This takes precedence over the look-at point.
    void SetLookAhead(bool enabled, f32 lookAhead);
    void SetLookAtPoint(const KZVector3& point);

    // The progress runs from 0 to 1 in the direction of movement.
    f32 GetProgress() const;
    void SetProgress(f32 fraction);

    void PostCreate() override;
    void OnEnabled() override;
    void Update(f32 deltaTime) override;

private:
    KZGameObject3D* GetPositionedOwner() const;
    bool HasCurve() const { return mCurve && mCurve->GetNumControlPoints() > 0; }
    void MoveTo(f32 parameter);

    const KZCurve<KZVector3>* mCurve = nullptr;
    bool mLookAtEnabled = false;
    bool mLookAheadEnabled = false;
    State mState = State::Stopped;
    f32 mSpeed = 5.0f;
    f32 mParameter = 0.0f;
    f32 mLookAhead = 0.0f;
    KZVector3 mLookAtPoint;

    KZ_CLASS(CurveFollower, KZVisualComponent)
};
