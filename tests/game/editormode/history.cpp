// Undo and redo, saving and loading, and the play test.

#include "engine/core/app/kzmain.h"
#include "engine/fileio/kzfile.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "game/core/blocks/spawnblock.h"
#include "host/window/messagebox.h"
#include "host/window/window.h"
#include "tests/game/editormode/editor.h"

#include <atomic>
#include <csignal>
#include <fstream>
#include <random>

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace {

using testing::HasSubstr;

// Joins the text of the level with the selected indices, so one string comparison checks that a
// step of the history brings back the selection as well as the blocks.
std::string DescribeCheckpoint() {
    return DescribeLevel() + testing::PrintToString(GetSelected());
}

// Reads the bytes unchanged in binary mode. A file that cannot be opened gives an empty string,
// because the first iterator then already equals the end.
std::string ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Returns whether the edit was one of groups.
bool EditAtRandom(std::mt19937& random) {
    EditorMode& editor = Editor();
    // Gives a number from 0 to limit - 1. The maximum keeps the remainder from dividing by zero:
    // with no block groups the limit counts as 1 and the result is 0.
    const auto below = [&](std::size_t limit) {
        return static_cast<i32>(random() % std::max<std::size_t>(limit, 1));
    };
    // Draws with replacement, so a count of 3 may hit the same block twice and select fewer. An
    // empty list leaves nothing selected.
    const auto select = [&](const auto& blocks, i32 count) {
        editor.ClearSelection();
        while (count-- > 0 && !blocks.empty())
            editor.AddToSelection(blocks[below(blocks.size())]->mEditorIndex);
    };
    constexpr u32 cTypes[] = {cFloor, cWideFloor, cPad, cGate, cHousing, cRoad};
    // x and y lie between -20 and 19. The cases below reuse them as offsets and conditions, so no
    // further draws are needed there.
    const i32 x = below(40) - 20, y = below(40) - 20, kind = below(14);
    const u32 type = cTypes[below(std::size(cTypes))], group = below(World().mBlockGroups.size());
    select(World().mBlocks, 1 + below(3));
    // clang-format off
    switch (kind) {
        case 0: Place(type, x, y); break;
        case 1: case 2: Place(cRoad, x, y, true); break;
        // The remainders keep their sign, so a move goes one cell along the first axis, -2 to 2
        // along the second and -1 to 1 along the third.
        case 3: editor.MoveSelection({1.0f, static_cast<f32>(y % 3), static_cast<f32>(x % 2)}); break;
        case 4: editor.RotateSelectionAboutVertical(90.0f); break;
        case 5: editor.DeleteSelectedBlocks(true); break;
        case 6: editor.ReplaceSelectedBlocks(type); break;
        case 7: case 8:
            // x exceeds -12 in 31 of its 40 values, so the road tool mostly gets two draws and
            // otherwise one road. The two draws may also be the same road.
            select(World().mRoadBlocks, 1 + (x > -12));
            editor.ApplyRoadTool();
            break;
        case 9: case 10:
            // Kinds 9 and 10 differ in this flag alone, so both ways of taking a selection go
            // through the same move, turn and stamp.
            editor.TakeSelectionIntoBrush(kind == 9);
            editor.GetBrush().MoveTo(CellCentre({x, y, 0}), 30, false);
            editor.RotateBrushQuarterTurn();
            // An empty selection can leave the brush without an anchor, hence the test. The tilt
            // happens for y from 11 to 19, so most stamps stay upright.
            if (Block* anchor = editor.GetBrush().GetAnchor(); anchor && y > 10)
                TiltBlock(anchor, GetRotation(KZVector3::cUnitX, 15.0f));
            editor.StampBrush(false);
            editor.SetEditState(EditorEditState::Select);
            break;
        case 11: editor.AddBlockGroup(KZFormat("group%d", x)); break;
        // With no groups the index is 0, so removing a group and setting its flag are also tried
        // on an empty list.
        case 12: editor.RemoveBlockGroup(group); break;
        default: editor.SetBlockGroupFlag(group, &BlockGroup::mVisible, x > 0);
    }
    // clang-format on
    return kind >= 11;
}

// The vector is a model of the editor's history: each entry describes one expected state and
// current is the place in it. Each undo, redo and edit is applied to both, and the two are
// compared after it.
TEST(EditorHistory, UndoAndRedoRestoreEveryCheckpointOfRandomEdits) {
    Edit([]() -> GameScript {
        for (u32 seed = 1; seed <= 4; ++seed) {
            co_await Do("newlevel");
            std::mt19937 random(seed);
            // Entry 0 is the empty level, so current equals the number of steps that can still be
            // undone.
            std::vector<std::string> checkpoints = {DescribeCheckpoint()};
            std::size_t current = 0;
            for (u32 step = 0; step < 150 && !testing::Test::HasFailure(); ++step) {
                // About one step in five walks through the history instead of editing.
                if (random() % 5 == 0) {
                    // The target lies between 5 back and 3 ahead: from 7 it is 2 to 10, then cut
                    // to the entries that exist. The sum becomes signed before 5 is taken off,
                    // since an unsigned 2 - 5 would wrap round instead of being raised to 0.
                    const std::size_t target =
                        std::min<std::size_t>(std::max<i64>(static_cast<i64>(current + random() % 9) - 5, 0),
                                              checkpoints.size() - 1);
                    while (current != target) {
                        // The comma operators move the model's index together with the editor, one
                        // step at a time, so each state on the way is compared and not just the
                        // target.
                        current < target ? (Editor().Redo(), ++current) : (Editor().Undo(), --current);
                        EXPECT_EQ(DescribeCheckpoint(), checkpoints[current]) << seed << ", step " << step;
                        // Waits for no frame or for one, so steps follow each other both directly
                        // and with the editor running in between.
                        co_await Frames(random() % 2);
                    }
                    continue;
                }
                // Leaves out the selection, which EditAtRandom changes even when the edit itself
                // does nothing.
                const std::string before = DescribeLevel();
                const bool isGroupEdit = EditAtRandom(random);
                // Must be read before Settled, which waits until the editor has dealt with the
                // request.
                const bool wantsCheckpoint = Editor().IsBusy();
                co_await Settled();
                if (wantsCheckpoint) {
                    // A block edit adds an entry and a group edit replaces the current one; both
                    // drop what could be redone. At 3 of 6 entries, a block edit keeps 0 to 3 and
                    // writes entry 4, while a group edit keeps 0 to 2 and writes entry 3 anew.
                    current += !isGroupEdit;
                    checkpoints.resize(current);
                    checkpoints.push_back(DescribeCheckpoint());
                } else {
                    EXPECT_EQ(DescribeLevel(), before) << seed << ", step " << step;
                }
            }

            // To both ends, and beyond them.
            for (std::size_t i = 0; i < checkpoints.size(); ++i)
                Editor().Redo();
            // The loop above asks for at least one redo too many, even from entry 0. The surplus
            // must do nothing, or this walk back would be out of step from its first comparison.
            for (std::size_t i = checkpoints.size() - 1; i > 0; --i) {
                Editor().Undo();
                EXPECT_EQ(DescribeCheckpoint(), checkpoints[i - 1]) << seed << ", checkpoint " << i - 1;
                co_await Frames(1);
            }
            Editor().Undo();
            EXPECT_EQ(DescribeCheckpoint(), checkpoints[0]);
            // Keeps the test from passing when nearly all edits of a seed had no effect.
            EXPECT_GT(checkpoints.size(), 20u);
        }
    });
}

TEST(EditorHistory, AStampTakesAlongTheChangesThatMadeNoStep) {
    Edit([]() -> GameScript {
        // Going back and forth puts the level through its stored states, so a change that none of
        // them took along would be lost here.
        const auto stampAndComeBack = [](i32 x) {
            Place(cFloor, x, 4);
            Editor().Undo();
            Editor().Redo();
        };
        Place(cGate, 0, 0);
        co_await PointAt(0, 0);
        co_await Do("setwaterheight 7");
        stampAndComeBack(0);
        EXPECT_EQ(World().mWaterHeight, 7.0f);
        Select({0});
        co_await Press(KZInputCode::Keyboard_PERIOD);
        stampAndComeBack(1);
        // The key moved the gate from -1, its state at rest, to the first animation.
        EXPECT_EQ(World().mBlocks[0]->GetAnimationIndex(), 0);
    });
}

TEST(EditorHistory, AStampThatTheLevelCannotHoldIsReportedAndIsNoStep) {
    Edit([]() -> GameScript {
        // Sixteen edges across the whole map are just too long.
        for (i32 i = 0; i <= 16; ++i) {
            EXPECT_THAT(TakeReplies(), testing::Not(HasSubstr("ERROR")));
            // The roads alternate between the two sides, so each edge spans 1300 cells. The
            // seventeenth road makes the sixteenth edge and is the one refused.
            Place(cRoad, i % 2 ? 650 : -650, 4 * i, true);
            // Takes the checkpoint at once instead of waiting for a frame, so each road is a step
            // of its own and its error is ready for the next check.
            Editor().TakeRequestedCheckpoint();
        }
        EXPECT_EQ(TakeReplies(), "ERROR: The level cannot be stored: its roads are not sound.");
        // Index 0 is the empty level, so 16 stands for the sixteen roads that were accepted. One
        // undo from there leaves 15.
        EXPECT_EQ(Editor().GetHistory().GetIndex(), 16);
        Editor().Undo();
        EXPECT_EQ(World().mBlocks.size(), 15u);
        // Makes the lambda a coroutine, since nothing in it is awaited.
        co_return;
    });
}

TEST(EditorHistory, ACheckpointGrowsWithTheLevel) {
    Edit([]() -> GameScript {
        Place(cFloor, 0, 0);
        for (i32 doubling = 0; Editor().GetHistory().Write().size() < 5'000'000; ++doubling) {
            Editor().InvertSelection();
            const KZVector3 first = World().mBlocks[0]->GetPosition();
            Editor().TakeSelectionIntoBrush(false);
            // The copies double a square without overlapping: the shifts are 1 cell along each of
            // two axes, then 2 along each, then 4. Four rounds turn one floor into 4 by 4.
            const KZVector3 shift = cAxes[doubling % 2] * (cVoxelSize * static_cast<f32>(1 << doubling / 2));
            Editor().GetBrush().MoveTo(first + shift, 30, false);
            Editor().StampBrush(false);
            Editor().SetEditState(EditorEditState::Select);
        }
        // Lets the checkpoint of the finished level be taken before everything is deleted, so that
        // the undo has this state to return to.
        co_await Settled();
        const std::size_t count = World().mBlocks.size();
        Editor().InvertSelection();
        Editor().DeleteSelectedBlocks(false);
        EXPECT_TRUE(World().mBlocks.empty());
        Editor().Undo();
        EXPECT_EQ(World().mBlocks.size(), count);
    });
}

TEST(EditorFiles, AFailedSaveOrLoadSaysSoAndLosesNothing) {
    Edit([]() -> GameScript {
        const std::string path = GetPath("level.vlw");
        Place(cGate, 0, 0);
        co_await Do("savelevel " + path);
        const std::string saved = ReadFile(path);
        for (i32 x = 0; x < 400; ++x)
            Place(cFloor, x, 4);
        co_await Settled();
        TakeReplies();

        // The disk fills up halfway through the file.
        rlimit limit{};
        getrlimit(RLIMIT_FSIZE, &limit);
        // The limit leaves room for twice the first save, which 400 more floors exceed. Keeping
        // the hard limit allows the soft one to be raised again afterwards.
        const rlimit small = {saved.size() * 2, limit.rlim_max};
        // By default this signal ends the process. Ignored, it lets the write fail with an error
        // that the editor can report.
        std::signal(SIGXFSZ, SIG_IGN);
        setrlimit(RLIMIT_FSIZE, &small);
        co_await Do("switchtogameplaymode " + path);
        // The limit holds for the whole process, so it is lifted before anything else is written.
        setrlimit(RLIMIT_FSIZE, &limit);
        EXPECT_EQ(TakeReplies(), "ERROR: The level could not be saved to " + path + ".");
        EXPECT_EQ(ReadFile(path), saved);

        // The temporary stream closes at the end of this statement, so the half file is complete
        // on disk before it is loaded.
        std::ofstream(GetPath("cut.vlw")) << saved.substr(0, saved.size() / 2);
        const std::string level = DescribeLevel();
        for (const char* name : {"cut.vlw", "missing.vlw"}) {
            const ExpectedAssertions byTheReader;
            co_await Do("loadlevel " + GetPath(name));
            EXPECT_THAT(TakeReplies(), HasSubstr("could not be loaded"));
            EXPECT_EQ(DescribeLevel(), level);
            co_await Do("loadbrush " + GetPath(name));
            EXPECT_THAT(TakeReplies(), HasSubstr("ERROR: The brush could not be loaded"));
        }
        // Index 1 is the level with the gate alone. Reaching it shows that the failed loads left
        // the history usable as well.
        while (Editor().GetHistory().GetIndex() > 1)
            Editor().Undo();
        EXPECT_EQ(World().mBlocks.size(), 1u);

        // A new level has no file, whichever was open before.
        co_await Do("loadlevel " + path);
        co_await Do("newlevel");
        TakeReplies();
        // The path names a real file, but the empty level must neither be played from it nor
        // written over it.
        co_await Do("switchtogameplaymode " + path);
        EXPECT_THAT(TakeReplies(), HasSubstr("ERROR: The level is empty"));
        EXPECT_EQ(ReadFile(path), saved);

        // The numbers of spawn points go on from those in the file.
        for (u32 round = 0; round < 2; ++round) {
            // The file holds one gate, so the next is number 2. The second round loads again over
            // the added gate and must not count on to 3.
            co_await Do("loadlevel " + path);
            EXPECT_EQ(Place(cGate, 4, 0)->GetName(), "spawn02");
        }
    });
}

TEST(EditorFiles, ClosingAsksAboutUnsavedChangesAndASignalKeepsThem) {
    using namespace host::window;
    // Lives outside both sessions, because the second one loads what the first one left behind.
    const TemporaryFolder folder;
    const std::string path = folder / "level.vlw", kept = folder / "level0001.vlw~";
    std::atomic<u32> numQuestions = 0;
    std::atomic<Answer> answer = Answer::No;
    SetShowBox([&](const char*, const char*, Buttons) {
        EXPECT_TRUE(std::filesystem::exists(kept)); // A signal ends the program at once now.
        ++numQuestions;
        return answer.load();
    });
    // Hands the message straight to the window procedure and returns the wait, which the caller
    // has to await for the game to react.
    const auto closeWindow = [] {
        MainWindowProc({cDestroy, 0, 0, {}});
        return Frames(3);
    };

    std::string level;
    Edit([&]() -> GameScript {
        EXPECT_TRUE(Editor().MayClose());
        Place(cGate, 0, 0);
        co_await Do("savelevel " + path);
        co_await Do("requestgameworldproperties");
        Select({0});
        Place(cPad, 4, 0);
        // Asking for properties, selecting, and placing a block that is then undone leave nothing
        // unsaved, so no question may come up.
        Editor().Undo();
        EXPECT_TRUE(Editor().MayClose());
        EXPECT_EQ(numQuestions, 0u);

        // The water height makes no step in the history but still counts as an unsaved change.
        co_await Do("setwaterheight 7");
        co_await closeWindow();
        EXPECT_EQ(numQuestions, 1u);
        Place(cPad, 4, 0);
        co_await closeWindow();
        EXPECT_EQ(numQuestions, 2u);
        EXPECT_FALSE(gpGameManager->IsQuitRequested());
        // The answer No kept the game running twice. Yes lets it close and removes the kept copy.
        answer = Answer::Yes;
        EXPECT_TRUE(Editor().MayClose());
        EXPECT_FALSE(std::filesystem::exists(kept));
        // A change after that answer, so the copy has to be written anew when the session ends.
        Place(cHousing, 8, 0);
        level = DescribeLevel();
    }); // The game now ends as it does after a signal.

    Edit([&]() -> GameScript {
        co_await Do("loadlevel " + kept);
        EXPECT_EQ(DescribeLevel(), level);
        EXPECT_EQ(World().mWaterHeight, 7.0f);
        co_await Do("loadlevel " + path);
        // The file itself still has just the gate, since the later changes went to the copy beside
        // it.
        EXPECT_EQ(World().mBlocks.size(), 1u);
        EXPECT_TRUE(Editor().MayClose());
        EXPECT_EQ(numQuestions, 3u);

        // Nothing can be written beside a file with such a name.
        const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
        co_await Do("loadlevel /proc/self/fd/" + std::to_string(file));
        Place(cPad, 4, 0);
        EXPECT_TRUE(KZFile::Exists(Editor().KeepUnsavedLevel()));
        close(file);
    });
}

TEST(EditorFiles, ALookAtAKeyframeChangesNothingAndNoUndoRestoresItsEventsOrOrder) {
    Edit([]() -> GameScript {
        Place(cPad, 0, 0);
        co_await Do("addblocktransformationkeyframe up");
        co_await Do("addblocktransformationkeyframe down");
        // The flag says whether the level still counts as saved after a move and its undo. Looking
        // at another mode or keyframe leaves it saved; changed events and a swapped order stay
        // behind as unsaved.
        const std::pair<const char*, bool> cases[] = {{"setblocktransformationmode 1", true},
                                                      {"setblocktransformationmode 0", true},
                                                      {"changeblocktransformationkeyframe 1", true},
                                                      {"setblocktransformationevents 1.5,open", false},
                                                      {"swapkeyframe 1", false}};
        for (const auto& [command, isSaved] : cases) {
            // Saving in each round gives every command a saved level to start from, whatever the
            // one before it changed.
            co_await Do("savelevel " + GetPath("level.vlw"));
            co_await Do(command);
            Select({0});
            Editor().MoveSelection({1, 0, 0});
            Editor().Undo();
            EXPECT_EQ(Editor().GetHistory().IsSaved(), isSaved) << command;
        }
    });
}

TEST(EditorFiles, APlayTestRunsTheKeyframesAndReturnsToTheSameLevel) {
    Edit([]() -> GameScript {
        Place(cGate, -8, 0);
        Place(cRoad, -6, 0);
        Place(cRoad, 0, 0, true);
        Place(cPad, 0, 4);
        co_await Do("setblocktransformationmode 1");
        co_await Do("addblocktransformationkeyframe up");
        Select({3});
        co_await Do("addblockgroup lift");
        Editor().MoveSelection({0, 0, 2});
        // Without this wait both moves could fall into one step, and the undo would take back the
        // first as well.
        co_await Settled();
        Editor().MoveSelection({0, 0, 1});
        Editor().Undo();
        // The pad began at a height of 15 and two cells of 30 make 75. The undone third cell would
        // have given 105.
        EXPECT_EQ(GetPlace(3), "15 135 75"); // An undo stays in the keyframe.
        co_await Do("changeblocktransformationkeyframe 0");
        EXPECT_EQ(GetPlace(3), "15 135 15");

        const std::string path = GetPath("level.vlw");
        co_await Do("savelevel " + path);
        const std::string level = DescribeLevel();
        // A leftover choice of mission, which the switch to the play test has to clear.
        gpGameUI->mSelections.mMissionId = "Landfall";
        // The second round shows that the level can be played again after coming back.
        for (u32 round = 0; round < 2; ++round) {
            co_await Do("toggleparticles");
            Send("editorcommand switchtogameplaymode " + path);
            co_await PassLoadingScreen();
            EXPECT_EQ(gpGameUI->GetSelectedMissionId(), ""); // which the loading screen names
            EXPECT_TRUE(gpParticleSystem->IsVisible());
            EXPECT_FALSE(Send("editorcommand newlevel"));
            // The pad has to travel from 15 to the 75 of its second keyframe by itself. The exact
            // comparison holds once it has arrived there.
            co_await Within(15.0f, "the pad to rise", [] {
                return GetGameplayMode().GetWorld()->mBuildableBlocks.at(0)->GetPosition().z == 75.0f;
            });
            EXPECT_TRUE(GetGameplayMode().HandleEditorCommand({"switchtoeditormode", path.c_str()}));
            co_await Settled();
            EXPECT_EQ(DescribeLevel(), level);
        }
    });
}

} // namespace
