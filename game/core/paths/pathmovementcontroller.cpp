#include "game/core/paths/pathmovementcontroller.h"

#include "engine/core/kzgameobject3d.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzpost.h"
#include "engine/threads/kzframeclock.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/blocks/block.h"
#include "game/core/mobs/mob.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/paths/movergrid.h"
#include "game/core/paths/pathsystem.h"

#include <algorithm>
#include <numbers>

namespace {

constexpr f32 cPi = std::numbers::pi_v<f32>;
constexpr f32 cNodeRadius = 5.0f; // a node this close counts as reached
constexpr f32 cLookAhead = 35.0f;
constexpr f32 cAdvanceDistance = 0.3f * cLookAhead; // along the route
constexpr f32 cTurnRate = 3.14159f;                 // radians per second
constexpr f32 cSeenTurnRate = 6.0f;                 // radians per second
constexpr f32 cSeenTurnEase = 10.0f;                // the share of a small turn that is left, per second
constexpr f32 cSteeringShare = 0.7f;                // the weight of the new direction
constexpr f32 cSeparationWeight = 0.7f;
constexpr f32 cSeparationRange = 90.0f;
constexpr f32 cSeparationHeight = 60.0f;
constexpr f32 cSlowestSpeed = 0.000001f;

constexpr f32 cShortestPrediction = 0.1f; // seconds
constexpr f32 cLongestPrediction = 30.0f;
constexpr f32 cShortestPredictionStep = 1.0f / 240.0f;

bool IsHousingNode(const PathNode& node) {
    return node.GetKind() == PathNodeKind::HousingRing || node.GetKind() == PathNodeKind::CorePickup;
}

// Returns null while all ground lies still.
const MovingGround* GetMovingGround() {
    const MovingGround* ground = gPathSystem ? &gPathSystem->GetMovingGround() : nullptr;
    return ground && ground->IsMoving() ? ground : nullptr;
}

// Returns the unit direction that a mover may take in place of the wanted one. Sharp turns ignore the side:
// they go an eighth of a circle to the left, or a quarter to the right, until the rest is small.
KZVector3 LimitTurn(const KZVector3& old, KZVector3 wanted, f32 deltaTime) {
    wanted.Normalize();
    if (wanted == KZVector3::cZero || old == KZVector3::cZero)
        return wanted;
    const f32 cosine = KZClamp(wanted.Dot(old), -1.0f, 1.0f);
    const f32 angle = std::acos(cosine) + (cosine < 0.0f ? cPi : 0.0f);
    f32 turn = deltaTime * cTurnRate;
    if (angle <= turn)
        return wanted;

    if (angle > cPi)
        turn = 1.5f * cPi;
    else if (angle > cPi / 4)
        turn = cPi / 4;
    else if (KZVector3(old.y, -old.x, old.z).Dot(wanted) > 0.0f)
        turn = -turn;
    const f32 c = std::cos(turn), s = std::sin(turn);
    return KZVector3(old.x * c - old.y * s, old.x * s + old.y * c, wanted.z).GetNormalized();
}

// Returns the unit direction that the player sees a mover take on its way to the wanted one. That keeps the
// overshooting turns of the simulation off the screen.
KZVector3 TurnSmoothly(const KZVector3& old, const KZVector3& wanted, f32 deltaTime) {
    const f32 cosine = old.Dot(wanted);
    if (cosine > 0.99999f)
        return wanted;
    KZVector3 side = wanted - old * cosine;
    if (cosine < 0.0f && side.LengthSquared() < 0.0001f) // It turns right round.
        side = KZVector3(old.y, -old.x, 0.0f);
    const f32 rest = cosine < 0.0f ? 1.0f : side.Length() * std::min(cSeenTurnEase * deltaTime, 1.0f);
    return (old + side.GetNormalized() * std::min(rest, cSeenTurnRate * deltaTime)).GetNormalized();
}

// Returns the cosine of that share of a right angle, to within 0.00001.
f32 GetQuarterCosine(f32 share) {
    const f32 square = share * share;
    return 0.9999933f + square * (-1.2334845f + square * (0.2525802f + square * -0.0190957f));
}

} // namespace

KZGameObject3D* PathMovementController::GetMover() const {
    KZGameObject* owner = GetOwner();
    return owner && owner->IsA(KZGameObject3D::cTypeHash) ? static_cast<KZGameObject3D*>(owner) : nullptr;
}

void PathMovementController::SetDestination(const KZString& destination) {
    if (destination == mDestination)
        return;
    mDestination = destination;
    DropNodes();
}

void PathMovementController::TakeOwnerPlacement() {
    if (KZGameObject3D* owner = GetMover()) {
        mState.mPosition = owner->GetWorldPlacement().mPosition;
        mState.mDirection = -owner->GetWorldPlacement().mForward;
        KZPlacement seen;
        owner->GetPlacement(seen);
        mSeenDirection = -seen.mForward;
        mStep = {};
    }
    mCarrier = nullptr;
    DropNodes();
}

void PathMovementController::Reset() {
    mState = {};
    mCarrier = nullptr;
    mImmobile = false;
}

// Stepping.

bool PathMovementController::HasValidNodes(const PathMovementState& state) const {
    return state.mCurrentNode && mGraph && mGraph->GetRevision() == state.mGraphRevision;
}

void PathMovementController::DropNodes() {
    mState.mCurrentNode = mState.mNextNode = nullptr;
}

void PathMovementController::FindNearestNode() {
    DropNodes();
    mState.mAdvance = mState.mArrived = false;
    mGraph = gPathSystem ? gPathSystem->GetPathGraph(mDestination) : nullptr;
    if (!mGraph)
        return;
    mState.mGraphRevision = mGraph->GetRevision();
    // While the ground moves, the nearest node with a route may lie beyond a gap.
    mState.mCurrentNode = GetMovingGround() ? gPathSystem->FindEntryNode(*mGraph, mState.mPosition)
                                            : mGraph->GetClosestNode(mState.mPosition, true);
    mState.mIsWaiting = GetMovingGround() && !mState.mCurrentNode;
}

void PathMovementController::FindCarrier() {
    const MovingGround* ground = GetMovingGround();
    if (!ground) {
        mCarrier = nullptr;
    } else if (!mCarrier) {
        mCarrier = ground->FindCarrier(mState.mPosition - mNodeOffset);
        if (mCarrier)
            mPlaceOnCarrier = mState.mPosition - mCarrier->GetPosition();
    }
}

void PathMovementController::Step(f32 deltaTime, MoverNeighbours neighbours) {
    mState.mLastDirection = mState.mDirection;
    mStep = {};
    mStepShare = 0.0f;
    if (mDestination.IsEmpty())
        return;
    if (mState.mPosition.LengthSquared() < 0.001f && GetMover())
        mState.mPosition = GetMover()->GetWorldPlacement().mPosition;
    FindCarrier();
    mState.mIsWaiting = mCarrier;
    if (mCarrier)
        return;
    if (!HasValidNodes(mState)) {
        FindNearestNode();
        return;
    }

    const KZVector3 start = mState.mPosition;
    const Arrivals arrivals = Advance(&mState, deltaTime, neighbours);
    const KZVector3& position = mState.mPosition;
    KZ_ASSERT(!std::isnan(position.x + position.y + position.z), "NaN!");
    if (const MovingGround* ground = GetMovingGround(); ground && ground->HasLeft(position - mNodeOffset)) {
        mState.mPosition = start;
        mState.mIsWaiting = true;
    }
    mStep = position - start;
    const RuntimeHandle owner = GetOwnerHandle();
    if (arrivals.mAtCorePickup) {
        KZLogPrintf(KZLogCategory::MobSystem, KZLogLevel::Verbose, "Arrived at CorePickup node");
        KZPostDelayed<MessageType::PathingArrivedAtCorePickup>(cNextUpdate, owner, owner, mDestination);
    }
    if (arrivals.mAtDestination) {
        KZLogPrintf(KZLogCategory::MobSystem, KZLogLevel::Verbose, "Arrived at destination");
        KZPostDelayed<MessageType::PathingArrivedAtDestination>(cNextUpdate, owner, owner, mDestination);
    }
}

// Advances a state, whose current node must be valid, by one step. It changes nothing else, so predictions use it
// too.
PathMovementController::Arrivals PathMovementController::Advance(PathMovementState* state, f32 deltaTime,
                                                                 MoverNeighbours neighbours) const {
    if (state->mArrived)
        return {};
    const Arrivals arrivals = PassNode(state);
    if (!state->mNextNode || state->mArrived)
        return arrivals;
    state->mSpeed = mSpeed;
    if (mImmobile)
        return arrivals;

    KZVector3 desired = FollowRoute(state);
    if (neighbours.mGrid)
        desired += cSeparationWeight * GetSeparation(neighbours);
    const KZVector3 wanted = (1.0f - cSteeringShare) * state->mDirection + cSteeringShare * desired;
    state->mDirection = LimitTurn(state->mDirection, wanted, deltaTime);
    state->mPosition += state->mDirection * (state->mSpeed * deltaTime);
    return arrivals;
}

// Chooses the next node, and moves on by one node when that has been reached.
PathMovementController::Arrivals PathMovementController::PassNode(PathMovementState* state) const {
    PathNode* next = state->mNextNode = state->mCurrentNode->GetNextNode(true);
    if (!next)
        return {};
    const f32 squaredDistance = (next->GetPosition() + mNodeOffset - state->mPosition).LengthSquared();
    if (squaredDistance > cNodeRadius * cNodeRadius && !state->mAdvance)
        return {};

    state->mAdvance = false;
    state->mAtHousing = IsHousingNode(*next);
    state->mArrived = !(next->GetDistance() > 0.0f);
    if (!state->mArrived) {
        state->mCurrentNode = next;
        state->mNextNode = next->GetNextNode(true);
    }
    return {next->GetKind() == PathNodeKind::CorePickup, state->mArrived};
}

// Returns the unit vector towards a point that lies cLookAhead further along the route.
KZVector3 PathMovementController::FollowRoute(PathMovementState* state) const {
    const KZVector3 from = state->mCurrentNode->GetPosition() + mNodeOffset;
    const KZVector3 to = state->mNextNode->GetPosition() + mNodeOffset;
    const KZVector3 along = (to - from).GetNormalized();
    const KZVector3 projection = from + along * (state->mPosition - from).Dot(along);
    const f32 remaining = (to - projection).Length();
    if (remaining < cAdvanceDistance || (to - projection).Dot(to - from) < 0.0f)
        state->mAdvance = true;

    const PathNode* after = remaining > cLookAhead ? nullptr : state->mNextNode->GetNextNode(true);
    KZVector3 target = projection + cLookAhead * along;
    if (after) {
        const KZVector3 beyond = after->GetPosition() + mNodeOffset;
        target = remaining < cLookAhead ? to + (cLookAhead - remaining) * (beyond - to).GetNormalized()
                                        : (to + beyond) * 0.5f;
    }
    // At a hairpin the target comes back to meet the mover, which would circle it for ever.
    if ((target - projection).Dot(along) < cNodeRadius)
        state->mAdvance = true;
    return (target - state->mPosition).GetNormalized();
}

// Returns the mean sideways push of the neighbours, each at most of unit length. It is written without branches,
// because they would go either way at random.
KZVector3 PathMovementController::GetSeparation(MoverNeighbours neighbours) const {
    const KZVector3& direction = mState.mDirection;
    const KZVector3 side(direction.y, -direction.x, direction.z);
    f32 push = 0.0f;
    u32 count = 0;
    neighbours.mGrid->ForEachNear(
        neighbours.mIndex, mState.mPosition, [&](const MoverGrid::Neighbour& other) {
            const KZVector3 away = mState.mPosition - other.mPosition;
            const bool hasPassed = (direction.Dot(away) > 0.0f) & (direction.Dot(other.mDirection) < 0.0f);
            const bool pushes = (std::abs(away.z) < cSeparationHeight) &
                                (other.mCollisionRadius >= mCollisionRadius) & !hasPassed;
            const f32 gap = away.Length() - other.mCollisionRadius - mCollisionRadius;
            const f32 strength = GetQuarterCosine(std::min(std::max(gap / cSeparationRange, 0.0f), 1.0f));
            push += std::copysign(strength, side.Dot(away)) * static_cast<f32>(pushes);
            count += pushes;
        });
    return count > 0 ? side * (push / static_cast<f32>(count)) : KZVector3::cZero;
}

// Questions about the future.

bool PathMovementController::PredictPosition(f32 time, KZVector3* out) const {
    const KZGameObject3D* owner = GetMover();
    if (!owner || !HasValidNodes(mPublishedState) || !mPublishedState.mNextNode)
        return false;
    if (!(time >= cShortestPrediction) || mPublishedState.mIsWaiting) {
        *out = owner->GetWorldPlacement().mPosition;
        return true;
    }

    time = std::min(time, cLongestPrediction);
    const f32 step = std::max(gFrameDeltaTime, cShortestPredictionStep);
    const u32 wholeSteps = static_cast<u32>(time / step);
    PathMovementState state;
    {
        const KZScopedLock lock(mPredictionLock);
        if (mPrediction.empty())
            mPrediction.push_back(mPublishedState);
        while (mPrediction.size() <= wholeSteps) {
            state = mPrediction.back();
            Advance(&state, step);
            mPrediction.push_back(state);
        }
        state = mPrediction[wholeSteps];
    }
    if (const f32 rest = time - static_cast<f32>(wholeSteps) * step; rest > 0.0f)
        Advance(&state, rest);
    *out = state.mPosition;
    return true;
}

PathTimes PathMovementController::GetPathTimes(const KZVector3& position, const KZString& destinationName,
                                               const KZString& exitName) const {
    PathTimes times;
    const PathNode* next = HasValidNodes(mPublishedState) ? mPublishedState.mNextNode : nullptr;
    if (!next)
        return times;
    const f32 distance = (next->GetPosition() - position).Length() + next->GetDistance();
    const f32 speed = std::max(mPublishedState.mSpeed, cSlowestSpeed);
    if (mDestination != destinationName) {
        times.mToExit = distance / speed;
        return times;
    }
    times.mToDestination = distance / speed;
    if (exitName.IsEmpty())
        return times;

    const PathNode* destination = mGraph->GetDestinationNode();
    if (!KZ_ASSERT(destination, "Error: No destination node exists on the current graph."))
        return times;
    const PathGraph* exitGraph = gPathSystem->GetPathGraph(exitName);
    const PathNode* turn = exitGraph ? exitGraph->GetClosestNode(destination->GetPosition(), false) : nullptr;
    if (KZ_ASSERT(turn, "Error: No node exists on the graph where the mob leaves."))
        times.mToExit = (distance + turn->GetDistance()) / speed;
    return times;
}

// The component.

// New costs need no message, since they change the graph's revision.
void PathMovementController::PostCreate() {
    GetOwner()->Subscribe(MessageType::ClearPathNodes);
}

void PathMovementController::HandleMessage(KZMessage* message) {
    if (message->mType == MessageType::ClearPathNodes)
        DropNodes();
}

void PathMovementController::Update(f32 deltaTime) {
    if (mCarrier)
        mState.mPosition = mCarrier->GetPosition() + mPlaceOnCarrier;
    mPublishedState = mState;
    mPrediction.clear();
    KZGameObject3D* owner = GetMover();
    if (!owner || mState.mPosition == KZVector3::cZero)
        return;
    KZPlacement& placement = owner->GetWorldPlacement();
    placement.mPosition = mState.mPosition;
    if (mState.mDirection.IsNormalized()) {
        placement.SetOrientation(-mState.mDirection, KZVector3::cUnitZ);
        Turn(deltaTime * gTimeScale);
    } else {
        placement.UpdateMatrix();
    }
    ShowGliding(owner);
}

void PathMovementController::ShowGliding(KZGameObject3D* owner) {
    // One that has died takes no further steps, while the others' time goes on.
    const f32 stepTime = owner->IsA(Mob::cTypeHash) ? gMobSystem->GetStepTime() : mStepTime;
    mStepShare = std::max(mStepShare, std::min(stepTime / cMovementStep, 1.0f));
    KZPlacement seen = owner->GetWorldPlacement();
    seen.mPosition -= mStep * (1.0f - mStepShare);
    seen.SetOrientation(-mSeenDirection, KZVector3::cUnitZ);
    owner->ShowAt(seen);
}

void PathMovementController::Turn(f32 deltaTime) {
    // At sharp bends, the steps go to the left and to the right in turn.
    KZVector3 direction = (mState.mLastDirection + mState.mDirection).GetNormalized();
    if (mFacesRoute) {
        const KZVector3 route = HasValidNodes(mState) ? GetRouteDirection(mState) : KZVector3::cZero;
        if (route == KZVector3::cZero)
            return;
        mFacesRoute = direction.Dot(route) < 0.97f;
        direction = route;
    }
    mSeenDirection = TurnSmoothly(mSeenDirection, direction, deltaTime);
}

// Returns the direction of the route at the state's current node, or zero if there is none.
KZVector3 PathMovementController::GetRouteDirection(const PathMovementState& state) const {
    const PathNode* next = state.mCurrentNode ? state.mCurrentNode->GetNextNode(true) : nullptr;
    return next ? (next->GetPosition() - state.mCurrentNode->GetPosition()).GetNormalized()
                : KZVector3::cZero;
}

void PathMovementController::FaceRoute(const KZString& destination) {
    const PathGraph* graph =
        gPathSystem && !destination.IsEmpty() ? gPathSystem->GetPathGraph(destination) : nullptr;
    PathMovementState state = mState;
    state.mCurrentNode = graph ? graph->GetClosestNode(state.mPosition, true) : nullptr;
    const KZVector3 direction = GetRouteDirection(state);
    mFacesRoute = direction != KZVector3::cZero;
    if (!mFacesRoute)
        return;
    mSeenDirection = direction;
    ShowGliding(GetMover());
}

void PathMovementController::AsyncUpdate(f32 deltaTime) {
    if (!GetOwner() || GetOwner()->IsA(Mob::cTypeHash))
        return;
    for (mStepTime += deltaTime * gTimeScale; mStepTime > cMovementStep; mStepTime -= cMovementStep)
        Step(cMovementStep);
}

bool PathMovementController::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    u32 version = 1;
    if (!KZSerialize(context, stream, isWriting, &version))
        return false;
    KZString destination = mDestination;
    if (version == 1 && !KZSerialize(context, stream, isWriting, &destination))
        return false;
    SetDestination(destination);
    return true;
}
