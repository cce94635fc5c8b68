#pragma once

// Makes the path graphs of a level in gPathSystem: one for each exit, two for each housing. It also keeps the
// drawables that show the routes. It belongs to the Update job.
//
// The game spreads the work over two frames:
//     paths.CreatePathGraph(blocks);            // on RecalculatePathGraph
//     paths.FinishPathGraphs(world, handle);    // in the next update
// A tool needs no towers and no drawables:
//     paths.CreatePathGraph(blocks);
//     paths.CreateEndpointGraphs();
//     if (!LevelPaths::HasRoute(entryPosition, housingName)) ...

#include "engine/core/kzruntimehandle.h"
#include "engine/math/kzvector.h"
#include "engine/utilities/kzsafeptr.h"
#include "engine/utilities/kzstring.h"

class Block;
class GameWorld;
class MobPathDrawable;

// The destination of one graph.
struct PathEndpoint {
    enum class Kind : u32 { Exit = 1, Housing, HousingQuery, FlyingExit };

    KZVector3 mPosition;
    KZString mName; // the name of the graph
    Kind mKind = Kind::Exit;
};

class LevelPaths {
public:
    LevelPaths();
    ~LevelPaths();
    LevelPaths(const LevelPaths&) = delete;
    LevelPaths& operator=(const LevelPaths&) = delete;

    // Lists the endpoints and builds the base graph, for blocks where their transformations take them. The game posts
    // BasePathGraphCreationComplete afterwards.
    void CreatePathGraph(const KZArray<KZSafePtr<Block>>& blocks);
    // Gives each endpoint its copy of the base graph, with routes.
    void CreateEndpointGraphs();
    // Creates the endpoint graphs and the drawables, adds the path costs of the standing towers, and posts
    // ClearPathNodes and PathGraphCreationComplete in the sender's name.
    void FinishPathGraphs(GameWorld* world, RuntimeHandle sender);
    // Forgets the endpoints and deletes the drawables. The graphs stay in the path system.
    void Clear();

    const KZArray<PathEndpoint>& GetEndpoints() const { return mPathEndpoints; }
    // The owner updates and submits each of them in every frame that shows the routes.
    const KZArray<KZSafePtr<MobPathDrawable>>& GetPathDrawables() const { return mPathDrawables; }

    // Whether a mob that stands at the position can walk to the destination of the named graph.
    static bool HasRoute(const KZVector3& position, const KZString& graphName);
    // The waypoint nearest to the position on the route from a spawn block. Without such a route it logs an
    // error and returns the position.
    static KZVector3 FindClosestPathPos(GameWorld* world, const KZString& spawnName,
                                        const KZString& graphName, const KZVector3& position);

private:
    static void CreateEndpointGraph(const PathEndpoint& endpoint);
    void CreatePathDrawables(GameWorld* world);
    void DeletePathDrawables();

    KZArray<PathEndpoint> mPathEndpoints;
    KZArray<KZSafePtr<MobPathDrawable>> mPathDrawables;
};
