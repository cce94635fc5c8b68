#include "game/utilities/curvefollower.h"

#include "engine/core/kzgameobject3d.h"

KZGameObject3D* CurveFollower::GetPositionedOwner() const {
    return dynamic_cast<KZGameObject3D*>(GetOwner());
}

void CurveFollower::PostCreate() {
    KZ_ASSERT(GetPositionedOwner(), "Component must be attached to an KZGameObject3D.");
}

void CurveFollower::OnEnabled() {
    if (!HasCurve())
        return;
    mParameter = 0.0f;
    mState = State::Stopped;
    if (KZGameObject3D* owner = GetPositionedOwner())
        owner->SetPosition(mCurve->GetControlPoint(0));
}

void CurveFollower::SetLookAhead(bool enabled, f32 lookAhead) {
    mLookAheadEnabled = enabled;
    mLookAhead = lookAhead;
}

void CurveFollower::SetLookAtPoint(const KZVector3& point) {
    mLookAtPoint = point;
    mLookAtEnabled = true;
    mLookAhead = 0.3f;
}

f32 CurveFollower::GetProgress() const {
    if (!HasCurve() || mCurve->GetMaxParameter() == 0.0f)
        return 0.0f;
    const f32 fraction = KZClamp(mParameter / mCurve->GetMaxParameter(), 0.0f, 1.0f);
    return mState == State::Backward ? 1.0f - fraction : fraction;
}

void CurveFollower::SetProgress(f32 fraction) {
    if (!HasCurve())
        return;
    fraction = KZClamp(fraction, 0.0f, 1.0f);
    MoveTo((mState == State::Backward ? 1.0f - fraction : fraction) * mCurve->GetMaxParameter());
}

void CurveFollower::Update(f32 deltaTime) {
    if (!mCurve || mState == State::Stopped)
        return;
    const bool isForward = mState == State::Forward;
    if (!HasCurve() || (isForward ? mParameter >= mCurve->GetMaxParameter() : mParameter <= 0.0f))
        mState = State::Stopped;
    else
        MoveTo(mCurve->GetParameterAtDistance(mParameter, (isForward ? mSpeed : -mSpeed) * deltaTime));
}

void CurveFollower::MoveTo(f32 parameter) {
    mParameter = parameter;
    KZGameObject3D* owner = GetPositionedOwner();
    if (!owner)
        return;
    const KZVector3 position = mCurve->GetPosition(parameter);
    owner->SetPosition(position);
    if (!mLookAheadEnabled && !mLookAtEnabled)
        return;
    const KZVector3 view =
        (mLookAheadEnabled ? mCurve->GetPosition(parameter + mLookAhead) : mLookAtPoint) - position;
    if (view.LengthSquared() > 0.001f)
        owner->GetWorldPlacement().SetOrientation(view.GetNormalized(), KZVector3::cUnitZ);
}
