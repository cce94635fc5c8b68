/*
 * Draws mob routes as textured lines that are rebuilt only when something has changed. Setters and
 * messages just set a dirty flag; the next submission that gets past the base class clears it,
 * asks the path system for waypoints and smooths them into the points of one or two lines. The
 * world and both names therefore have to be set before the first submission that should show a
 * route.
 */
#include "game/core/paths/mobpathdrawable.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kzplayers.h"
#include "engine/threads/kzframeclock.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/blocks/spawnblock.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/world/gameworld.h"

#include <algorithm>

namespace {

// The distances run along the route, one per point, starting at 0, and the wanted distance must
// not be negative. With distances 0, 30 and 70, a distance of 40 finds next = 2 and a fraction of
// 10 / 40, a quarter of the way from the second point to the third. Because upper_bound skips
// equal entries, points that coincide never cause a division by zero.
KZVector3 PointAtDistance(const KZArray<f32>& distances, std::span<const KZVector3> points, f32 distance) {
    const size_t next = std::ranges::upper_bound(distances, distance) - distances.begin();
    // At or beyond the end of the route the last point stands in, which the look-ahead in
    // SmoothPath relies on.
    if (next == points.size())
        return points.back();
    const f32 fraction = (distance - distances[next - 1]) / (distances[next] - distances[next - 1]);
    return points[next - 1] + (points[next] - points[next - 1]) * fraction;
}

} // namespace

MobPathDrawable::MobPathDrawable() {
    for (KZDrawableLineList* line : {&mOwnLine, &mOtherLine}) {
        line->mWidth = 14.0f;
        line->SetTextureMode(KZLineTextureMode::Repeated);
        line->SetTextureLength(50.0f);
    }
}

MobPathDrawable::~MobPathDrawable() = default;

void MobPathDrawable::SetGameWorld(GameWorld* world) {
    mGameWorld = world;
}

void MobPathDrawable::SetPathNames(const KZString& spawnName, const KZString& housingName) {
    mSpawnName = spawnName;
    mHousingName = housingName;
    mIsDirty = true;
}

void MobPathDrawable::RegisterMessages() {
    Subscribe(MessageType::PathCostUpdated);
    Subscribe(MessageType::SetDisplayQueryPath);
}

void MobPathDrawable::HandleMessage(KZMessage* message) {
    // The names of the query graph and of the second player's graphs contain the housing's name too.
    if (const KZString* graphName = KZRead<MessageType::PathCostUpdated>(message))
        mIsDirty |= graphName->Find(mHousingName);
    if (const bool* showsQueryPath = KZRead<MessageType::SetDisplayQueryPath>(message)) {
        mShowsQueryPath = *showsQueryPath;
        mIsDirty = true;
    }
}

bool MobPathDrawable::Submit() {
    if (!KZDrawable::Submit() || !gpGraphicsManager)
        return false;
    // The flag is cleared only after the checks above have passed, so a change that arrives while
    // nothing is submitted is still picked up later.
    if (std::exchange(mIsDirty, false))
        Rebuild();
    if (!mTexture)
        mTexture.Request("Textures/ann_mobpath.png");
    bool isSubmitted = false;
    for (KZDrawableLineList* line : {&mOwnLine, &mOtherLine}) {
        line->SetTexture(mTexture ? mTexture->GetTexture() : nullptr);
        // The remainder stays between -1 and 0, for instance -0.25 at a time of 12.25, so the
        // narrowing to f32 loses no precision however long the game runs.
        line->mTextureOffset = static_cast<f32>(std::fmod(-gGameTime, 1.0));
        // Unlike ||, this operator does not short-circuit, so the second line is submitted even if
        // the first one succeeded.
        isSubmitted |= line->Submit();
    }
    return isSubmitted;
}

void MobPathDrawable::Rebuild() {
    const bool isClient = GetLocalPlayerId() != 1;
    // A level that both players share has no copy for the second one.
    const bool hasCopy =
        mGameWorld && mGameWorld->FindSpawnBlock(KZString(GameWorld::cSecondPlayerPrefix) + mSpawnName);
    // The own line follows the local player's side, and only that one can switch to the query
    // graph. For the second player with a copy, the prefix goes to the own line and the plain
    // names to the other; without a copy, the own line uses the plain names for both players.
    BuildPath(isClient && hasCopy ? GameWorld::cSecondPlayerPrefix : "", mShowsQueryPath, &mOwnLine);
    if (hasCopy)
        BuildPath(isClient ? "" : GameWorld::cSecondPlayerPrefix, false, &mOtherLine);
}

// Leaves the line as it is when there is no route to show.
void MobPathDrawable::BuildPath(const KZString& prefix, bool isQuery, KZDrawableLineList* line) const {
    if (!mGameWorld)
        return;
    const KZString housingName = prefix + mHousingName;
    SpawnBlock* spawn = mGameWorld->FindSpawnBlock(prefix + mSpawnName);
    PowerCoreHousingBlock* housing = mGameWorld->FindPowerCoreHousing(housingName);
    const PathGraph* graph =
        gPathSystem->GetPathGraph(KZString(isQuery ? cQueryGraphPrefix : "") + housingName);
    KZArray<KZVector3> waypoints;
    if (spawn && housing && graph)
        graph->GetPathPositions(spawn->GetGroundPosition(), &waypoints, true);
    if (waypoints.size() <= 2)
        return;
    const KZVector3 center = housing->GetVoxelBounds().GetCenter();
    // This must come before the reversal below, while the housing's end is still the last
    // waypoint.
    waypoints.back() = {center.x, center.y, housing->GetPosition().z};
    // The ribbon scrolls the way the mobs walk, and nothing comes out of a gate that is only an exit.
    if (!spawn->mIsEntry)
        std::ranges::reverse(waypoints);
    line->SetPoints(SmoothPath(waypoints));
}

KZArray<KZVector4> MobPathDrawable::SmoothPath(std::span<const KZVector3> waypoints) {
    constexpr f32 cStep = 5.0f;
    constexpr f32 cLookAhead = 30.0f;
    constexpr KZVector3 cLift = {0.0f, 0.0f, 5.0f};

    KZArray<f32> distances = {0.0f};
    for (size_t i = 1; i < waypoints.size(); ++i)
        distances.push_back(distances.back() + (waypoints[i] - waypoints[i - 1]).Length());
    KZArray<KZVector4> points;
    KZVector3 point = waypoints.front();
    // Each step moves the point a sixth of the way towards the spot 30 units further along the
    // route. On a straight stretch that is exactly 5 units. Near the end the target stops at the
    // last waypoint and the steps shrink: on a straight route of 100 units, the point goes from 75
    // to about 79.2 and finishes some 10 units short.
    for (f32 distance = 0.0f; distance <= distances.back(); distance += cStep) {
        points.emplace_back(point + cLift, 1.0f);
        point +=
            (PointAtDistance(distances, waypoints, distance + cLookAhead) - point) * (cStep / cLookAhead);
    }
    return points;
}
