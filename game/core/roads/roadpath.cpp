#include "game/core/roads/roadpath.h"

RoadPath::RoadPath(const RoadPathEnd& start, const RoadPathEnd& end) {
    const KZVector3 span = end.mAnchor - start.mAnchor;
    mDirection = GetLevelDirection(span);
    f32 levelLength = std::hypot(span.x, span.y);

    const auto makeArc = [&](const RoadPathEnd& at, const KZVector3& inward) {
        const bool isCurved = at.mTangentLength > at.mClearance && at.mClearance != 0.0f;
        const f32 trim = isCurved ? at.mTangentLength : at.mClearance;
        Arc arc{at.mAnchor + trim * inward, isCurved ? at.mRadius : 0.0f, 0.0f, at.mTurnSign};
        arc.mLength = arc.mRadius * at.mTurnAngle * 0.5f;
        levelLength += arc.mLength - trim;
        return arc;
    };
    mStart = makeArc(start, mDirection);
    mEnd = makeArc(end, -mDirection);

    const f32 length = std::hypot(levelLength, span.z);
    if (!(levelLength > 0.0f && length <= cMaxRoadEdgeLength))
        return;
    mLevelLength = levelLength;
    mLength = length;
    mStartHeight = start.mAnchor.z;
    mSlope = span.z / levelLength;
}

RoadFrame RoadPath::Evaluate(f32 distance) const {
    if (mLength == 0.0f)
        return {};
    const f32 along = distance / mLength * mLevelLength;
    const f32 straightEnd = mLevelLength - mEnd.mLength;

    KZVector3 point;
    KZVector3 tangent = mDirection;
    if (along >= mStart.mLength && along < straightEnd) {
        const f32 fraction = (along - mStart.mLength) / (straightEnd - mStart.mLength);
        point = (1 - fraction) * mStart.mTangentPoint + fraction * mEnd.mTangentPoint;
    } else {
        // The angle is measured from the tangent point, so it is negative on the first arc.
        const bool isAtStart = along < mStart.mLength;
        const Arc& arc = isAtStart ? mStart : mEnd;
        const f32 beyond = along - (isAtStart ? mStart.mLength : straightEnd);
        const f32 angle = arc.mRadius > 0.0f ? beyond / arc.mRadius : 0.0f;
        const KZVector3 outward = arc.mSign * KZVector3(mDirection.y, -mDirection.x, 0.0f);
        point = arc.mTangentPoint +
                arc.mRadius * (std::sin(angle) * mDirection - (1 - std::cos(angle)) * outward);
        tangent = std::cos(angle) * mDirection - std::sin(angle) * outward;
    }

    RoadFrame frame;
    frame.mPosition = {point.x, point.y, mSlope * along + mStartHeight};
    frame.mForward = KZVector3(tangent.x, tangent.y, mSlope).GetNormalized();
    frame.mSide = frame.mForward.Cross(KZVector3::cUnitZ).GetNormalized();
    frame.mUp = frame.mSide.Cross(frame.mForward).GetNormalized();
    return frame;
}
