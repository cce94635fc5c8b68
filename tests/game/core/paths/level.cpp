/*
 * Checks how the blocks of a level become path graphs, and how towers, previews, the heat map and
 * the drawn path work with them. Tests place their blocks first, then Build makes the base graph
 * and after it the graphs of the endpoints. From then on messages and previews change the costs of
 * pads, and the tests read routes, distances and revisions back through gPathSystem.
 */
#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "game/core/paths/heatmapsurface.h"
#include "game/core/paths/levelpaths.h"
#include "game/core/paths/mobpathdrawable.h"
#include "tests/engine/world.h"
#include "tests/game/core/paths/plainlevel.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <algorithm>

namespace {

class Levels : public World, public PlainLevel {
protected:
    void Build() {
        mPaths.CreatePathGraph(mBlocks);
        mPaths.CreateEndpointGraphs();
    }

    // A yard from x = 0 to 420 and y = -90 to 90, with a wall of three pads across it. Mobs enter in the west,
    // and the housing stands in the east.
    void AddYard(f32 y, const char* spawnName, const char* housingName) {
        for (f32 x = 30; x < 420; x += 60) {
            for (const f32 row : {-60.0f, 0.0f, 60.0f}) {
                // The pads are stored by rising y: 0 at -60, 1 in the middle and 2 at 60. A second
                // yard goes on with 3 to 5.
                if (x == 210)
                    mPads.push_back(AddPad({x, y + row, 0}));
                else if (x == 30 && row == 0)
                    AddSpawn({x, y, 0}, spawnName);
                else
                    AddFloor({x, y + row, 0});
            }
        }
        // The ring around the housing begins at x = 420, where the floor ends.
        AddHousing({480, y, 0}, housingName);
    }

    // The message names the tower by its position alone, so the path system has to find the pad
    // from that.
    template <MessageType Type>
    void PostTower(u32 pad) {
        KZMessageData_PathSystemTowerData tower;
        tower.mTowerPos = mPads[pad]->GetBuildPosition();
        KZPost<Type>(cNoHandle, cSubscribers, tower);
    }

    static KZArray<KZVector3> GetRoute(const char* graph, const KZVector3& start, bool useShortcuts = false) {
        KZArray<KZVector3> waypoints;
        gPathSystem->GetPathGraph(graph)->GetPathPositions(start, &waypoints, useShortcuts);
        return waypoints;
    }

    // Where the route from the west crosses the wall.
    static f32 GetCrossing(const char* graph) {
        // With shortcuts the points can be far apart, so the crossing is interpolated between the
        // last point up to x = 210 and the first one beyond it. A line from (150, 0) to (270, -60)
        // crosses at y = -30. The route must get past the wall, or there is no such point.
        const KZArray<KZVector3> route = GetRoute(graph, {30, 0, 0}, true);
        const auto behind = std::ranges::find_if(route, [](const KZVector3& point) { return point.x > 210; });
        return std::lerp(behind[-1].y, behind->y, (210 - behind[-1].x) / (behind->x - behind[-1].x));
    }

    LevelPaths mPaths;
    KZArray<BuildableBlock*> mPads;
};

TEST_F(Levels, PutNodesWhereFourVoxelsOfOneHeightMeet) {
    for (const KZVector3& middle : {KZVector3(-30, -30, 0), {30, -30, 0}, {90, -30, 30}, {-300, 0, -60}})
        AddFloor(middle);
    Build();
    KZArray<KZVector3> positions;
    KZArray<size_t> edgeCounts;
    for (const auto& node : gPathSystem->GetPathGraph(cBasePathGraphName)->GetNodes()) {
        positions.push_back(node->GetPosition());
        edgeCounts.push_back(node->GetEdges().size());
    }
    // Each block has a node in its middle, and the two neighbours of equal height share one more
    // at x = 0. There is none at x = 60, where the height changes. The nodes come by rising x, not
    // in the order of placement.
    EXPECT_EQ(positions,
              (KZArray<KZVector3>{{-300, 0, -60}, {-30, -30, 0}, {0, -30, 0}, {30, -30, 0}, {90, -30, 30}}));
    EXPECT_THAT(edgeCounts, testing::ElementsAre(0, 1, 2, 1, 0));
}

TEST_F(Levels, LeadMobsAlongARoadAroundTheHousingAndBack) {
    AddSpawn({-60, 0, 60}, "Gate");
    // It is no exit, so no graph leads to it, and no floor connects it to the rest.
    AddSpawn({-60, 600, 0}, "Island")->mIsExit = false;
    AddSpawn({-60, 900, 0}, "");
    AddRoad({{0, 0, 60}, {240, 0, 30}, {240, 300, 0}});
    AddFloor({240, 360, 0});
    AddHousing({240, 450, 0}, "Beacon");
    EXPECT_THAT(ReportsOf([&] { Build(); }),
                testing::HasSubstr("CreatePathGraph found an unnamed SpawnPoint."));

    KZArray<KZString> names;
    for (const auto& [name, graph] : gPathSystem->GetPathGraphs())
        names.push_back(name);
    // The spawn point without a name is reported and gets no graph. The housing gets two, one of
    // them for queries.
    EXPECT_THAT(names, testing::ElementsAre("BasePathGraph", "Beacon", "Gate", "QueryBeacon"));
    EXPECT_TRUE(LevelPaths::HasRoute({-60, 0, 60}, "Beacon"));
    EXPECT_FALSE(LevelPaths::HasRoute({-60, 600, 0}, "Beacon"));

    const KZArray<KZVector3> in = GetRoute("Beacon", {-60, 0, 60});
    for (size_t i = 1; i < in.size(); ++i) {
        EXPECT_LT((in[i] - in[i - 1]).Length(), 46) << i;
        // The bend is an arc around (180, 60), which cuts the corner.
        if (in[i].x > 181 && in[i].y < 59) {
            // The arc leaves the first stretch at (180, 0) and meets the second at (240, 60). The
            // condition above leaves out the points at its two ends.
            EXPECT_NEAR(std::hypot(in[i].x - 180, in[i].y - 60), 60, 0.01) << i;
        }
    }
    // The ring runs clockwise: in over the west side, and out over the east side.
    EXPECT_EQ(in.back(), KZVector3(300, 510, 0));
    EXPECT_THAT(in, testing::Contains(KZVector3(180, 450, 0)));
    const KZArray<KZVector3> out = GetRoute("Gate", in.back());
    EXPECT_THAT(out, testing::Contains(KZVector3(300, 450, 0)));
    EXPECT_EQ(out.back(), KZVector3(-60, 0, 60));

    // The heat map covers the spawn block, the floor and each 30 units of road, which is 514 units long.
    HeatMapSurface surface;
    surface.AddGraph(*gPathSystem->GetPathGraph("Beacon"));
    surface.AddGraph(*gPathSystem->GetPathGraph("Gate"));
    // The spawn block and the floor have 4 quads each. The road is two quads wide and 18 lengths
    // long, as 514 / 30 is rounded up. Ground that both graphs cover is counted once.
    EXPECT_EQ(surface.GetQuads().size(), 4u + 4 + 2 * (8 + 10));
}

// The curves are too short for the road's width, so the road ends 30 units before each corner.
TEST_F(Levels, KeepMobsOnARoadWithSharpCorners) {
    for (RoadBlock* block : AddRoad({{0, 0, 0}, {600, 0, 0}, {600, 600, 0}, {1200, 600, 0}}))
        block->mFilletDistance = 0.25f;
    AddSpawn({-60, 0, 0}, "Gate");
    Build();
    const KZArray<KZVector3> route = GetRoute("Gate", {1200, 600, 0});
    for (size_t i = 1; i < route.size(); ++i) {
        const f32 x = route[i].x, y = route[i].y;
        EXPECT_LT((route[i] - route[i - 1]).Length(), 46) << i;
        // A point must lie on one of the three straight stretches or on an arc of radius 30 around
        // (570, 30) or (630, 570).
        EXPECT_TRUE((y == 0 && x <= 570) || (x == 600 && y >= 30 && y <= 570) || (y == 600 && x >= 630) ||
                    std::abs(std::hypot(x - 570, y - 30) - 30) < 0.01f ||
                    std::abs(std::hypot(x - 630, y - 570) - 30) < 0.01f)
            << x << " " << y;
    }
}

TEST_F(Levels, RerouteAroundTowersUntilTheyAreSold) {
    AddYard(0, "Gate", "Beacon");
    Build();
    // The node is kept through all changes below, since new costs alter its distance but do not
    // replace it.
    const PathNode* start = gPathSystem->GetPathGraph("Beacon")->GetClosestNode({30, 0, 0}, true);
    const f32 free = start->GetDistance();

    PostTower<MessageType::PathUpdateTowerBuilt>(1);
    PostTower<MessageType::PathUpdateTowerPos>(2);
    // Only pad 0 is free, which covers y from -90 to -30.
    EXPECT_LT(GetCrossing("Beacon"), -30);
    // The way round leads 60 units to the side and 60 back.
    EXPECT_EQ(start->GetDistance(), free + 120);
    // Mobs walk through a wall that is closed.
    PostTower<MessageType::PathUpdateTowerBuilt>(0);
    // With all three pads taken, the route has to bear the cost of a tower.
    EXPECT_GT(start->GetDistance(), PathSystem::cTowerCost);

    for (const u32 pad : {0, 1, 2, 1}) // one sale too many must not leave a cost below 0
        PostTower<MessageType::PathUpdateTowerSold>(pad);
    EXPECT_EQ(start->GetDistance(), free);
}

TEST_F(Levels, TellWhichPreviewedPadWouldBlockTheRoute) {
    AddYard(0, "Gate", "Beacon");
    // The node of the first yard that is nearest to this spawn block has no route but through towers.
    AddSpawn({210, 600, 0}, "Elsewhere");
    Build();
    const PathGraph* query = gPathSystem->GetPathGraph("QueryBeacon");

    // A preview changes only the query graph. The graph that mobs follow still crosses the middle
    // pad.
    gPathSystem->SetPreviewBlock(mPads[1]->GetHandle(), 0);
    EXPECT_GT(std::abs(GetCrossing("QueryBeacon")), 30);
    EXPECT_LT(std::abs(GetCrossing("Beacon")), 30);
    const u32 revision = query->GetRevision();
    // The same preview again must not cause a new search.
    gPathSystem->SetPreviewBlock(mPads[1]->GetHandle(), 0);
    EXPECT_EQ(query->GetRevision(), revision);

    PostTower<MessageType::PathUpdateTowerBuilt>(2);
    gPathSystem->SetPreviewBlock(mPads[1]->GetHandle(), 0);
    // Pad 0 is still free, so a tower on pad 1 would block nothing and no block is reported.
    EXPECT_EQ(gPathSystem->GetPreviewBlock(0), nullptr);
    PostTower<MessageType::PathUpdateTowerBuilt>(0);
    gPathSystem->SetPreviewBlock(mPads[1]->GetHandle(), 0);
    gPathSystem->SetPreviewBlock(mPads[2]->GetHandle(), 1);
    // Now pad 1 is the last free one. The second preview is on a pad that already has a tower, so
    // it closes nothing.
    EXPECT_EQ(gPathSystem->GetPreviewBlock(0), mPads[1]);
    EXPECT_FALSE(gPathSystem->IsPathBlocked(1));

    // The first block is plain floor. Pointing at it ends the preview and takes the cost off pad 1
    // again.
    gPathSystem->SetPreviewBlock(mBlocks[0]->GetHandle(), 0);
    EXPECT_FALSE(gPathSystem->IsPathBlocked(0));
    EXPECT_EQ(query->GetClosestNode({210, 0, 0}, false)->GetCost(), 0);
}

TEST_F(Levels, KeepTheSidesOfTwoPlayersApart) {
    AddYard(0, "Gate", "Beacon");
    AddYard(600, "p2_Gate", "p2_Beacon");
    Build();
    EXPECT_TRUE(LevelPaths::HasRoute({30, 600, 0}, "p2_Beacon"));
    EXPECT_FALSE(LevelPaths::HasRoute({30, 600, 0}, "Beacon"));
    const u32 revision = gPathSystem->GetPathGraph("Beacon")->GetRevision();
    // The middle pad of the second yard. The first player's graph must not be searched again for
    // it.
    PostTower<MessageType::PathUpdateTowerBuilt>(4);
    EXPECT_EQ(gPathSystem->GetPathGraph("Beacon")->GetRevision(), revision);

    gPathSystem->DestroyGraph("");
    EXPECT_EQ(gPathSystem->GetPathGraph("")->GetName(), "Beacon");
}

TEST_F(Levels, GiveHeatMapCellsEvenWhenTheTextureIsFull) {
    // 4900 blocks with 4 quads each need more than 78000 corner values, but the texture has 256 *
    // 256 = 65536 texels.
    for (int i = 0; i < 70 * 70; ++i)
        AddFloor({60.0f * (i % 70), 60.0f * (i / 70), 0});
    AddSpawn({-60, 0, 0}, "Gate");
    Build();
    HeatMapSurface surface;
    surface.AddGraph(*gPathSystem->GetPathGraph("Gate"));
    KZArray<f32> damages;
    // Whole numbers from 200 to 255, which a byte holds exactly. A texel below 200 would show that
    // a corner points at a cell no damage was written to.
    for (u32 i = 0; i < surface.GetPoints().size(); ++i)
        damages.push_back(200.0f + static_cast<f32>(i * i % 9973 % 56));
    const HeatMapSnapshot snapshot(surface, damages);

    size_t numExact = 0;
    ASSERT_EQ(snapshot.mMesh.mVertices.size(), 4 * surface.GetQuads().size());
    for (size_t i = 0; i < snapshot.mMesh.mVertices.size(); ++i) {
        const f32* uv = snapshot.mMesh.mVertices[i].mUV;
        const u8 texel =
            snapshot.mTexels.at(static_cast<u32>(uv[1] * 256) * 256 + static_cast<u32>(uv[0] * 256));
        ASSERT_GE(texel, 200);
        // Vertices come four to a quad, so vertex i is corner i % 4 of quad i / 4.
        numExact += texel == damages[surface.GetQuads()[i / 4][i % 4]];
    }
    // The texture has room for the separate corners of 16384 quads at most, and nearly all of that
    // must be used.
    EXPECT_GT(numExact, 4u * 16000);
}

TEST(MobPaths, RoundTheCornersOfARoute) {
    // The repeated point makes a stretch of length 0, which has no direction.
    const KZArray<KZVector3> corner = {{0, 0, 0}, {200, 0, 0}, {200, 0, 0}, {200, 202, 0}};
    const KZArray<KZVector4> points = MobPathDrawable::SmoothPath(corner);
    ASSERT_EQ(points.size(), 81u);
    EXPECT_EQ(points.front(), KZVector4(0, 0, 5, 1));
    // The path is drawn 5 units above the route and may stop a little short of its end.
    EXPECT_LT((points.back().GetXYZ() - KZVector3(200, 202, 5)).Length(), 12);
    for (const KZVector4& point : points)
        EXPECT_GT(std::hypot(point.x - 200, point.y), 10);
}

} // namespace
