#pragma once

// The course of one road edge: half of the arc at its first block, a straight part, and half of the arc at its
// second block. It climbs evenly from end to end. Neighbouring edges meet in the middle of their shared arc.

#include "engine/math/kzvector.h"

constexpr f32 cRoadWidth = 60.0f;
// No level needs a longer edge, and a damaged one must not use up the memory.
constexpr f32 cMaxRoadEdgeLength = 60000.0f;

// A point of the road's middle line with the directions there.
struct RoadFrame {
    KZVector3 mPosition;
    KZVector3 mForward = KZVector3::cUnitY;
    KZVector3 mSide = KZVector3::cUnitX; // to the right
    KZVector3 mUp = KZVector3::cUnitZ;
};

struct RoadPathEnd {
    KZVector3 mAnchor;
    f32 mTurnAngle = 0.0f;
    f32 mRadius = 0.0f;
    f32 mTurnSign = 0.0f;      // 1 to the left, in the direction of the edge
    f32 mTangentLength = 0.0f; // from the anchor to where the arc begins
    f32 mClearance = 0.0f;     // an arc that does not begin beyond this is left out
};

class RoadPath {
public:
    RoadPath() = default;
    // Ends that leave no room between them give a path of length 0.
    RoadPath(const RoadPathEnd& start, const RoadPathEnd& end);

    f32 GetLength() const { return mLength; }
    RoadFrame Evaluate(f32 distance) const;

private:
    struct Arc {
        KZVector3 mTangentPoint; // where it meets the straight part
        f32 mRadius = 0.0f;
        f32 mLength = 0.0f;
        f32 mSign = 0.0f;
    };

    Arc mStart;
    Arc mEnd;
    KZVector3 mDirection; // the direction of the straight part, seen from above
    f32 mLevelLength = 0.0f;
    f32 mLength = 0.0f;
    f32 mStartHeight = 0.0f;
    f32 mSlope = 0.0f;
};

// The unit vector of x and y alone; zero when there is none.
inline KZVector3 GetLevelDirection(const KZVector3& vector) {
    return KZVector3(vector.x, vector.y, 0.0f).GetNormalized();
}

// The angle between two directions, seen from above.
inline f32 GetLevelAngle(const KZVector3& a, const KZVector3& b) {
    return std::atan2(std::abs(a.x * b.y - a.y * b.x), a.x * b.x + a.y * b.y);
}
