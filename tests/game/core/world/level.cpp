// Blocks in their world: kinds, keyframes, editor records, the grid, and the second player's copy.

#include "engine/math/kzrays.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kzsettingspayloads.h"
#include "engine/threads/kzframeclock.h"
#include "game/core/blocks/blockeditorproperties.h"
#include "game/core/blocks/lightblock.h"
#include "game/core/roads/roadedge.h"
#include "game/core/world/gameworldeditorproperties.h"
#include "game/core/world/worldgridpartition.h"
#include "tests/game/core/world/maps.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <random>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Keeps the names of the object events, and counts all other messages that it subscribes to.
class Listener : public KZMessageTarget {
public:
    void HandleMessage(KZMessage* message) override {
        if (const auto* event = KZRead<MessageType::TriggerObjectEvent>(message))
            mEvents.emplace_back(std::get<0>(*event).GetView());
        else
            ++mCount;
    }
    std::vector<std::string> mEvents;
    u32 mCount = 0;
};

class Level : public testing::Test, public PlainMaps {
protected:
    Level() { gTimeScale = 1.0f; }
    ~Level() override { gpObjectManager->AddToDeleteList(mListener); }

    static void Send(GameObjectEditorProperties* properties, const KZMessageTarget* target) {
        KZMessageData_GameObjectProperties payload;
        payload.mpGameObjectEditorProperties = properties;
        KZPost<MessageType::SetGameObjectProperties>(cNoHandle, target->GetHandle(), payload);
        gpObjectManager->AddToDeleteList(properties);
    }

    Listener* mListener = KZCreate<Listener>();
};

TEST_F(Level, TheFirstFlagInAFixedOrderChoosesTheClass) {
    const std::pair<u32, u32> cases[] = {
        {0x34, RoadBlock::cTypeHash},      {0x24, SpawnBlock::cTypeHash},
        {0x85, BuildableBlock::cTypeHash}, {0x81, PowerCoreHousingBlock::cTypeHash},
        {0x80, LightBlock::cTypeHash},     {0x108, Block::cTypeHash}};
    BlockDescription type, twin;
    type.mId = twin.mId = 50;
    EXPECT_EQ(gBlockContent->CreateBlock(50), nullptr);
    gBlockContent->AddDescription(&type, "a.block");
    EXPECT_THAT(ReportsOf([&] { gBlockContent->AddDescription(&twin, "b.block"); }),
                HasSubstr("\"a.block\", \"b.block\""));
    for (const auto& [flags, typeHash] : cases) {
        type.mAttributeFlags = static_cast<BlockAttributeFlags>(flags);
        mBlocks.push_back(gBlockContent->CreateBlock(50));
        EXPECT_EQ(mBlocks.back()->GetTypeHash(), typeHash) << flags;
    }
    MakeWorld();
    EXPECT_EQ(mWorld->mBuildableBlocks.size(), 1u);
    EXPECT_EQ(mWorld->GetBlocksOfType(Block::ClassType()).size(), 1u);
}

TEST_F(Level, ATransformationGlidesItsBlocksToTheirKeyframes) {
    Block* lift = AddFloor({30, 0, 0});
    lift->SetBlockTransform("up", cHomeKeyframeName, 2.0f, {15, 15, 115});
    lift->SetBlockTransform("down", cHomeKeyframeName, 4.0f, {15, 15, 1});
    AddFloor({90, 0, 0})->SetBlockTransform("other", cHomeKeyframeName, 1.0f, {1, 1, 1});
    MakeWorld();
    ASSERT_TRUE(Load(WriteMap(mWorld)));
    lift = mWorld->mBlocks[0];
    const auto heightAfter = [&](f32 seconds) {
        mWorld->Update(seconds);
        return lift->GetPosition().z;
    };

    KZPost<MessageType::TriggerBlockTransformation>(cNoHandle, cSubscribers, KZString("up"));
    EXPECT_FLOAT_EQ(heightAfter(0.5f), 15 + 15.625f);
    gTimeScale = 0.0f;
    EXPECT_FLOAT_EQ(heightAfter(9.0f), 15 + 15.625f);
    gTimeScale = 1.0f;
    EXPECT_FLOAT_EQ(heightAfter(0.5f), 65.0f);
    // A second trigger starts from here, but keeps the second that has passed.
    KZPost<MessageType::TriggerBlockTransformation>(cNoHandle, cSubscribers, KZString("down"));
    EXPECT_FLOAT_EQ(heightAfter(1.0f), 33.0f);
    EXPECT_EQ(heightAfter(2.0f), 1.0f);
    EXPECT_EQ(mWorld->mBlocks[1]->GetPosition(), KZVector3(75, 15, 15));

    // A keyframe that vanishes stops the movement.
    KZPost<MessageType::TriggerBlockTransformation>(cNoHandle, cSubscribers, KZString("down"));
    lift->RemoveBlockTransform("down");
    EXPECT_THAT(ReportsOf([&] { EXPECT_EQ(heightAfter(1.0f), 1.0f); }), HasSubstr("out of bounds"));

    mWorld->MoveBlocksToTransform("up");
    EXPECT_EQ(lift->GetPosition().z, 115.0f);
    lift->AddBlockTransform("idle", 1.0f, {15, 15, 15});
    lift->mTransforms.emplace_back("forced", KZVector3(15, 15, 15), 1.0f, true);
    mWorld->ResetBlocksToRootKeyframe(true);
    EXPECT_EQ(lift->GetPosition().z, 15.0f);
    EXPECT_EQ(lift->FindBlockTransform("idle"), -1);
    EXPECT_EQ(lift->FindBlockTransform("forced"), 2);
}

TEST_F(Level, TextEventsGoThroughTheEventMap) {
    Block* block = AddFloor({});
    MakeWorld();
    for (const auto& [text, event] : {std::pair("hit", "spark"), {"hit", "clang"}, {"mute", ""}}) {
        KZStringPair& entry = block->GetDescription()->mEventMap.emplace_back();
        entry.mKey = text;
        entry.mValue = event;
    }
    mListener->Subscribe(MessageType::TriggerObjectEvent);
    for (const char* text : {"hit", "mute", "event_retract", "Hit"})
        block->AnimationTextEvent(text);
    EXPECT_THAT(mListener->mEvents, ElementsAre("spark", "clang", "Hit"));
}

TEST_F(Level, EditorRecordsCarryChangesBothWays) {
    SpawnBlock* spawn = AddSpawn({}, "west");
    spawn->SetModelOffset({1, 2, 3}, {20, -30, 140});
    Block* floor = AddFloor({60, 0, 0});
    MakeWorld();
    mListener->Subscribe(MessageType::AddCheckPoint);

    Send(spawn->CreateEditorProperties({}), spawn);
    EXPECT_EQ(mListener->mCount, 0u) << "an unchanged record makes no step to undo";
    auto* properties = static_cast<SpawnBlockEditorProperties*>(spawn->CreateEditorProperties({}));
    EXPECT_NEAR(properties->mRotation.y, -30.0f, 0.01f);
    properties->mName = "east";
    properties->mPlayerPermissions = 2;
    properties->mTranslation.x = 9;
    Send(properties, spawn);
    EXPECT_EQ(mWorld->FindSpawnBlock("east"), spawn);
    EXPECT_EQ(spawn->mPlayerPermissions, 2);
    EXPECT_EQ(spawn->mParentTransform.GetTranslation().x, 9.0f);
    EXPECT_EQ(mListener->mCount, 1u);

    floor->mWalkableOverride = WalkableOverride::NotWalkable;
    auto* selection = KZCreate<MultiBlockSameIdEditorProperties>();
    selection->FillFromTarget({floor, spawn});
    EXPECT_THAT(selection->mMsgTgtHandles, ElementsAre(floor->GetHandle(), spawn->GetHandle()));
    Send(selection, spawn);
    EXPECT_FALSE(spawn->IsWalkable());

    mWorld->mCurrentSkyboxOrientation = {0, 0, 7};
    mWorld->mMapDuplicatePoint = {1, 2, 5};
    GameWorldEditorProperties* environment = mWorld->CreateEditorProperties();
    environment->mWaterEnabled = true;
    Send(environment, mWorld);
    EXPECT_TRUE(mWorld->mWaterEnabled);
    EXPECT_EQ(mWorld->mInitialSkyboxOrientation.z, 7.0f);
    EXPECT_EQ(mWorld->mMapDuplicatePoint, KZVector3(1, 2, 0));
}

TEST_F(Level, TheSecondPlayerGetsAShiftedCopy) {
    AddSpawn({30, 30, 0}, "west");
    AddHousing({570, 270, 0}, "beacon");
    AddPad({90, 90, 0})->SetBlockTransform("up", cHomeKeyframeName, 1.0f, {75, 105, 45});
    AddRoad({{90, 30, 0}, {300, 30, 0}, {300, 210, 0}})[1]->mFilletDistance = 0.5f;
    MakeWorld();
    BlockGroup& group = mWorld->mBlockGroups.emplace_back();
    group.mName = "yard";
    group.mBlockIndices = {2, 0, 99999};
    mWorld->DuplicateLevel();
    mWorld->DuplicateLevel();

    const KZVector3 shift(600, 300, 0);
    ASSERT_EQ(mWorld->mBlocks.size(), 12u);
    for (u32 i = 0; i < 6; ++i) {
        EXPECT_EQ(mWorld->mBlocks[i + 6]->GetPosition(), mWorld->mBlocks[i]->GetPosition() + shift);
        EXPECT_EQ(mWorld->mBlocks[i]->mPlayerPermissions, i < 3 ? 1 : -1);
        EXPECT_EQ(mWorld->mBlocks[i + 6]->mPlayerPermissions, i < 3 ? 2 : -1);
    }
    EXPECT_EQ(mWorld->FindSpawnBlock("p2_west"), mWorld->mBlocks[6]);
    mWorld->RenumberBlocks(); // as a checkpoint does
    EXPECT_THAT(mWorld->GetBlocksOfGroup("yard"),
                ElementsAre(mWorld->mBlocks[2].Get(), mWorld->mBlocks[0].Get(), mWorld->mBlocks[8].Get(),
                            mWorld->mBlocks[6].Get()));
    EXPECT_EQ(mWorld->FindNearestPowerCoreHousing({1000, 600, 0})->GetName(), "p2_beacon");
    EXPECT_EQ(mWorld->ApplyDuplicateOffset(shift, true), KZVector3());
    EXPECT_EQ(mWorld->mWorldBounds.mMax.x, 1200.0f);

    const auto& roads = mWorld->mRoadBlocks;
    EXPECT_TRUE(ValidateRoads(mWorld->mBlocks));
    EXPECT_EQ(roads[4]->mFilletDistance, 0.5f);
    EXPECT_EQ(roads[4]->GetRoadEdges().at(0)->GetFirstBlock(), roads[3]);
    EXPECT_EQ(roads[4]->GetRoadEdges().at(1)->GetSecondBlock(), roads[5]);

    KZPost<MessageType::TriggerBlockTransformation>(cNoHandle, cSubscribers, KZString("up"));
    mWorld->Update(1.0f);
    EXPECT_EQ(mWorld->mBlocks[8]->GetPosition(), KZVector3(675, 405, 45));
}

TEST_F(Level, TheGridFindsWhatTestingEveryBoxFinds) {
    Block* block = AddFloor({});
    MakeWorld();
    std::mt19937 random(1);
    const auto point = [&](f32 size) {
        std::uniform_real_distribution<f32> coordinate(-size, size);
        return KZVector3{coordinate(random), coordinate(random), coordinate(random) / 3};
    };
    WorldGridPartition grid({{-700, -700, -250}, {700, 700, 250}}, 150.0f);
    std::vector<KZBoundingBox> boxes;
    for (u32 i = 0; i < 200; ++i) {
        const KZVector3 corner = point(600);
        grid.Insert(block, boxes.emplace_back(corner, corner + KZVector3(60, 60, 40)));
        boxes.back().ScaleAboutCenter({0.9999f, 0.9999f, 0.9999f});
    }

    u32 numHits = 0;
    for (u32 i = 0; i < 5000; ++i) {
        // Many of the rays start outside the grid, and every tenth runs along an axis.
        const KZVector3 from = point(1100), way = i % 10 ? point(600) - from : KZVector3(-from.x, 0, 0);
        const bool isHit = std::ranges::any_of(boxes, [&](const KZBoundingBox& box) {
            f32 distance;
            return RayIntersectsBox(from, way.GetNormalized(), box.mMin, box.mMax, way.Length(), &distance);
        });
        ASSERT_EQ(grid.RayQuery(true, from, way, way.Length()), isHit) << i;
        numHits += isHit;
    }
    EXPECT_THAT(numHits, testing::AllOf(testing::Gt(500u), testing::Lt(4500u)));
    EXPECT_FALSE(grid.RayQuery(true, {NAN, 0, 0}, {1, 0, 0}, 100.0f));

    WorldGridPartition huge({{-1e7f, -1e7f, -1e7f}, {1e7f, 1e7f, 1e7f}}, 150.0f);
    KZArray<WorldGridPartition::Cell> cells;
    huge.Insert(block, {{-1e7f, -1e7f, -1e7f}, {1e7f, 1e7f, 1e7f}}, &cells);
    EXPECT_LT(cells.size(), 1000000u);
}

TEST_F(Level, WaterIsHitOnlyAheadAndWithinTheRay) {
    MakeWorld();
    mWorld->mWaterHeight = -10.0f;
    const auto cast = [&](const KZVector3& direction, f32 distance) {
        KZRayPickResult ray;
        ray.mDirection = direction;
        ray.mDistance = distance;
        return mWorld->RayCast(ray, cRayCast_Water | cRayCast_Blocks) ? ray.mDistance : -1.0f;
    };
    EXPECT_EQ(cast({0, 0, -1}, 100), -1.0f);
    mWorld->mWaterEnabled = true;
    EXPECT_EQ(cast({0, 0, -1}, 100), 10.0f);
    EXPECT_EQ(cast({0, 0, -1}, 5), -1.0f);
    EXPECT_EQ(cast({0, 0, 1}, 100), -1.0f);
    EXPECT_EQ(cast({1, 0, 0}, 100), -1.0f);
}

} // namespace
