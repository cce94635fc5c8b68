// The level compiler, with the game's own block types.

#include "game/core/blocks/lightblock.h"
#include "tests/files.h"
#include "tests/game/core/world/maps.h"
#include "tests/reports.h"
#include "tools/kzassets/levelcatalog.h"
#include "tools/kzassets/level.h"
#include "tools/kzassets/record.h"

#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;

namespace fs = std::filesystem;

namespace {

const fs::path cContent = TEST_FOLDER "/../../../content";

// A housing with its floor, whose western edge is at 0 0. It takes seven lines.
const std::string cStation = R"(place housing at 4 0
plan at 1 3 step 2
    key o floor_2
    | o o o o
    | o . . o
    | o . . o
    | o o o o
)";
// Four more lines.
const std::string cPlayable = cStation + "place gate at -8 0 name west\nroad road_a\n  at -7 0\n  at 0 0\n";

class LevelCompiler : public testing::Test {
protected:
    LevelCompiler() { StartRecords(); }

    CompiledAsset Compile(const std::string& source, decltype(&CompileLevel) compile = &CompileLevel) {
        WriteFile(mPath, source);
        CompiledAsset asset;
        compile(cContent, mPath, &asset);
        return asset;
    }

    // Reads the compiled level as the game does.
    static void Inspect(const CompiledAsset& asset, const std::function<void(GameWorld&)>& inspect) {
        {
            const QuietLog quiet;
            const PlainWorld engine;
            gBlockContent = KZCreate<BlockContent>();
            CompiledAsset unused;
            LevelCatalog catalog(cContent, &unused);
            for (const AssetReference& reference : asset.mReferences) {
                if (reference.mText.ends_with(".block"))
                    catalog.UseBlockType(reference.mText, 1);
            }
            GameWorld* world = ReadMap(asset.mBytes);
            EXPECT_TRUE(world);
            if (world)
                inspect(*world);
            DeleteWorld(world);
            gpObjectManager->AddToDeleteList(std::exchange(gBlockContent, nullptr));
            gpObjectManager->ProcessDeleteList(true);
        }
        StartRecords();
    }

    const TemporaryFolder mFolder;
    const fs::path mPath = mFolder / "level";
};

TEST_F(LevelCompiler, EveryKindOfLineReachesTheWorld) {
    const CompiledAsset asset = Compile(cPlayable + R"(
transformation lift seconds 3
    event rumble after 0.5
place pad at -4 2 0 and -4 -2 turn 90 player 2 walkable material palette_player2 group pads keyframe lift by 0 0 1
place rock at -10.2 6 turn 100 effect core_glow on b_root events Mobs/mobs.events
place lamp at 0.5 5.5 color FF8000 radius 90
fill floor_2 from 20 0 1 to 24 2
sky Textures/sky_day.png turn 40
water height -14
terrain Terrain/landfall.biome at 1 2
camera start 3 4 far 900 30 50
duplicate by 0 30
)");
    ASSERT_THAT(asset.mErrors, IsEmpty());
    std::vector<std::string> names;
    for (const AssetReference& reference : asset.mReferences)
        names.push_back(reference.mText);
    EXPECT_THAT(names, testing::IsSupersetOf({"Blocks/pad.block", "Blocks/road.block", "Roads/road_a.road",
                                              "Textures/sky_day.png", "Terrain/landfall.biome"}));
    EXPECT_THAT(asset.mInputs, Contains(cContent / "Blocks/housing.model"));

    Inspect(asset, [](GameWorld& world) {
        ASSERT_EQ(world.mBlocks.size(), 22u);
        const Block& pad = *world.mBuildableBlocks.at(1);
        EXPECT_EQ(pad.GetVoxelBounds().GetCenter(), KZVector3(-120, -60, 15));
        EXPECT_EQ(pad.GetWorldPlacement().mForward, KZVector3(-1, 0, 0));
        EXPECT_EQ(pad.mPlayerPermissions, 2);
        EXPECT_EQ(pad.GetMaterialIndex(), 1u);
        EXPECT_TRUE(pad.IsWalkable());
        EXPECT_EQ(pad.mTransforms.at(0).mName, cHomeKeyframeName);
        EXPECT_EQ(pad.mTransforms.at(1).mTargetPosition, pad.GetPosition() + KZVector3(0, 0, 30));
        EXPECT_EQ(pad.mTransforms.at(1).mDuration, 3.0f);
        EXPECT_THAT(world.GetBlocksOfGroup("pads"), ElementsAre(world.mBuildableBlocks[0].Get(), &pad));
        EXPECT_EQ(world.mBlockTransformEditorData.at(1).mEvents.at(0).mEventName, "rumble");
        EXPECT_EQ(world.mRoadBlocks.at(0)->GetAnchorPoint(), KZVector3(-210, 0, 0));

        const Block& rock = *world.mBlocks[18];
        EXPECT_EQ(rock.GetVoxelBounds().GetCenter().x, -300.0f);
        EXPECT_NEAR(rock.mParentTransform.GetTranslation().x, -6.0f, 0.001f);
        EXPECT_NEAR(rock.mParentTransform.GetXAxis().y, std::sin(10 * cDegreesToRadians), 0.001f);
        EXPECT_EQ(rock.mAttachedParticleEffects.at(0).mValue, "core_glow");
        EXPECT_TRUE(rock.GetEvents());
        EXPECT_EQ(static_cast<LightBlock*>(world.mBlocks[19].Get())->mLightColor,
                  KZColor::FromARGB(0xFFFF8000));
        EXPECT_EQ(world.mBlocks[21]->GetVoxelBounds().mMin, KZVector3(660, 0, 30));

        EXPECT_EQ(world.mInitialSkyboxOrientation.z, 40.0f);
        EXPECT_TRUE(world.mWaterEnabled);
        EXPECT_EQ(world.mTerrainOffset, KZVector3(30, 60, 0));
        EXPECT_EQ(world.mCameraActionSettings.mMaxZoomOutSettings.mCameraHeight, 900.0f);
        EXPECT_FALSE(world.mCameraActionSettings.mRotateAngles.empty())
            << "the game's settings are the default";
        EXPECT_EQ(world.ApplyDuplicateOffset({}, false), KZVector3(0, 900, 0));
    });
}

TEST_F(LevelCompiler, MistakesAreReportedWithTheirLines) {
    const std::string gate = cStation + "place gate at -8 0 name west";
    const std::pair<std::string, const char*> cases[] = {
        {"\nplace pda at 0 0", ":2: there is no block type \"pda\""},
        {"road gravel\n  at 0 0", ":1: there is no asset \"Roads/gravel.road\""},
        {"sky Textures/none.png", ":1: there is no asset"},
        {"sky ../content/palette.png", ":1: there is no asset"},
        {"place pad at 0 0 material gold", "has no material \"gold\""},
        {"place pad at 0 0 effect none on b_root", ":1: there is no effect"},
        {"place pad at 0 0 effect core_glow on tail", "has no bone \"tail\""},
        {"place pad at 0 0 keyframe up by 0 0 1", ":1: no transformation \"up\""},
        {"place pad at 0 0 radius 4", ":1: \"radius\" is unknown"},
        {"place housing at 0 0 slots 25", "has no bone \"l_core_25\""},
        {"place pad at 0.3 0", ":1: this block must stand on the grid, for instance at 0 0 0"},
        {"place pad at 0 0 turn 30", ":1: only scenery"},
        {"place rock at 9000 0", ":1: this block lies too far away"},
        {"fill floor_2 from 0 0 to 3 2", ":1: blocks of 2 by 2 do not fill 3 by 2"},
        {"plan at 0 0 step 2\n  | . x", ":2: the plan has no key \"x\""},
        {"sun color white", ":1: a colour has six"},
        {"camera near 400 0 50", ":1: the camera's field of view"},
        {"camera far 900 30 90", ":1: the camera's field of view"},
        {"fill floor_2 from 0 0 to 8 8\nplace cliff at 4 4", ":2: this block overlaps the block of line 1"},
        {cPlayable + "place pad at -4 1", ":10: the road from this point overlaps the block of line 12"},
        {cPlayable + "duplicate by 14 0", "the second player's copy of this block overlaps"},
        {cPlayable + "place gate at 9 0 name west", ":12: the spawn point of line 8 has this name already"},
        {gate + "\nroad road_a\n  at -7 0\n  at -2 0", ":8: this entry has no route to a housing"},
        {gate + " entry\nroad road_a\n  at -7 0\n  at 0 0",
         ":8: this entry leads to a housing from which there is no route"},
    };
    for (const auto& [source, complaint] : cases)
        EXPECT_THAT(Compile(source).mErrors, Contains(HasSubstr(complaint))) << source;
    EXPECT_THAT(Compile(cPlayable).mWarnings, ElementsAre(HasSubstr("has no pad")));
    EXPECT_THAT(Compile(cPlayable + "place pad at -4 3").mWarnings, IsEmpty());
    const CompiledAsset island =
        Compile(cPlayable + "place pad at -4 3\nplace gate at 20 0 name island exit");
    EXPECT_THAT(island.mErrors, IsEmpty()) << "the mission may not use the exit";
    EXPECT_THAT(island.mWarnings, ElementsAre(HasSubstr(":13: this exit has no route to a housing")));

    EXPECT_THAT(
        Compile(gate +
                "\ntransformation up seconds 1\nroad road_a keyframe up by 0 0 2\n  at -7 0 -2\n  at 0 0 -2")
            .mErrors,
        IsEmpty())
        << "a transformation may open the route";
}

TEST_F(LevelCompiler, AMapFileIsCheckedAndKeptAsItIs) {
    const CompiledAsset level = Compile(cPlayable);
    const CompiledAsset map = Compile(level.mBytes, &CompileMapFile);
    EXPECT_THAT(map.mErrors, IsEmpty());
    EXPECT_EQ(map.mBytes, level.mBytes);
    EXPECT_EQ(map.mReferences.size(), level.mReferences.size());

    // The compiler returns the bytes of a level with a mistake too, though a build would not keep them.
    EXPECT_THAT(Compile(Compile(cPlayable + "place pad at 1 1").mBytes, &CompileMapFile).mErrors,
                Contains(HasSubstr("block 16: this block overlaps the block of number 5")));
    ReportsOf([&] {
        EXPECT_THAT(Compile(level.mBytes.substr(0, 900), &CompileMapFile).mErrors,
                    ElementsAre(EndsWith("or a damaged one")));
    });
}

TEST_F(LevelCompiler, AMapOfEndlesslyNestedBlocksIsRefused) {
    if (cIsSanitized)
        GTEST_SKIP() << "The sanitizers cannot follow calls as deep as the limit allows.";
    // Each block names a new one as its parent, which follows in the middle of its record.
    Bytes bytes;
    bytes.Add(1u, 0x1001u, 0u, 1u, KZAmbientLightSettings(), KZDirectionalLightSettings(), 1u);
    for (u64 key = 1; key < 40000; ++key) {
        bytes.Add(key, Block::cTypeHash, 1u, 1u, 5u);
        for (u32 i = 0; i < 2; ++i)
            KZPlacement().Serialize(&bytes.mContext, &bytes.mStream, true);
        bytes.Add(-1, false);
    }
    EXPECT_THAT(
        ReportsOf([&] { EXPECT_THAT(Compile(bytes.Get(), &CompileMapFile).mErrors, testing::SizeIs(1)); }),
        HasSubstr("nested too deeply"));
}

} // namespace
