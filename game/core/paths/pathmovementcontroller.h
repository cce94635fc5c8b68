#pragma once

// Moves a mob or a power core along a named path graph: steers towards a point ahead on the route, keeps
// clear of other mobs, and tells its owner when it passes a core pickup and when it has arrived.
//
// The mob system steps mobs; other owners step themselves in AsyncUpdate. Update copies the result to the
// owner's placement and to the published state, which any job may read. The owner's forward vector points
// against the direction of travel. The player sees the owner glide from step to step, and turn smoothly.

#include "engine/core/kzcomponent.h"
#include "engine/math/kzvector.h"
#include "engine/utilities/kzcriticalsection.h"
#include "engine/utilities/kzstring.h"

class Block;
class KZGameObject3D;
class MoverGrid;
class PathGraph;
class PathNode;

constexpr f32 cMovementStep = 0.03f;      // seconds
constexpr f32 cNoPathTime = 100000000.0f; // the time to a place that the mover is not heading for

struct PathMovementState {
    KZVector3 mPosition;
    KZVector3 mDirection;     // of unit length
    KZVector3 mLastDirection; // before the latest step, and zero before the first
    // The nodes are valid only while the graph has this revision.
    u32 mGraphRevision = 0;
    PathNode* mCurrentNode = nullptr;
    PathNode* mNextNode = nullptr;
    f32 mSpeed = 0.0f;
    bool mAdvance = false; // the next step treats the next node as reached
    bool mArrived = false;
    bool mIsWaiting = false; // stands still because the ground is moving
    bool mAtHousing = false; // the node last reached belongs to the ring around a housing
};

struct PathTimes {
    f32 mToDestination = cNoPathTime;
    f32 mToExit = cNoPathTime;
};

// A mover's place in a crowd. Without a grid there is no separation.
struct MoverNeighbours {
    const MoverGrid* mGrid = nullptr;
    u32 mIndex = 0;
};

class PathMovementController : public KZComponent {
public:
    // The name of the graph to follow.
    void SetDestination(const KZString& destination);
    const KZString& GetDestination() const { return mDestination; }
    void SetSpeed(f32 speed) { mSpeed = speed; }
    void SetNodeOffset(const KZVector3& offset) { mNodeOffset = offset; }
    void SetImmobile(bool immobile) { mImmobile = immobile; }
    // A mover gives way to neighbours whose radius is at least its own.
    void SetCollisionRadius(f32 radius) { mCollisionRadius = radius; }
    f32 GetCollisionRadius() const { return mCollisionRadius; }

    // Continues from where the owner stands, and looks for the nearest node again.
    void TakeOwnerPlacement();
    // Has the player see the owner face the way to a destination that it does not have yet.
    void FaceRoute(const KZString& destination);
    void Reset();

    void Step(f32 deltaTime, MoverNeighbours neighbours = {});
    // As of the last step. Towers must use the published state.
    const PathMovementState& GetState() const { return mState; }

    const KZVector3& GetDirection() const { return mPublishedState.mDirection; }
    const KZVector3& GetLastDirection() const { return mPublishedState.mLastDirection; }
    f32 GetSpeed() const { return mPublishedState.mSpeed; }

    // Where the owner will be after that many seconds. Returns false, and writes nothing, while it has no
    // route. Thread-safe; all callers of a frame share the steps, and the result does not depend on their
    // order.
    bool PredictPosition(f32 time, KZVector3* out) const;
    // Seconds to the named destination, and on from there to the exit. For a mover that is heading somewhere
    // else, only the time to the exit is set, and it is the time along its present route.
    PathTimes GetPathTimes(const KZVector3& position, const KZString& destinationName,
                           const KZString& exitName) const;

    void PostCreate() override;
    void OnEnabled() override { TakeOwnerPlacement(); }
    void HandleMessage(KZMessage* message) override;
    void Update(f32 deltaTime) override;
    void AsyncUpdate(f32 deltaTime) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    struct Arrivals {
        bool mAtCorePickup = false;
        bool mAtDestination = false;
    };

    KZGameObject3D* GetMover() const;
    KZVector3 GetRouteDirection(const PathMovementState& state) const;
    void Turn(f32 deltaTime);
    void ShowGliding(KZGameObject3D* owner);
    void FindCarrier();
    bool HasValidNodes(const PathMovementState& state) const;
    void DropNodes();
    void FindNearestNode();
    Arrivals Advance(PathMovementState* state, f32 deltaTime, MoverNeighbours neighbours = {}) const;
    Arrivals PassNode(PathMovementState* state) const;
    KZVector3 FollowRoute(PathMovementState* state) const;
    KZVector3 GetSeparation(MoverNeighbours neighbours) const;

    PathMovementState mState;
    PathMovementState mPublishedState;
    KZString mDestination;
    f32 mSpeed = 0.0f;
    KZSafePtr<PathGraph> mGraph;
    KZVector3 mNodeOffset;
    KZVector3 mStep;       // the way of the latest step
    f32 mStepShare = 0.0f; // how much of it the player has seen
    KZVector3 mSeenDirection = -KZVector3::cUnitY;
    KZSafePtr<Block> mCarrier; // moving ground that takes the owner along
    KZVector3 mPlaceOnCarrier;
    f32 mCollisionRadius = 0.0f;
    f32 mStepTime = 0.0f;
    bool mImmobile = false;
    bool mFacesRoute =
        false; // The player sees the owner face its route, while the first steps still turn there.

    mutable KZCriticalSection mPredictionLock{"PathMovementController"};
    mutable KZArray<PathMovementState> mPrediction; // the published state after 0, 1, 2 ... frames

    KZ_CLASS(PathMovementController, KZComponent)
};
