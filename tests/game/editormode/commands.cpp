// The tool's commands, with the replies that a tool relies on.

#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/online/kzonlinemanager.h"
#include "game/core/blocks/blockeditorproperties.h"
#include "game/core/blocks/spawnblock.h"
#include "game/core/descriptions/towerdescription.h"
#include "game/core/towers/towersystem.h"
#include "game/core/world/gameworldeditorproperties.h"
#include "tests/engine/assets/packwriter.h"
#include "tests/game/editormode/editor.h"

#include <fstream>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;

// Sends text commands to a running editor and checks what it answers and what changes in its
// world. Commands go in through Send, and the replies pile up in one shared text that TakeReplies
// empties, so a check that leaves replies behind spoils the next. The first test walks a table of
// rows that build on each other and then checks that the known command usages have a row. The
// second sends malformed commands and compares a snapshot of the level, the selection and the
// history with one taken before. The last two cover a thumbnail in a pack and the outcomes of a
// workshop upload.
#define THEN(condition) [] { return condition; }

// Rows are brace-initialised by position, so a row with a payload must spell out its replies and
// effect as well. Trailing fields that a row leaves out keep the defaults below.
struct Row {
    std::string mLine; // "E" stands for "editorcommand"
    // The default matches the empty text alone, so a row that names no replies fails if the editor
    // answers anything.
    testing::Matcher<std::string> mReplies = "";
    // Called after the replies have been checked. THEN wraps its condition in a lambda without
    // captures, so the condition can use functions and globals but no local of GetRows; a row that
    // needs the level path writes its lambda out.
    std::function<bool()> mEffect = [] { return true; };
    // A function and not a finished payload, because some payloads are made from the record that
    // an earlier row's reply brought. Building them with the table would be too early.
    std::function<std::vector<u8>()> mPayload = [] { return std::vector<u8>(); };
};

// Swaps the leading "E" for the full word and keeps the space after it: "E togglegrid" becomes
// "editorcommand togglegrid". Other lines, such as "setblockbrush 2 1", go out as they are.
std::string GetLine(const Row& row) {
    return row.mLine.starts_with("E ") ? "editorcommand" + row.mLine.substr(1) : row.mLine;
}

// Takes the rows by reference and is suspended between them, so the caller must keep the vector
// alive until the script has finished. The checks are EXPECT ones because ASSERT returns from the
// function, which a coroutine does not allow.
GameScript RunRows(const std::vector<Row>& rows) {
    for (const Row& row : rows) {
        EXPECT_TRUE(Send(GetLine(row), row.mPayload())) << row.mLine;
        // A command such as loadlevel leaves blocks loading, and replies may come during that
        // time. The wait therefore stands before both the reply check and the effect check.
        co_await Settled();
        EXPECT_THAT(TakeReplies(), row.mReplies) << row.mLine;
        EXPECT_TRUE(row.mEffect()) << row.mLine;
    }
}

// Builds the text of a full block list. For "gate" and "road" it is "worldblockdata
// clear|worldblockdata gate 0|worldblockdata road 1|worldblockdata 0". The closing 0 is a fixed
// end mark and not a count, so an empty list gives just the clear and the end mark.
std::string List(std::initializer_list<const char*> names) {
    std::string text = "worldblockdata clear|";
    for (u32 i = 0; const char* name : names)
        text += std::string("worldblockdata ") + name + " " + std::to_string(i++) + "|";
    return text + "worldblockdata 0";
}

// What a change to the level is answered with: the dirty mark, and then the whole list again
// rather than the changed block alone.
std::string Dirty(std::initializer_list<const char*> names) {
    return "leveldirty|" + List(names);
}

// The block list is expected twice, once after the world's properties and once more behind the
// dirty mark at the end. Both must name the same blocks in the same order.
std::string Loaded(std::initializer_list<const char*> names) {
    return "levelclean|newgameworldproperties{GameWorldEditorProperties}|" + List(names) +
           "|reloadblockgroup|editorblocktransformationdataready|" + Dirty(names);
}

// An empty kind stands for a selection that has become empty. That reply carries no record, and
// OnReply adds braces just for replies with bytes, so the name stands bare.
std::string Selected(const std::string& kind) {
    return "newselectedgameobjectproperties" + (kind.empty() ? "" : "{" + kind + "EditorProperties}");
}

// Returns a function that makes a record with one field set and the others as created, and turns
// it into bytes. The member pointer and the value are captured by copy, because the function runs
// long after this call has returned.
template <class Record>
auto PayloadWith(f32 Record::*member, f32 value) {
    return [=] {
        auto* record = KZCreate<Record>();
        record->*member = value;
        // The record is queued for deletion and still read on the next line, so the list must not
        // be emptied before ToPayload has returned.
        gpObjectManager->AddToDeleteList(record);
        return ToPayload(record);
    };
}

// The order counts too: {1, 2, 0} does not equal {0, 1, 2}. The rows thereby also pin down the
// order in which blocks joined the selection.
bool IsSelected(std::vector<u32> indices) {
    return GetSelected() == indices;
}

// The index is the block's present place in the world's list and not a lasting id. Once block 0 is
// deleted, the road that was At(3) is At(2), so a row must use the numbering that holds after its
// own command.
Block& At(u32 index) {
    return *World().mBlocks.at(index);
}

// Leaves the floor at index 0, the pad at 1, the gate at 2 and the road at 3, four cells apart
// along x. The tests rely on these numbers.
GameScript PlaceFourBlocks() {
    Place(cFloor, 0, 0);
    Place(cPad, 4, 0);
    Place(cGate, 8, 0);
    Place(cRoad, 12, 0);
    co_await Settled();
    // Settled looks at whether blocks are loading, not at whether they can be seen. Rows that
    // toggle the roads compare visibility, so the road has to be visible before they start.
    co_await Within(5, "the road's assets", [] { return At(3).IsVisible(); });
    // Placing blocks may cause replies of its own. They are dropped here so that the first command
    // is judged by its own answer.
    TakeReplies();
}

// The rows build on each other, and start from the four blocks.
std::vector<Row> GetRows() {
    // Serves the rows for as long as the four blocks exist; later rows spell out their own lists.
    // The list does not follow a block's own name: it still says "gate" after that block has been
    // renamed to "entry".
    const std::string dirty = Dirty({"floor_1", "pad", "gate", "road"});
    // One row writes each of these files and a later row reads it back, so the saving rows must
    // stay ahead of the loading ones.
    const std::string level = GetPath("Level.vlw"), brush = GetPath("brush");
    // The expected gun figures are worked out from the loaded description while the table is
    // built, so the game must already be running when GetRows is called.
    const TowerDescription* gun = gTowerSystem->GetTowerDescription("gun", 0);
    // Runs when its row is sent, and edits the record received when the row before it selected
    // block 2. Moving that row or putting another selection between them would change the wrong
    // record. With cells 30 wide, y = 2 puts the centre at 2 * 30 + 15 = 75, and x stays at 8 * 30
    // + 15 = 255, hence "255 75 15".
    const auto rename = [] {
        return ChangeLastRecord<SpawnBlockEditorProperties>([](auto& record) {
            record.mName = "entry";
            record.mGridCoordinates.y = 2;
        });
    };
    // clang-format off
    return {
        // Queries.
        {"requestblockdescription 10", "blockdescription{BlockDescription}|blockdescription 0"},
        {"requestblockdescription 9999", "blockdescription 0"},
        {"requestblockdescription 0", MatchesRegex(R"((blockdescription\{BlockDescription\}\|){20,}blockdescription 0)")},
        {"requestmobdescriptions", MatchesRegex(R"((mobdescription\{MobDescription\}\|)+mobdescription 0)")},
        {"requestblockthumbnaillocation a.png", MatchesRegex(R"(blockthumbnaillocation\|a.png\|compiled\|/[^\\]+/a.pngbin)")},
        {"E requestskyboxtexturelist", MatchesRegex(R"(skyboxtexturelist (Textures\\[^;]+;)*Textures\\sky_day.png;.+)")},
        {"E requestluttexturelist", MatchesRegex("luttexturelist ([^;]+lut;)+")},
        {"E requestparticleeffectlist", MatchesRegex("particleeffectlist ([^;]+;)+")},
        {"E requestroadmateriallist", MatchesRegex(R"(roadmateriallist (Roads\\[^;]+;)+)")},
        {"E requestgameworldproperties",
         "newgameworldproperties{GameWorldEditorProperties}|" + List({"floor_1", "pad", "gate", "road"})},
        {"E requestguntowervars", "guntowervars " + std::to_string(gun->GetTotalDamagePerSecond() / gun->mCost) + " " +
                                      std::to_string(gun->GetMaxRange())},
        {"E querysteamid", "steam idresult " + std::to_string(gpOnlineManager->GetCurrentUser()->GetUserId())},

        // The environment.
        {"setgameworldambientlightsettings", "", THEN(World().mAmbientLightSettings.mSkyColorIntensity == 2),
         PayloadWith(&KZAmbientLightSettings::mSkyColorIntensity, 2)},
        {"setgameworlddirectionallightsettings", "", THEN(World().mDirectionalLightSettings.mIntensity == 3),
         PayloadWith(&KZDirectionalLightSettings::mIntensity, 3)},
        {"setgameworldfogsettings", "", THEN(World().mFogSettings.mBaseZ == 4), PayloadWith(&KZGBufferFogSettings::mBaseZ, 4)},
        {"E setskybox Textures/sky_dusk.png", "", THEN(World().GetSkyboxTexture() == "Textures/sky_dusk.png")},
        {"E toggleskybox", "", THEN(!World().IsSkyboxVisible())},
        {"E setskybox", "", THEN(World().GetSkyboxTexture().IsEmpty())},
        {"E setskybox skyboxorientation 1 2 3", "", THEN(Describe(World().mInitialSkyboxOrientation) == "1 2 3")},
        {"E setskybox skyboxrotationincrements 4 5 6", "", THEN(Describe(World().mSkyboxRotationIncrements) == "4 5 6")},
        {"E setreflectionmap Textures/reflection_day.cubdds", "", THEN(!World().GetReflectionMapTexture().IsEmpty())},
        {"E setlut Textures/warm.lut", "", THEN(World().GetLUTTexture() == "Textures/warm.lut")},
        {"E SetWaterHeight -1.5e1", "", THEN(World().mWaterHeight == -15)},
        {"E setwatersurfacecolor 0.1 0.2 0.3 0.5", "", THEN(World().mWaterSurfaceColor.a == 0.5f)},
        {"E setterrainrotation 90", "", THEN(World().mTerrainRotation == 90)},
        {"E setterrainoffset 7 8 9", "", THEN(Describe(World().mTerrainOffset) == "7 8 9")},
        {"E setterrainoffset 7 deep 1e99", "", THEN(Describe(World().mTerrainOffset) == "7 0 0")}, // malformed numbers
        {"E setterrainfilename hills", "", THEN(World().mTerrainDescriptionName == "hills")},
        {"E setterrainfilename two words", "", THEN(World().mTerrainDescriptionName.IsEmpty())},
        {"E setbiomefilename Terrain/landfall.biome", "", THEN(World().GetBiomeDescriptionName() == "Terrain/landfall.biome")},
        {"E setmapduplicatepoint 600 30", "", THEN(Describe(World().mMapDuplicatePoint) == "600 30 0")},
        {"E setusecustomduplicatepoint 1", "", THEN(World().mUseCustomDuplicatePoint)},
        {"E setusecustomduplicatepoint 2", "", THEN(World().mUseCustomDuplicatePoint)},
        {"E setmincameraextent", "", THEN(World().mMinCameraExtent == Editor().GetCamera()->GetWorldPlacement().mPosition)},
        {"E setmaxcameraextent", "", THEN(World().mMaxCameraExtent == World().mMinCameraExtent)},
        {"E setdefaultcameraextents", "", THEN(World().mMinCameraExtent.x == -cMaxFloat && World().mMaxCameraExtent.z == cMaxFloat)},

        // The view.
        {"E togglegrid", "", THEN(!Editor().mShowGrid)},
        {"E togglevoxelwireframe", "", THEN(Editor().mShowVoxelWireframe)},
        {"E toggleroads", "", THEN(!At(3).IsVisible() && At(0).IsVisible())},
        {"E toggleroads", "", THEN(At(3).IsVisible())},
        {"E togglegridlockedselection", "", THEN(Editor().mGridLockedSelection)},
        {"E toggleparticles", "", THEN(!gpParticleSystem->IsVisible())},
        {"E setfilter 6", "", THEN(Editor().mBlockKindFilter == 6)},
        {"E resetgridheight", "", THEN(Editor().mGridHeight == 0)},
        {"E setcameraextentsmode 1", "", THEN(Editor().GetCameraMode() == EditorCameraMode::Gameplay)},
        {"E setcameraextentsmode 7", "", THEN(Editor().GetCameraMode() == EditorCameraMode::Orbit)},

        // The selection.
        {"E requestselectedblockid"},
        {"E deleteselectedblocks 1 0", "worldblockdata noid"},
        {"E addblockgroup nothing", "addblockgrouperror"},
        {"E addselectedblock 4", "", THEN(IsSelected({}))},
        {"E addselectedblock 2", Selected("SpawnBlock"), THEN(At(2).GetName() == "spawn01")},
        {"setgameobjectproperties", dirty, THEN(At(2).GetName() == "entry" && GetPlace(2) == "255 75 15"), rename},
        {"E requestselectedblockid", "selectedblockid 12"},
        {"E centeronselectedblock", "", THEN(ToPixel(At(2).GetPosition()).mX == 640)},
        {"E addselectedblock 0", Selected("MultiBlock"), THEN(IsSelected({2, 0}))},
        {"E randomizeblockrotation", dirty},

        // Groups.
        {"E addblockgroup west", "addblockgroup|" + dirty},
        {"E keyframeblockdeletionconfirmation 1", Selected(""), THEN(IsSelected({}) && World().mBlocks.size() == 4)},
        {"E addselectedblock 1", Selected("BuildableBlock")},
        {"E addblockgroup pads", "addblockgroup|" + dirty},
        {"E selectblockgroup 0 1", Selected("MultiBlock"), THEN(IsSelected({1, 2, 0}))},
        {"E setblockgroupvisibility 0 0", dirty + "|" + Selected("BuildableBlock"), THEN(!At(0).IsVisible() && At(1).IsVisible() && IsSelected({1}))},
        {"E setblockgroupselectable 1 0", dirty + "|" + Selected(""), THEN(!At(1).mSelectable && IsSelected({}))},
        {"E setblockgroupname 1 towers", dirty},
        {"E setblockgroupname 2 nobody"},
        {"E requestblockgroupdata", "blockgroupdata west 0 1|blockgroupdata towers 1 0|blockgroupdatafinished"},
        {"E addselectedblock 3", Selected("RoadBlock")},
        {"E setblockgroupselection 1", dirty, THEN(At(1).mSelectable && !At(3).mSelectable)},
        {"E removeblockgroup 0", dirty + "|" + Selected(""), THEN(At(0).IsVisible() && IsSelected({}) && World().mBlockGroups.size() == 1)},
        {"E selectblockgroup 0 0", Selected("RoadBlock"), THEN(IsSelected({3}))},

        // Keyframes.
        {"E setblocktransformationmode 1", dirty},
        {"E addblocktransformationkeyframe up", "blocktransformationdata up 3.000000 1|" + dirty},
        {"E setblocktransformationevents 1.5,open;3,close;4"},
        {"E forceselectedblocksinkeyframe", dirty, THEN(At(3).mTransforms.at(1).mForceInKeyframe)},
        {"E swapkeyframe -1"},
        {"E addblocktransformationkeyframe down", "blocktransformationdata down 3.000000 1|" + dirty},
        {"E swapkeyframe -1", "swapkeyframes 2 1"},
        {"E modifyblocktransformationtime 2 raised 5", dirty, THEN(At(3).FindBlockTransform("raised") > 0)},
        {"E changeblocktransformationkeyframe 2", "blocktransformevents 1.500000,open;3.000000,close;|" + dirty},
        {"E deleteblocktransformationkeyframe 0"},
        {"E deleteblocktransformationkeyframe 1", "removekeyframeindex 1|" + dirty},
        {"E requestblocktransforminit", "blocktransformationdata Keyframe0 0.000000 0|"
                                        "blocktransformationdata raised 5.000000 0|resetblocktransformationkeyframe"},
        {"E requesteditorblocktransformationdata", HasSubstr("raised 5.000000 0|resetblocktransformationkeyframe")},
        {"E deleteselectedblocks 1 0", Selected("Block"), THEN(World().mBlocks.size() == 4)},
        {"E setblocktransformationmode 0", "resetblocktransformationkeyframe|" + dirty,
         THEN(At(0).mTransforms.size() == 1 && At(3).mTransforms.size() == 2)},

        // Deleting and replacing. Without a display, the question about a block with keyframes is answered with No.
        {"E deleteselectedblocks 3 0 3 77", Dirty({"pad", "gate", "road"}) + "|" + Selected(""), THEN(World().mBlockGroups[0].mBlockIndices[0] == 2)},
        {"E addselectedblock 0", Selected("BuildableBlock")},
        {"setblockbrush 2 1", Dirty({"gate", "road", "floor_2"}), THEN(GetPlace(2) == "135 15 15")},
        {"E savebrush " + brush},
        {"E clearselection", Selected(""), THEN(Editor().GetEditState() == EditorEditState::Select && !Editor().GetBrush().GetAnchor())},
        {"E loadbrush " + brush, Dirty({"gate", "road", "floor_2"}),
         THEN(Editor().GetEditState() == EditorEditState::Brush && Editor().GetBrush().GetAnchor()->GetDescription()->mId == 2)},

        // Files.
        {"E SaveLevel " + level, "", [=] { return std::filesystem::exists(level); }},
        {"E newlevel", Loaded({})},
        {"E loadlevel " + level, "blockdescriptionschanged|" + Loaded({"gate", "road", "floor_2"}),
         THEN(World().mWaterHeight == -15 && !At(1).mSelectable && World().mMaxCameraExtent.x == cMaxFloat)},
        {"setblockbrush 13 0", "", THEN(Editor().GetBrush().GetAnchor()->GetModelDescription() != nullptr)},
        {"E switchtogameplaymode /nowhere/a.vlw", "ERROR: The level could not be saved to /nowhere/a.vlw."},

        // The workshop, whose later replies have a test of their own.
        {"E setworkshoppackagedescription Two gates"},
        {"E setworkshoppackagetitle My First Level", "steam requestuploadpaths"},
        {"E setworkshoppackagetags 2 1", "", THEN(!Editor().mWorkshopPackage.mTagSingleplayer && Editor().mWorkshopPackage.mTagMultiplayer)},
        {"E uploadtoworkshop /nowhere/package " + level, "steam uploadresult 0"},
    };
    // clang-format on
}

// The rows share one game, so an early failure can make later rows fail as well. Look at the first
// one reported.
TEST(EditorCommands, EachHasItsEffectAndItsReplies) {
    Edit([]() -> GameScript {
        co_await PlaceFourBlocks();
        // Any height other than 0 will do: without it, the row for resetgridheight could pass
        // although the command did nothing.
        Editor().mGridHeight = 60;
        // Kept in a local because RunRows holds a reference to it across its waits, and the loop
        // below reads it again.
        const std::vector<Row> rows = GetRows();
        co_await RunRows(rows);

        // Makes a new command fail this test until it has a row in the table.
        for (const KZString& usage : GetEditorCommandUsages()) {
            const std::string_view text = usage.GetView();
            // Cuts the arguments off a usage. The search for a space starts at 14, just past
            // "editorcommand " with its 13 letters and a space, so the sub-command stays part of
            // the name; other commands end at their first space. Where no space follows, the whole
            // text is the name.
            const std::string_view name =
                text.substr(0, text.find(' ', text.starts_with("editorcommand") ? 14 : 0));
            // Compares beginnings, since a row's line goes on with its arguments where the usage
            // name stops.
            EXPECT_TRUE(std::ranges::any_of(
                rows, [&](const Row& row) { return KZString(GetLine(row).c_str()).StartsWith(name, true); }))
                << name << " has no row";
        }
    });
}

TEST(EditorCommands, MalformedOnesAssertAndChangeNothing) {
    Edit([]() -> GameScript {
        co_await PlaceFourBlocks();
        // Sets up the duplicate: the same command is among the cases below and must then be
        // refused because "up" exists already.
        co_await Do("addblocktransformationkeyframe up");
        // The reply to this selection brings the gate's record, which the payloads below are made
        // from. It must come before the first ChangeLastRecord.
        co_await Do("addselectedblock 2");
        // Saving makes the history's saved mark part of the test, as a bad command that touched
        // the level could clear it.
        co_await Do("savelevel " + GetPath("level.vlw"));
        // A whole and valid record with a new name. DescribeLevel prints the names of spawn
        // blocks, so if a damaged copy were applied after all, the snapshot would show it.
        const std::vector<u8> sound =
            ChangeLastRecord<SpawnBlockEditorProperties>([](auto& r) { r.mName = "x"; });
        // Starts from the last received record again at each call, so a payload differs from a
        // good one in just the field that its case spoils. The base class is enough for the fields
        // changed here.
        const auto change = [](auto function) { return ChangeLastRecord<BlockEditorProperties>(function); };
        // A good record with one byte too many, which must be refused and not read with the rest
        // ignored.
        std::vector<u8> tooLong = sound;
        tooLong.push_back(0);

        // The assertion is a part of the expected log text, not the whole message.
        struct Case {
            const char* mLine;
            const char* mAssertion;
            std::vector<u8> mPayload = {};
        };
        // The payload cases cover a record of another class, a surplus byte, a coordinate far
        // outside the grid, a rotation that is not a number, and a handle to no living object.
        std::vector<Case> cases = {
            {"editorcommand", "Editor received bad sub-command:"},
            {"editorcommand dance now", "Editor received bad sub-command: dance now"},
            {"editorcommand savelevel", "Editor received bad sub-command: savelevel"},
            {"editorcommand newlevel 1", "bad sub-command"},
            {"editorcommand setskybox sideways 1 2 3", "bad sub-command"},
            {"editorcommand setskybox Textures/sky_dax.png", "not a texture of the right kind"},
            {"editorcommand setreflectionmap Textures/sky_day.png", "not a texture of the right kind"},
            {"editorcommand setlut Blocks/pad.block", "not a texture of the right kind"},
            {"editorcommand setbiomefilename Terrain/landfal.biome", "no biome Terrain/landfal.biome"},
            {"editorcommand deleteselectedblocks 1 first", "bad sub-command"},
            {"editorcommand addblocktransformationkeyframe up", "already"},
            {"editorcommand modifyblocktransformationtime 0 root 1", "cannot be renamed"},
            {"editorcommand setblocktransformationevents soon,open", "not a time"},
            {"setblockbrush 1", "Invalid parameters for command: setblockbrush"},
            {"setblockbrush 9999 1", "no block with the id"},
            {"requestblockdescription", "Invalid parameters for command: requestblockdescription"},
            {"setgameworldfogsettings", "not a whole KZGBufferFogSettings", sound},
            {"setgameobjectproperties", "not a whole", tooLong},
            {"setgameobjectproperties", "out of range",
             change([](auto& r) { r.mGridCoordinates.x = 1 << 30; })},
            {"setgameobjectproperties", "not a whole", change([](auto& r) { r.mRotation.x = NAN; })},
            {"setgameobjectproperties", "is gone",
             change([](auto& r) { r.mMsgTgtHandles.push_back(0x7654321); })},
        };
        // Adds the valid record cut off after 1, 8, 15 and so on bytes. It starts at 1 because an
        // empty payload is a different case: the editor then does not take the command at all, as
        // checked at the end.
        for (std::size_t size = 1; size < sound.size(); size += 7)
            cases.push_back(
                {"setgameobjectproperties", "not a whole", {sound.begin(), sound.begin() + size}});

        // The history count is included because a refused command must not leave an undo step
        // either. DescribeLevel also checks the block indices and the voxel map whenever it is
        // called, so these are checked again after each case.
        const auto getState = [] {
            return std::tuple(DescribeLevel(), GetSelected(), Editor().GetHistory().GetCount(),
                              Editor().GetHistory().IsSaved(), Editor().GetEditState(), World().mWaterHeight,
                              Describe(World().mTerrainOffset), World().GetSkyboxTexture(),
                              World().GetReflectionMapTexture(), World().GetLUTTexture(),
                              World().GetBiomeDescriptionName());
        };
        const auto before = getState();
        // Clears the replies to the setup commands, as the cases expect none.
        TakeReplies();
        LogLines log;
        for (const Case& bad : cases) {
            {
                // The inner braces end this object's life right after Send, before the script
                // waits, so it does not span the frames that follow.
                const ExpectedAssertions expected;
                // True even for a malformed command: the editor recognises it as its own and then
                // refuses it.
                EXPECT_TRUE(Send(bad.mLine, bad.mPayload)) << bad.mLine;
            }
            co_await Settled();
            EXPECT_THAT(log.Take(), HasSubstr(bad.mAssertion)) << bad.mLine;
            EXPECT_EQ(TakeReplies(), "") << bad.mLine;
            // Compares with the state before the first case, so one command that does change
            // something makes the later cases fail too.
            EXPECT_EQ(getState(), before) << bad.mLine;
        }
        // Neither command is taken as the editor's own: the first lacks its payload, and the
        // second differs in case. Sub-commands are more lenient, as the table's "SetWaterHeight"
        // shows.
        EXPECT_FALSE(Send("setgameobjectproperties"));
        EXPECT_FALSE(Send("SetBlockBrush 1 0"));
    });
}

TEST(EditorCommands, FindsAThumbnailInAPack) {
    Edit([]() -> GameScript {
        // The table's row for the same command finds "compiled" and a path ending in "pngbin";
        // once this pack is mounted, the answer must be "packed" and the plain name.
        WritePack(GetPath("thumbnails"), {{"a.png", "a", 1, 1}});
        gpAssetManager->MountPackFiles(GetPath("").c_str(), false);
        Send("requestblockthumbnaillocation a.png");
        // Read straight after Send without a wait, so the reply has to be given while the command
        // is handled.
        EXPECT_THAT(TakeReplies(), MatchesRegex(R"(blockthumbnaillocation\|a.png\|packed\|/[^\\]+/a.png)"));
        // There is no co_await in this script, and this statement is what makes the lambda a
        // coroutine.
        co_return;
    });
}

TEST(EditorCommands, PublishesAPackageOnceItsFilesAreStored) {
    Edit([]() -> GameScript {
        // The stream is a temporary that closes at the end of the statement, so the file is
        // complete before the upload reads it.
        std::ofstream(GetPath("Level01")) << "package";
        std::ofstream(GetPath("Level01.png")) << "picture";
        // Goes through the whole upload twice, with a picture and with "none" in its place, and
        // expects the same replies both times.
        for (const std::string& image : {GetPath("Level01.png"), std::string("none")}) {
            co_await Do("setworkshoppackagetitle My First Level");
            co_await Do("setworkshoppackagedescription Two gates");
            co_await Do("setworkshoppackagetags 1 0");
            co_await Do("uploadtoworkshop " + GetPath("Level01") + " " + image);
            // Stops at a failure, which ends in " 0", as well as at the final success, so a failed
            // upload shows up in the comparison below instead of being waited on. "steam
            // uploadresult 1" is a step on the way and does not end the wait.
            co_await Until([] { return gReplies.ends_with(" 0") || gReplies.ends_with("publishresult 1"); });
            EXPECT_EQ(TakeReplies(), "steam requestuploadpaths|steam uploadresult 1|steam publishresult 1");
        }

        // The result of somebody else's upload is ignored, and the first failure of our own ends it.
        Send("editorcommand uploadtoworkshop " + GetPath("Level01") + " none");
        // "other" belongs to a different upload. The next two both differ in case from "Level01",
        // so the match must ignore case, and the single "uploadresult 0" expected below shows that
        // the second failure is passed over.
        for (const char* name : {"other", "LEVEL01", "level01"})
            KZPost<MessageType::CloudUploadFail>(cNoHandle, cSubscribers, KZString(name), u64{0});
        // Its reply marks the end of the sequence: anything sent for the failures must stand
        // before it. The script does not wait between the upload command and the check, so these
        // replies are made within the calls themselves.
        KZPost<MessageType::BlockDescriptionsChanged>(cNoHandle, Editor().GetHandle());
        EXPECT_EQ(TakeReplies(), "steam uploadresult 0|blockdescriptionschanged");
    });
}

} // namespace
