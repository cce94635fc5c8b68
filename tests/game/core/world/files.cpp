// Map files and checkpoints: every version, and what a damaged or hostile one can do.

#include "game/core/blocks/lightblock.h"
#include "game/core/descriptions/missionscript.h"
#include "game/core/roads/roadedge.h"
#include "game/core/towers/tower.h"
#include "tests/game/core/world/maps.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <map>
#include <sstream>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// AddIdChunk stores these in hand-made blocks, so the block content must know them: a map with an
// unknown id is refused.
constexpr u32 cFloorId = 1, cPadId = 2, cHousingId = 5;

// Hand-made maps take three steps: BeginOneBlock, then the block's own version and fields with the
// help of AddIdChunk, then FinishAndLoad. They use world version 1, which has the fewest fields
// around the block.
class WorldFiles : public testing::Test, public SampleMaps {
protected:
    // The start of a map with one block, up to the block's own version.
    static void BeginOneBlock(Bytes& bytes, u32 typeHash) {
        // After the first word come the marker, a count of 0 names and world version 1. The
        // ambient and sun settings follow, then the count of one block.
        bytes.Add(1u, 0x1001u, 0u, 1u, KZAmbientLightSettings(), KZDirectionalLightSettings(), 1u, u64{77},
                  typeHash);
    }
    // A block's id, its place at x = 45, and no effects.
    static void AddIdChunk(Bytes& bytes, u32 id) {
        auto* place = KZCreate<Block>();
        place->MoveTo({45, 15, 15});
        bytes.Add(id);
        // Names the base class, so that just the object's part is written. The fields that Block
        // adds are what the tests vary, and they write those by hand.
        place->KZGameObject3D::Serialize(&bytes.mContext, &bytes.mStream, true);
        bytes.Add(0u);
        // The block was needed for its bytes alone. Without this it would outlive the map.
        gpObjectManager->AddToDeleteList(place);
    }
    bool FinishAndLoad(Bytes& bytes) {
        // The sky texture is the last field of world version 1. It comes back as "end" if the
        // block before it took exactly its own bytes, so a reader that takes too many or too few
        // fails here.
        return Load(bytes.Add(KZString("end")).Get()) && mWorld->GetSkyboxTexture() == "end";
    }
};

TEST_F(WorldFiles, EveryBlockKindComesBackInEitherByteOrder) {
    MakeSampleWorld();
    // A level stores a moving block at its home, and leaves it where it is.
    mWorld->mBlocks[0]->MoveTo({15, 45, 40});
    const std::string maps[] = {WriteMap(mWorld), WriteMap(mWorld, true)};
    EXPECT_EQ(mWorld->mBlocks[0]->GetPosition().z, 40.0f);
    // The header lists two names and then version 16, the last one in the layouts of
    // EveryWorldVersionIsRead.
    EXPECT_TRUE(maps[0].starts_with(
        Bytes().Add(1u, 0x1001u, 2u, KZString("lamp.block"), KZString("test.block"), 16u).Get()));

    for (const std::string& map : maps) {
        ASSERT_TRUE(Load(map));
        ASSERT_EQ(mWorld->mBlocks.size(), 8u);
        const Block& floor = *mWorld->mBlocks[0];
        // The block stood at z = 40 while the map was written, so 15 shows that its home was
        // stored.
        EXPECT_EQ(floor.GetPosition(), KZVector3(15, 45, 15));
        EXPECT_EQ(floor.mTransforms.at(1).mTargetPosition.z, 75.0f);
        EXPECT_EQ(floor.mParentTransform.GetTranslation(), KZVector3(1, 2, 3));
        EXPECT_FALSE(floor.IsWalkable());
        EXPECT_EQ(floor.GetEvents()->mEvents.at(0)->mName, "ring");
        EXPECT_EQ(mWorld->mBuildableBlocks.at(0)->mPlayerPermissions, 2);
        EXPECT_FALSE(mWorld->FindSpawnBlock("west")->mIsExit);
        EXPECT_EQ(mWorld->FindPowerCoreHousing("beacon")->mInitialCores, 7);
        EXPECT_EQ(mWorld->mRoadBlocks.at(1)->mFilletDistance, 0.5f);
        EXPECT_TRUE(mWorld->mRoadBlocks[1]->GetRoadEdgeTo(mWorld->mRoadBlocks.at(2)));
        EXPECT_EQ(static_cast<LightBlock*>(mWorld->mBlocks[7].Get())->mFalloffRadius, 99.0f);
        // Groups refer to blocks by their index in mBlocks, so the order of the blocks has to
        // survive as well.
        EXPECT_THAT(mWorld->mBlockGroups.at(0).mBlockIndices, ElementsAre(0, 2, 7));
        EXPECT_EQ(mWorld->mMaxCameraExtent, KZVector3(330, 630, 60))
            << "an extent that was never set is the bounds";
    }
}

// Puts a map together for each version from two tables: layouts gives the order of the fields, and
// fields gives their bytes and a check. Each map is loaded whole, and then once more without its
// last byte.
TEST_F(WorldFiles, EveryWorldVersionIsRead) {
    // The number in v5, v10 and v14 is the version in which that run of fields first appears
    // whole.
    const std::string v5 = "point transformations water groups", terrain = " offset terrain biome";
    const std::string v10 = "ambient sun fog blocks sky orientation current increments reflection lut " + v5;
    // Versions 8 to 13 store an obsolete float before the terrain offset. Version 14 no longer has
    // it, and adds the rotation.
    const std::string v14 = v10 + terrain + " enabled color effects rotation";
    // The place in the array decides the version: the first entry is version 1. A new version goes
    // at the end.
    const std::string layouts[] = {
        "ambient sun blocks sky",
        "ambient sun blocks sky point",
        "ambient sun blocks sky point transformations",
        "ambient sun blocks sky point transformations water",
        "ambient sun blocks sky " + v5,
        "ambient sun fog blocks sky reflection " + v5,
        "ambient sun fog blocks sky reflection lut " + v5,
        "ambient sun fog blocks sky reflection lut " + v5 + " obsolete" + terrain,
        "ambient sun fog blocks sky orientation increments reflection lut " + v5 + " obsolete" + terrain,
        v10 + " obsolete" + terrain,
        v10 + " obsolete" + terrain + " enabled",
        v10 + " obsolete" + terrain + " enabled color",
        v10 + " obsolete" + terrain + " enabled color effects",
        v14,
        v14 + " extents",
        v14 + " extents camera",
    };
    // These values must differ from those of a new world, or a check could not tell a field that
    // was read from one that was skipped.
    KZGBufferFogSettings fog;
    fog.mFogEnabled = true;
    KZBloomSettings bloom;
    bloom.mScale = 5;
    CameraActionSettings camera;
    camera.mMaxXBound = 5;
    const KZVector3 v(1, 2, 3);

    // The bytes of each field, and whether a world has taken its value.
    using World = const GameWorld&;
    // A check must hold exactly when the version stores its field. Fields with a null check still
    // matter, since a wrong size would shift what follows. The reflection check asks for anything
    // but "s", because a map without a reflection texture is expected to use that of the sky.
    const std::map<std::string, std::pair<std::string, std::function<bool(World)>>> fields = {
        {"ambient", {Bytes().Add(KZAmbientLightSettings()).Get(), nullptr}},
        {"sun", {Bytes().Add(KZDirectionalLightSettings()).Get(), nullptr}},
        {"fog", {Bytes().Add(fog).Get(), [](World w) { return w.mFogSettings.mFogEnabled; }}},
        {"blocks", {Bytes().Add(0u).Get(), nullptr}},
        {"sky", {Bytes().Add(KZString("s")).Get(), [](World w) { return w.GetSkyboxTexture() == "s"; }}},
        {"orientation", {Bytes().Add(v).Get(), [&](World w) { return w.mCurrentSkyboxOrientation == v; }}},
        {"current", {Bytes().Add(-v).Get(), nullptr}},
        {"increments",
         {Bytes().Add(v * 2).Get(), [&](World w) { return w.mSkyboxRotationIncrements == v * 2; }}},
        {"reflection",
         {Bytes().Add(KZString("r")).Get(), [](World w) { return w.GetReflectionMapTexture() != "s"; }}},
        {"lut", {Bytes().Add(KZString("l")).Get(), [](World w) { return w.GetLUTTexture() == "l"; }}},
        {"point",
         {Bytes().Add(true, v).Get(),
          [&](World w) { return w.mUseCustomDuplicatePoint && w.mMapDuplicatePoint == v; }}},
        {"transformations",
         {Bytes().Add(1u, BlockTransformEditorData()).Get(),
          [](World w) { return w.mBlockTransformEditorData.size() == 1; }}},
        {"water", {Bytes().Add(5.0f).Get(), [](World w) { return w.mWaterHeight != 0; }}},
        {"groups", {Bytes().Add(1u, BlockGroup()).Get(), [](World w) { return w.mBlockGroups.size() == 1; }}},
        {"obsolete", {Bytes().Add(9.0f).Get(), nullptr}},
        {"offset", {Bytes().Add(v).Get(), [&](World w) { return w.mTerrainOffset == v; }}},
        {"terrain",
         {Bytes().Add(KZString("t")).Get(), [](World w) { return w.mTerrainDescriptionName == "t"; }}},
        {"biome",
         {Bytes().Add(KZString("b")).Get(), [](World w) { return w.GetBiomeDescriptionName() == "b"; }}},
        {"enabled", {Bytes().Add(true).Get(), [](World w) { return w.mWaterEnabled; }}},
        {"color",
         {Bytes().Add(KZColor::cWhite).Get(),
          [](World w) { return w.mWaterSurfaceColor == KZColor::cWhite; }}},
        {"effects",
         {Bytes().Add(bloom, KZAmbientOcclusionSettings()).Get(),
          [](World w) { return w.mBloomSettings.mScale == 5; }}},
        {"rotation", {Bytes().Add(5.0f).Get(), [](World w) { return w.mTerrainRotation == 5; }}},
        {"extents",
         {Bytes().Add(-v, v).Get(),
          [&](World w) { return w.mMinCameraExtent == -v && w.mMaxCameraExtent == v; }}},
        {"camera",
         {Bytes().Add(camera).Get(), [](World w) { return w.mCameraActionSettings.mMaxXBound == 5; }}},
    };

    for (u32 version = 1; version <= std::size(layouts); ++version) {
        SCOPED_TRACE(version);
        // The oldest files have no marker and no names either.
        std::string map =
            version < 3 ? Bytes().Add(1u, version).Get() : Bytes().Add(1u, 0x1001u, 0u, version).Get();
        std::set<std::string> stored;
        std::istringstream layout(layouts[version - 1]);
        // A misspelled name in a layout makes at() throw, so it cannot pass as a field without
        // bytes.
        for (std::string name; layout >> name; stored.insert(name))
            map += fields.at(name).first;
        ASSERT_TRUE(Load(map));
        // Works both ways: a stored field must have arrived, and one that is not stored must not
        // seem to. In version 5 the groups check must hold and the lut check must fail.
        for (const auto& [name, field] : fields)
            EXPECT_TRUE(!field.second || field.second(*mWorld) == stored.contains(name)) << name;
        // A map that loads with one byte less would mean that the layout has a byte too many.
        map.pop_back();
        ReportsOf([&] { EXPECT_FALSE(Load(map)) << "the reader needs every byte"; });
    }
}

// Writes a block as each version would, with the conditions in the order of the fields in the
// file. The expectations below repeat the same limits, with a default for the versions before
// them.
TEST_F(WorldFiles, EveryBlockVersionIsRead) {
    for (u32 version = 1; version <= 11; ++version) {
        SCOPED_TRACE(version);
        Bytes bytes;
        BeginOneBlock(bytes, Block::cTypeHash);
        bytes.Add(version);
        // This flag comes before the id, unlike the other additions, which follow the id chunk.
        if (version >= 11)
            bytes.Add(true);
        AddIdChunk(bytes, cFloorId);
        if (version >= 2)
            bytes.Add(1u, BlockTransform("home", {}, 0.0f));
        if (version >= 3)
            bytes.Add(6u);
        // The last row holds the translation, so the parent transform moves by x = 8. Blocks
        // before version 4 must report 0.
        if (version >= 4)
            KZMatrix44(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 8, 0, 0, 1).Serialize(&bytes.mStream, true, false);
        if (version >= 5)
            bytes.Add(u64{0});
        if (version >= 6)
            bytes.Add(3u);
        if (version >= 7)
            bytes.Add(u64{0}, false);
        // Version 7 alone has this extra value, and it lies between two groups of fields that
        // later versions keep. That is why the condition for 7 and up is split in two.
        if (version == 7)
            bytes.Add(u64{0});
        if (version >= 7)
            bytes.Add(2, KZString(), 0.0f, 0.0f, KZVector3(), -1, false);
        // Decides IsWalkable below: a block from before version 10 is walkable, and one that
        // stores 2 here is not.
        if (version >= 10)
            bytes.Add(u16{2});
        // Also proves the sizes of the fields above, since the sky texture after the block must
        // come back intact.
        ASSERT_TRUE(FinishAndLoad(bytes));

        const Block& block = *mWorld->mBlocks.at(0);
        EXPECT_EQ(block.GetPosition().x, 45.0f);
        EXPECT_EQ(block.mTransforms.size(), version >= 2 ? 1u : 0u);
        EXPECT_EQ(block.mEditorIndex, version >= 3 ? 6u : 0u);
        EXPECT_EQ(block.mParentTransform.GetTranslation().x, version >= 4 ? 8.0f : 0.0f);
        EXPECT_EQ(block.GetMaterialIndex(), version >= 6 ? 3u : 0u);
        EXPECT_EQ(block.GetAnimationIndex(), version >= 7 ? 2 : -1);
        EXPECT_EQ(block.IsWalkable(), version < 10);
    }
}

// Covers the fields that pads and housings store after those of a plain block, under a version
// number of their own.
TEST_F(WorldFiles, EveryPadAndHousingVersionIsRead) {
    const std::string none = Bytes().Add(u64{0}).Get(), three = none + none + none,
                      word = Bytes().Add(2u).Get();
    // The length is given because the text begins with a zero byte, where a plain C string would
    // end.
    const std::string state = none + std::string("\0\xFF\xFF\xFF", 4),
                      name = Bytes().Add(KZString("n")).Get();
    // The permissions are -1 unless the file stores them, which pads do in versions 3 and 4.
    // Versions 3 and 5 have the same bytes here but not the same meaning: 3 yields permissions of
    // 2, and 5 leaves them at -1.
    const struct {
        u32 typeHash, id, version;
        std::string fields;
        i32 permissions;
    } cases[] = {
        {BuildableBlock::cTypeHash, cPadId, 1, none, -1},
        {BuildableBlock::cTypeHash, cPadId, 2, three + word, -1},
        {BuildableBlock::cTypeHash, cPadId, 3, three + word + word, 2},
        {BuildableBlock::cTypeHash, cPadId, 4, three + word + word + word, 2},
        {BuildableBlock::cTypeHash, cPadId, 5, three + word + word, -1},
        {BuildableBlock::cTypeHash, cPadId, 6, three + word + state, -1},
        {BuildableBlock::cTypeHash, cPadId, 7, three + state, -1},
        {PowerCoreHousingBlock::cTypeHash, cHousingId, 0, "", -1},
        {PowerCoreHousingBlock::cTypeHash, cHousingId, 1, name, -1},
        {PowerCoreHousingBlock::cTypeHash, cHousingId, 2, name + word, -1},
    };
    for (const auto& test : cases) {
        Bytes bytes;
        BeginOneBlock(bytes, test.typeHash);
        // The 1 is the version of the Block part. That version has nothing but the id chunk, so
        // the fields of the derived type follow at once.
        AddIdChunk(bytes.Add(1u), test.id);
        // The fields are already in their stored form, so they are written as raw bytes.
        bytes.Add(test.version).mStream.Write(test.fields.data(), test.fields.size());
        ASSERT_TRUE(FinishAndLoad(bytes)) << test.id << " in version " << test.version;
        EXPECT_EQ(mWorld->mBlocks.at(0)->mPlayerPermissions, test.permissions);
    }
}

// Each case spoils a sound sample world in memory and writes it to a map. Loading that map must
// fail with the given complaint and leave no objects.
TEST_F(WorldFiles, HostileMapsAreRefusedAndLeaveNothingBehind) {
    const std::pair<const char*, std::function<void(GameWorld&)>> cases[] = {
        {"too far away",
         [](GameWorld& world) {
             world.mBlocks[1]->MoveTo({1e9f, 0, 0});
         }},
        {"too far away",
         [](GameWorld& world) {
             // NAN fails every ordered comparison, so a plain test for "greater than the limit"
             // would let it through.
             world.mBlocks[1]->MoveTo({0, NAN, 0});
         }},
        {"too far away",
         [](GameWorld& world) {
             // The block itself stays in range here. The targets of its keyframes have to be
             // checked too.
             world.mBlocks[0]->SetBlockTransformTarget("up", {0, 0, INFINITY});
         }},
        {"too far away", [](GameWorld& world) { world.mBlocks[1]->GetWorldPlacement().mScale *= 1e6f; }},
        {"listed twice", [](GameWorld& world) { world.mBlocks.push_back(world.mBlocks[1]); }},
        {"is missing", [](GameWorld& world) { world.mBlocks.push_back(nullptr); }},
        {"attached to another", [](GameWorld& world) { world.mBlocks[1]->AttachToParent(world.mBlocks[2]); }},
        {"claims to hold", [](GameWorld& world) { world.mHousingBlocks[0]->mMaxCores = 60000; }},
        {"roads are not sound",
         [](GameWorld& world) {
             // Must come before the erase, which moves the next block to index 6. The erased block
             // is no longer in the world's list, so it is queued for deletion here.
             gpObjectManager->AddToDeleteList(world.mBlocks[6]);
             world.mBlocks.erase(world.mBlocks.begin() + 6);
         }},
        {"Failed to create",
         [](GameWorld& world) {
             // The parent is no block of the map, so its reference leads nowhere when the map is
             // read. It is merely queued for deletion, and so still exists while the map is
             // written.
             auto* stranger = KZCreate<KZGameObject3D>();
             world.mBlocks[1]->AttachToParent(stranger);
             gpObjectManager->AddToDeleteList(stranger);
         }},
        {"doesn't exist: 1234", [this](GameWorld&) { mLamp.mId = 1234; }},
    };
    // Taken before the first sample world is made, so the spoiled world has to be gone after each
    // case as well as the refused one.
    const u32 numObjects = gpObjectManager->GetNumLiveObjects();
    for (const auto& [complaint, spoil] : cases) {
        MakeSampleWorld();
        // The change and the writing run in here together with the load, so the report has what
        // any of them logs.
        const std::string report = ReportsOf([&, &change = spoil] {
            change(*mWorld);
            EXPECT_FALSE(Load(WriteMap(mWorld)));
        });
        EXPECT_THAT(report, HasSubstr(complaint));
        // Deletion is delayed, so the queue must be emptied before the objects are counted.
        DeleteQueuedObjects();
        EXPECT_EQ(gpObjectManager->GetNumLiveObjects(), numObjects) << complaint;
    }
}

// The map is written while both types still have their flags, and the descriptions change
// afterwards. A pad can do without its flag, but a light block cannot.
TEST_F(WorldFiles, ABlockTypeMayLoseItsFlagAfterTheLevelWasSaved) {
    MakeSampleWorld();
    const std::string map = WriteMap(mWorld);
    gBlockContent->GetBlockDescription(cPadId)->mAttributeFlags = BlockAttributeFlags::Walkable;
    EXPECT_TRUE(Load(map)) << "a pad is then plain ground";
    // Clears the flags of the lamp's description. The map still stores a light block under that
    // id, so the two contradict each other and the load must fail.
    mLamp.mAttributeFlags = {};
    EXPECT_THAT(ReportsOf([&] { EXPECT_FALSE(Load(map)); }),
                HasSubstr("\"lamp.block\", which is not flagged as a light block"));
}

// Goes through the map byte by byte. Each cut must be refused, while a map with a false word may
// load or not, as long as it does no harm and leaves no objects.
TEST_F(WorldFiles, NoCutAndNoFalseWordDoesHarm) {
    const u32 numObjects = gpObjectManager->GetNumLiveObjects();
    MakeSampleWorld();
    const std::string map = WriteMap(mWorld);
    gLogLevelWithoutLog = {};
    const ExpectedAssertions expected;
    for (size_t place = 0; place < map.size(); ++place) {
        // The first cut is an empty file, and the last one lacks a single byte.
        ASSERT_FALSE(Load(map.substr(0, place))) << place;
        // One word overwrites a single byte, the other four. Near the end fewer bytes are left to
        // replace, so the map grows: by three when the longer word lands on the last byte.
        for (const std::string& word : {std::string("\2"), std::string("\xFF\xFF\xFF\x7F")}) {
            // The result is not tested, because a changed number can still make a readable map.
            // What is accepted must at least get through an update.
            if (Load(std::string(map).replace(place, word.size(), word)))
                mWorld->Update(0.03f);
        }
        // Clears the pointer as the world is deleted, so the next load does not find a world that
        // is gone.
        DeleteWorld(std::exchange(mWorld, nullptr));
        DeleteQueuedObjects();
        // Counting at each place makes a failure name the byte that caused it.
        ASSERT_EQ(gpObjectManager->GetNumLiveObjects(), numObjects) << place;
    }
}

TEST_F(WorldFiles, SavingDropsRemovedBlocksFromTheirGroups) {
    MakeSampleWorld();
    Block* spawn = mWorld->mBlocks[2];
    EXPECT_TRUE(mWorld->RemoveBlock(spawn));
    // The block has already left the world, so a second removal has to report failure.
    EXPECT_FALSE(mWorld->RemoveBlock(spawn));
    EXPECT_EQ(mWorld->FindSpawnBlock("west"), nullptr);
    // RemoveBlock takes the block out of the world without deleting it, so that is left to the
    // caller.
    gpObjectManager->AddToDeleteList(spawn);
    ASSERT_TRUE(Load(WriteMap(mWorld)));
    // The group held 0, 2 and 7. Block 2 is gone, and block 7 has moved down to 6.
    EXPECT_THAT(mWorld->mBlockGroups.at(0).mBlockIndices, ElementsAre(0, 6));
}

// Writes a checkpoint, changes the level and then restores it. Blocks that can move are replaced
// by new ones at the same index, while the others stay the same objects and just get their state
// back.
TEST_F(WorldFiles, ACheckpointReplacesDynamicBlocksInTheirPlaces) {
    MakeSampleWorld();
    // Gives one road block a second keyframe, which makes it dynamic and draws the whole road into
    // the checkpoint.
    mWorld->mRoadBlocks[2]->SetBlockTransform("up", cHomeKeyframeName, 1.0f, {0, 0, 90});
    Bytes checkpoint;
    ASSERT_TRUE(mWorld->SerializeCheckpoint(&checkpoint.mContext, &checkpoint.mStream, true));
    // The stream below reads straight from this buffer, so it has to outlive the reading.
    const std::string bytes = checkpoint.Get();
    // These pointers turn null when their block is deleted, which later tells a replaced block
    // from one that was kept.
    const KZArray<KZSafePtr<Block>> before = mWorld->mBlocks;
    // Two changes that the checkpoint does not know: restoring must bring back the permissions of
    // 2 and remove the added pad.
    mWorld->mBuildableBlocks[0]->mPlayerPermissions = 1;
    mWorld->PlaceBlock(AddPad({900, 0, 0})); // as a boost tower's
    DeleteQueuedObjects();
    // The added pad is among the live objects now but must be gone after the restore, hence one
    // less.
    const u32 numObjects = gpObjectManager->GetNumLiveObjects() - 1;

    KZStream stream;
    stream.AttachBuffer(bytes.data(), bytes.size());
    KZSerializeContext context;
    ASSERT_TRUE(mWorld->SerializeCheckpoint(&context, &stream, false));
    DeleteQueuedObjects();
    EXPECT_EQ(mWorld->mBlocks.size(), before.size());
    EXPECT_EQ(gpObjectManager->GetNumLiveObjects(), numObjects + 1)
        << "only the floor's events system is new";
    EXPECT_EQ(mWorld->mBuildableBlocks.at(0)->mPlayerPermissions, 2);
    EXPECT_FALSE(before[4]) << "a road with one moving block is replaced as a whole";
    EXPECT_TRUE(ValidateRoads(mWorld->mBlocks));
    // The floor is a new object and is recognized by its events. The other two do not move, so
    // they must be the very blocks from before. The order also shows that the indices of the group
    // still fit.
    EXPECT_THAT(mWorld->GetBlocksOfGroup("lifts"),
                ElementsAre(testing::Truly([](Block* block) { return block->GetEvents(); }), before[2].Get(),
                            before[7].Get()));
}

} // namespace
