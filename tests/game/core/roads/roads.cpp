/*
 * Tests roads from their blocks to their meshes. Blocks are joined by shared edges into open
 * chains, the edges work out a path with rounded bends, and pieces of road are laid along such a
 * path. Levels are written to memory and read back, also with bytes changed on purpose, and each
 * refusal must name its reason. The segment picker decides which piece comes next and is tested by
 * itself.
 */
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/models/kzgrannymodel.h"
#include "game/core/descriptions/roaddescription.h"
#include "game/core/roads/roadedge.h"
#include "game/core/roads/roadedgemesh.h"
#include "game/core/roads/roadpiece.h"
#include "game/core/roads/roadsegmentpicker.h"
#include "tests/engine/world.h"
#include "tests/game/core/paths/plainlevel.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <fstream>
#include <numbers>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class Roads : public World, public PlainLevel {
protected:
    std::string Write() {
        KZStream stream;
        stream.OpenGrowingBuffer();
        KZSerializeContext context;
        EXPECT_TRUE(KZSerialize(&context, &stream, true, &mBlocks));
        return {reinterpret_cast<const char*>(stream.GetBuffer()), stream.GetPosition()};
    }

    // The stream is attached to the caller's bytes. Roads are validated only if reading succeeded,
    // and the old blocks are gone even if it fails.
    bool Read(const std::string& bytes) {
        KZStream stream;
        stream.AttachBuffer(bytes.data(), bytes.size());
        KZSerializeContext context("test.vlw");
        mBlocks.clear();
        return KZSerialize(&context, &stream, false, &mBlocks) && ValidateRoads(mBlocks);
    }
};

bool IsNear(const KZVector3& a, const KZVector3& b, f32 tolerance = 0.01f) {
    return (a - b).Length() < tolerance;
}

TEST_F(Roads, StayOpenChains) {
    const auto road = AddRoad({{0, 0, 0}, {120, 0, 0}, {120, 120, 0}});
    RoadBlock* loose = AddRoad({{0, 120, 0}})[0];
    RoadEdge* first = road[0]->GetRoadEdgeTo(road[1]);
    RoadEdge* second = road[2]->GetRoadEdgeTo(road[1]);
    EXPECT_THAT(road[1]->GetRoadEdges(), ElementsAre(first, second));
    // The edge passed in is the one to walk away from: leaving the middle by the other edge ends
    // at the first block.
    EXPECT_EQ(RoadBlock::GetRoadTerminalBlock(road[1], second), road[0]);
    EXPECT_EQ(RoadBlock::GetRoadTerminalBlock(road[1], first), road[2]);

    ConnectRoadBlocks(road[2], road[0]); // a ring
    ConnectRoadBlocks(road[1], loose);   // a fork
    ConnectRoadBlocks(loose, loose);
    // All three connections must have been refused, as each would break the open chain.
    EXPECT_TRUE(road[0]->IsRoadEnd() && loose->GetRoadEdges().empty());

    road[2]->mRoadDescriptionName = "Roads/other.road";
    road[2]->PropagateRoadSettings();
    // The settings spread from road[2], and the edges are turned to lead away from it. The first
    // edge now runs from the middle to road[0], so it comes second.
    EXPECT_THAT(road[1]->GetRoadEdges(), ElementsAre(second, first));
    EXPECT_EQ(first->GetSecondBlock(), road[0]);
    EXPECT_EQ(road[0]->mRoadDescriptionName, "Roads/other.road");

    // The flag is cleared so that only the cut can set it again. The remaining edge loses its
    // neighbour at the middle block and needs a new path.
    second->SetDirty(false);
    DisconnectRoadBlocks(road[0], road[1]);
    EXPECT_TRUE(second->IsDirty());
    EXPECT_THAT(road[1]->GetRoadEdges(), ElementsAre(second));

    // An edge cannot outlast one of its blocks. The safe pointer shows that the edge itself is
    // gone and not just taken off the list.
    const KZSafePtr<RoadEdge> last = second;
    gpObjectManager->AddToDeleteList(road[2]);
    EndFrame();
    EndFrame();
    EXPECT_TRUE(road[1]->GetRoadEdges().empty());
    EXPECT_FALSE(last);
}

TEST_F(Roads, BendAndClimbWithoutGaps) {
    // Each edge takes half of a right-angled bend. With a radius of 60 the arc starts at 180, and
    // its middle lies at 180 + 60 * sin 45° = 222.426.
    constexpr f32 cEighth = 60 * std::numbers::pi_v<f32> / 4; // of a circle with the radius of the bend
    const struct {
        KZVector3 end;
        f32 fillet;
        f32 levelLength; // of the first edge
        KZVector3 joint;
    } cases[] = {
        {{480, 0, 60}, 1, 240, {240, 0, 30}},
        {{240, 240, 0}, 1, 180 + cEighth, {222.426f, 17.574f, 30}},
        {{240, -240, 90}, 1, 180 + cEighth, {222.426f, -17.574f, 30}},
        {{240, 240, 30}, 0.25f, 210, {210, 0, 30}}, // too tight for an arc, so the edges stop short
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        const auto road = AddRoad({{0, 0, 0}, {240, 0, 30}, test.end});
        road[1]->mFilletDistance = test.fillet;
        const auto edges = road[0]->GetEdgesAwayFrom(nullptr);
        // Both paths are updated before they are compared at the joint.
        for (RoadEdge* edge : edges)
            edge->UpdatePath();
        // The height rises evenly over the level length, so the two form a right triangle:
        // hypot(240, 30) is about 241.9 in the first case.
        EXPECT_NEAR(edges[0]->GetLength(), std::hypot(test.levelLength, 30), 0.01);
        EXPECT_TRUE(IsNear(edges[0]->EvaluatePath(0).mPosition, {}));
        EXPECT_TRUE(IsNear(edges[1]->EvaluatePath(edges[1]->GetLength()).mPosition, test.end));
        const RoadFrame before = edges[0]->EvaluatePath(edges[0]->GetLength()),
                        after = edges[1]->EvaluatePath(0);
        EXPECT_TRUE(IsNear(before.mPosition, test.joint));
        // Equal sides mean that the road has no kink at the joint. The tight bend must show a gap,
        // so a joint that closes there is an error too.
        EXPECT_EQ(IsNear(before.mPosition, after.mPosition) && IsNear(before.mSide, after.mSide),
                  test.fillet == 1);
    }

    // Blocks in one place, and a road that turns back on itself, leave no room for a course.
    for (const auto& road :
         {AddRoad({{0, 0, 0}, {0, 0, 30}}), AddRoad({{0, 0, 0}, {120, 0, 0}, {30, 0, 0}})}) {
        // In the first road the blocks differ only in height, which leaves no level distance. Such
        // edges get a length of exactly 0.
        RoadEdge* edge = road[0]->GetRoadEdges()[0];
        edge->UpdatePath();
        EXPECT_EQ(edge->GetLength(), 0);
    }
}

TEST_F(Roads, AreStoredWithSharedEdgesAndRefusedWhenDamaged) {
    const auto road = AddRoad({{0, 0, 0}, {120, 0, 0}, {120, 120, 0}});
    road[1]->mFilletDistance = 1.5f;
    road[1]->mRoadDescriptionName = "Roads/default.road";
    const std::string bytes = Write();
    ASSERT_TRUE(Read(bytes));
    const auto* middle = static_cast<RoadBlock*>(mBlocks[1].Get());
    KZArray<KZSafePtr<Block>> neighbours;
    middle->GetConnectedBlocks(&neighbours);
    EXPECT_THAT(neighbours, ElementsAre(mBlocks[0].Get(), mBlocks[2].Get()));
    EXPECT_EQ(middle->mFilletDistance, 1.5f);
    // The name stored as default.road comes back as road_a.road, so reading replaces it.
    EXPECT_EQ(middle->mRoadDescriptionName, "Roads/road_a.road");

    // The middle block still has an edge to the block that was just taken out of the level.
    mBlocks.pop_back();
    EXPECT_THAT(ReportsOf([&] { EXPECT_FALSE(ValidateRoads(mBlocks)); }), HasSubstr("does not join"));

    // The objects have the keys 1 to 5, and the last block's record lies innermost. It ends with its version,
    // its one edge, its fillet and an empty name.
    const auto pack = [](auto... values) {
        std::string text;
        (text.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
        return text;
    };
    // Keys are given from the outside in: block 1, edge 2, block 3, edge 4, block 5. The last
    // block therefore names edge 4.
    const std::string ending = pack(2u, 1u, u64{4}, 1.0f, 0u);
    ASSERT_NE(bytes.find(ending), std::string::npos);
    const struct {
        std::string ending;
        const char* report;
    } cases[] = {
        {pack(1u, 1u, u64{4}, 1.0f), nullptr}, // the first version has no name
        {pack(2u, 2u, u64{4}, u64{2}, 1.0f, 0u), "does not join"},
        {pack(2u, 3u, u64{4}, u64{2}, u64{2}, 1.0f, 0u), "forks"},
        {pack(2u, 1u, u64{0}, 1.0f, 0u), "does not join"},
        {pack(2u, 1u, u64{4}, NAN, 0u), "fillet"},
        {pack(2u, ~0u, u64{4}, 1.0f, 0u), "does not fit"},
    };
    for (const auto& test : cases) {
        // Each case changes a fresh copy, so the damage does not add up.
        const std::string changed =
            std::string(bytes).replace(bytes.find(ending), ending.size(), test.ending);
        const std::string report = ReportsOf([&] { EXPECT_EQ(Read(changed), !test.report); });
        // An empty text is found in every report, so the good case is judged by the result of Read
        // alone.
        EXPECT_THAT(report, HasSubstr(test.report ? test.report : ""));
        // The objects of a refused level may get one more update.
        gpObjectManager->UpdateGameObjects(0.03f);
    }

    // A ring of two blocks: a second edge leads from the last block back to the first.
    mBlocks.clear();
    AddRoad({{0, 0, 0}, {120, 0, 0}});
    std::string ring = Write();
    const size_t edgeAt = ring.find(pack(u64{2}, RoadEdge::cTypeHash)),
                 secondAt = ring.find(pack(u64{3}, RoadBlock::cTypeHash));
    // The new edge 4 copies the record of edge 2 without its key and without the last 8 bytes,
    // which name its first block. Its own ends, 3 and 1, are put there instead.
    const std::string backEdge =
        pack(u64{4}) + ring.substr(edgeAt + 8, secondAt - edgeAt - 16) + pack(u64{3}, u64{1});
    const std::string inner = pack(2u, 1u, u64{2}, 1.0f, 0u);
    // The last block now has two edges and holds the whole record of edge 4. The closing key 4
    // falls to the first block, as the second entry in its list.
    ring.replace(ring.find(inner), inner.size(), pack(2u, 2u, u64{2}) + backEdge + pack(1.0f, 0u, u64{4}));
    // The count of the first block stands just before the key of its first edge. That place lies
    // ahead of the replaced part, so edgeAt is still right.
    ring.replace(edgeAt - 4, 4, pack(2u));
    EXPECT_THAT(ReportsOf([&] { EXPECT_FALSE(Read(ring)); }), HasSubstr("ring"));
    gpObjectManager->UpdateGameObjects(0.03f);
}

TEST_F(Roads, ReadTheLongestRoadThatCanBeMade) {
    RoadBlock* last = nullptr;
    // The loop makes one block more than a road may have, and that last one must be refused. In
    // the first round there is no block yet to connect to.
    for (u32 i = 0; i <= cMaxBlocksInRoad; ++i) {
        RoadBlock* block = AddRoad({{60.0f * i, 0, 0}})[0];
        ConnectRoadBlocks(std::exchange(last, block), block);
    }
    EXPECT_TRUE(last->GetRoadEdges().empty());
    // Each block is stored inside the edge that leads to it, so the longest road also nests
    // deepest.
    EXPECT_TRUE(Read(Write()));
}

TEST(RoadSegments, ArePickedAsTheModeSays) {
    using enum RoadSequenceMode;
    const auto pick = [](RoadSequenceMode mode, std::initializer_list<f32> weights, u32 count) {
        RoadDescription description;
        description.mSequenceMode = mode;
        for (const f32 weight : weights)
            description.mRoadSegments.emplace_back().mWeight = weight;
        // No file is read here, so the step that follows reading is called by hand before the
        // picker uses the weights.
        description.OnSerializeComplete(nullptr, false);
        RoadSegmentPicker picker(description);
        std::vector<u32> picks(count);
        std::ranges::generate(picks, [&] { return picker.NextSegment().value_or(99); });
        return picks;
    };
    EXPECT_THAT(pick(Sequential, {1, 1, 1}, 5), ElementsAre(0, 1, 2, 0, 1));
    EXPECT_THAT(pick(WeightedNoRepeat, {1}, 2), ElementsAre(0, 0));
    // The segment with weight 0 is taken only when the other one was just used.
    EXPECT_THAT(pick(WeightedNoRepeat, {0, 1}, 3), ElementsAre(1, 0, 1));
    EXPECT_THAT(pick(Weighted, {}, 1), ElementsAre(99));
    // The last segment has 2 of 4 parts of the weight, so about 500 of 1000 picks.
    EXPECT_NEAR(std::ranges::count(pick(Weighted, {1, 1, 2}, 1000), 2), 500, 60);
    const std::vector<u32> picks = pick(WeightedNoRepeat, {1, 1, 8}, 200);
    EXPECT_EQ(std::ranges::adjacent_find(picks), picks.end());
    // A new picker with the same description repeats its choices, so a road looks the same each
    // time it is built.
    EXPECT_EQ(picks, pick(WeightedNoRepeat, {1, 1, 8}, 200));
}

// The model has a box in each mesh: 30 long and 1 high on the left, 10 long and 20 high on the right, and one more
// under the road that appears by chance.
TEST(RoadPieces, StretchOrStayRigidAsTheirMeshesAreNamed) {
    std::ifstream file(TEST_FOLDER "/piece.glb", std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    KZGrannyModel model;
    ASSERT_TRUE(model.Initialize(bytes.data(), bytes.size(), "piece"));
    // Northwards and up, so that a piece of 50 units climbs 30.
    const RoadPath path({.mAnchor = {0, 0, 0}}, {.mAnchor = {0, 400, 300}});
    // The piece covers 50 to 100 along the path. As each 50 units go 40 north and 30 up, it
    // reaches from y 40 to 80 and from z 30 to 60.
    const RoadPiece piece = {path, 50, 50};
    const RoadDescription description;
    // One picker serves all rounds. A new one in each round would draw the same chance every time.
    RoadSegmentPicker picker(description);

    constexpr f32 cBevel = 0.7f; // what the boxes lack at their corners
    int numWithChance = 0;
    for (int i = 0; i < 100; ++i) {
        RoadEdgeMesh mesh;
        piece.LayModel(model, picker, &mesh);
        KZBoundingBox left, right, middle;
        for (const RoadEdgeVertex& vertex : mesh.GetVertices()) {
            const KZVector3 position = vertex.mPosition.Unpack();
            (position.x < -10 ? left : position.x > 10 ? right : middle).AddPoint(position);
        }
        // The box of 30 is stretched over the whole piece, and its height of 1 is added straight
        // upwards to give 61.
        ASSERT_TRUE(IsNear(left.mMin, {-21, 40, 30}, cBevel) && IsNear(left.mMax, {-19, 80, 61}, cBevel));
        // The rigid box leans back with the slope, around the middle of the piece.
        ASSERT_TRUE(IsNear(right.mMin, {19, 60 - 4 - 12, 45 - 3}, cBevel) &&
                    IsNear(right.mMax, {21, 60 + 4, 45 + 3 + 16}, cBevel));
        // The box stays invalid if no vertex fell into it, so this counts the rounds in which the
        // third mesh appeared.
        numWithChance += middle.IsValid();
    }
    EXPECT_NEAR(numWithChance, 25, 12);

    RoadEdgeMesh hull;
    piece.LayHull(&hull);
    KZRayPickResult ray;
    ray.mOrigin = {29, 48, 100};
    ray.mDirection = -KZVector3::cUnitZ;
    ASSERT_TRUE(hull.RayTest(ray));
    // The slope rises 3 for every 4 north, so at y 48 the surface lies at 36.
    EXPECT_TRUE(IsNear(ray.mHitPoint, {29, 48, 36}));
    // The ray now holds its hit, and the same surface is no nearer, so it does not count again.
    EXPECT_FALSE(hull.RayTest(ray));
}

} // namespace
