/*
 * Turns the blocks of a level into named path graphs with a destination each. One pass over the
 * blocks yields a list of endpoints and a base graph; a later pass copies that graph once per
 * endpoint and sets the node closest to the endpoint as its destination. The endpoint list links
 * the two passes, so the base graph has to exist before the copies are made. The drawables come
 * last, because they find their housing through the destination of a finished copy. The static
 * queries at the end use none of this state and read the path system and the world directly.
 */
#include "game/core/paths/levelpaths.h"

#include "engine/messages/kzpost.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/blocks/spawnblock.h"
#include "game/core/paths/mobpathdrawable.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/towers/towersystem.h"
#include "game/core/world/gameworld.h"

#include <algorithm>

LevelPaths::LevelPaths() = default;

LevelPaths::~LevelPaths() {
    DeletePathDrawables();
}

void LevelPaths::Clear() {
    mPathEndpoints.clear();
    DeletePathDrawables();
}

void LevelPaths::CreatePathGraph(const KZArray<KZSafePtr<Block>>& blocks) {
    using enum PathEndpoint::Kind;
    constexpr KZVector3 cPickupCorner = {2 * cVoxelSize, 2 * cVoxelSize, 0.0f};

    // Some ground may still be on its way, for instance in a long frame or after loading.
    KZArray<std::pair<Block*, KZVector3>> movingBlocks;
    for (Block* block : blocks) {
        if (!block || !block->IsOnItsWay())
            continue;
        // The present position is saved before the block is put at its rest position, because it
        // is restored from here once the base graph is built.
        movingBlocks.emplace_back(block, block->GetPosition());
        block->SetPosition(block->GetRestPosition());
    }

    // The list is rebuilt from scratch while the moved blocks are at rest, so that the endpoints
    // and the base graph describe the same layout.
    mPathEndpoints.clear();
    for (Block* block : blocks) {
        if (auto* housing = dynamic_cast<PowerCoreHousingBlock*>(block)) {
            if (housing->GetName().IsEmpty()) {
                KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning,
                            "CreatePathGraph found an unnamed PowerCoreHousing.");
                // The name of the housing becomes the name of its graph, so a housing without one
                // gets no endpoint.
                continue;
            }
            const KZVector3 position = housing->GetBuildPosition() + cPickupCorner;
            // Both entries share one position and differ only in name: a housing called "Core"
            // gives the graph "Core" and a second one with cQueryGraphPrefix in front.
            mPathEndpoints.push_back({position, housing->GetName(), Housing});
            mPathEndpoints.push_back(
                {position, KZString(cQueryGraphPrefix) + housing->GetName(), HousingQuery});
        } else if (auto* spawn = dynamic_cast<SpawnBlock*>(block)) {
            // A missing name is reported for entries and exits alike, but only a named exit
            // becomes an endpoint. The end of its name decides whether it is one for flying mobs.
            if (spawn->GetName().IsEmpty())
                KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning,
                            "CreatePathGraph found an unnamed SpawnPoint.");
            else if (spawn->mIsExit)
                mPathEndpoints.push_back(
                    {spawn->GetGroundPosition(), spawn->GetName(),
                     spawn->GetName().EndsWith(SpawnBlock::cFlyingMobsName) ? FlyingExit : Exit});
        }
    }
    // This has to happen before the positions are restored below, or the graph would show the
    // ground in the middle of its movement.
    gPathSystem->BuildPathGraph(cBasePathGraphName, blocks, cVoxelSize);
    for (const auto& [block, position] : movingBlocks)
        block->SetPosition(position);
}

void LevelPaths::CreateEndpointGraph(const PathEndpoint& endpoint) {
    gPathSystem->CreateGraphCopy(endpoint.mName, gPathSystem->GetPathGraph(cBasePathGraphName));
    PathGraph* graph = gPathSystem->GetPathGraph(endpoint.mName);
    if (!graph)
        return;
    PathNode* destination = graph->GetClosestNode(endpoint.mPosition, false);
    if (endpoint.mKind == PathEndpoint::Kind::FlyingExit) { // Each node leads straight there.
        for (const auto& node : graph->GetNodes())
            graph->AddEdge(node.get(), destination, true);
    }
    graph->SetDestinationNode(destination);
}

void LevelPaths::CreateEndpointGraphs() {
    for (const PathEndpoint& endpoint : mPathEndpoints)
        CreateEndpointGraph(endpoint);
    // Runs after the loop, when the destinations have been set, and one call serves the whole
    // list.
    gPathSystem->RemoveUnreachableNodes();
}

// The order matters: the drawables look up destinations in the new graphs, the query graphs and
// towers follow once those graphs exist, and the messages go out last, so that they announce
// finished work.
void LevelPaths::FinishPathGraphs(GameWorld* world, RuntimeHandle sender) {
    CreateEndpointGraphs();
    CreatePathDrawables(world);
    gPathSystem->UpdateQueryGraphs();
    if (gTowerSystem)
        gTowerSystem->PostTowerPositions();
    KZPost<MessageType::ClearPathNodes>(sender, cSubscribers);
    KZPost<MessageType::PathGraphCreationComplete>(sender, cSubscribers);
}

void LevelPaths::CreatePathDrawables(GameWorld* world) {
    // Routes that the player has hidden stay hidden when the level changes.
    const bool areHidden = std::ranges::any_of(
        mPathDrawables, [](const MobPathDrawable* path) { return path && !path->IsEnabled(); });
    // The old drawables may go only now, since their enabled state was read just above. A single
    // hidden one hides the whole new set; with an empty list, as on the first call, the new ones
    // are shown.
    DeletePathDrawables();
    for (const PathEndpoint& endpoint : mPathEndpoints) {
        const PathGraph* graph = gPathSystem->GetPathGraph(endpoint.mName);
        if (endpoint.mKind != PathEndpoint::Kind::Exit || !world || !graph || !graph->GetDestinationNode())
            continue;
        // An endpoint knows only its exit. The housing at the other end of the route is found by
        // the position of the destination node, and an exit without one gets no drawable.
        const PowerCoreHousingBlock* housing =
            world->FindPowerCoreHousingForPosition(graph->GetDestinationNode()->GetPosition());
        if (!housing)
            continue;
        auto* drawable = KZCreate<MobPathDrawable>();
        drawable->SetGameWorld(world);
        drawable->SetPathNames(endpoint.mName, housing->GetName());
        drawable->SetEnabled(!areHidden);
        mPathDrawables.push_back(drawable);
    }
}

void LevelPaths::DeletePathDrawables() {
    // The member is emptied before the loop starts, so it holds none of these pointers while they
    // are handed over. The object manager deletes the drawables from its list; they are not
    // destroyed here.
    for (MobPathDrawable* drawable : std::exchange(mPathDrawables, {})) {
        if (drawable)
            gpObjectManager->AddToDeleteList(drawable);
    }
}

bool LevelPaths::HasRoute(const KZVector3& position, const KZString& graphName) {
    // A mob walks to its first node in a straight line, whatever lies between.
    constexpr f32 cMaxGap = 3 * cVoxelSize;
    const PathGraph* graph = gPathSystem->GetPathGraph(graphName);
    // A missing graph and a missing entry node both end as null and so count as no route. A node
    // two voxels away is accepted, one four voxels away is not.
    const PathNode* node = graph ? gPathSystem->FindEntryNode(*graph, position) : nullptr;
    return node && (node->GetPosition() - position).Length() <= cMaxGap;
}

KZVector3 LevelPaths::FindClosestPathPos(GameWorld* world, const KZString& spawnName,
                                         const KZString& graphName, const KZVector3& position) {
    // Lets each early exit log its problem and return the caller's own position in one statement.
    const auto fail = [&](const char* problem, const KZString& name) {
        KZLogPrintf(KZLogCategory::MobSystem, KZLogLevel::Error, "FindClosestPathPos %s %s", problem,
                    name.GetUtf8Ptr());
        return position;
    };
    SpawnBlock* spawn = world ? world->FindSpawnBlock(spawnName) : nullptr;
    if (!spawn)
        return fail("unable to locate spawnpoint", spawnName);
    const PathGraph* graph = gPathSystem->GetPathGraph(graphName);
    if (!graph)
        return fail("unable to locate corehousing graph", graphName);
    KZArray<KZVector3> waypoints;
    graph->GetPathPositions(spawn->GetGroundPosition(), &waypoints, false);
    if (waypoints.size() < 3)
        return fail("pathToGoal was too short", spawnName);
    // Only the waypoints themselves are compared, not the stretches between them. Squared lengths
    // give the same order without a root: distances of 30 and 40 compare as 900 and 1600. On a tie
    // the earlier waypoint wins.
    return std::ranges::min(waypoints, {},
                            [&](const KZVector3& waypoint) { return (waypoint - position).LengthSquared(); });
}
