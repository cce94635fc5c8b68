#pragma once

// Runs the parts of a test on several copies of the game. Their failures are printed, and fail the test.

#include "engine/networking/kznetworkgame.h"
#include "engine/networking/kzplayers.h"
#include "engine/online/kzonlinemanager.h"
#include "tests/game/ui/screens.h"
#include "tests/ownnetwork.h"
#include "tests/play/networkplay.h"

#include <csignal>

class Copies : public testing::Test {
protected:
    using Script = std::function<GameScript()>;

    // Frames take real time here, as the lobbies' time-outs do.
    void Start(u32 index, Script script, GameOptions options = {}) {
        options.mArguments.push_back("-noflythrough"); // A flight would swallow the first keys.
        mMachines.Start(index, [&] {
            if (mIsSplit && index == 1 && !EnterSecondNetwork())
                return false;
            const int status = RunGame(options, [&]() -> GameScript {
                GameScript running = script();
                co_await UntilInRealTime(900.0f, [&] { return running.Step() || HasFailure(); });
                EXPECT_TRUE(HasFailure() || running.Step()) << "The script has not ended.";
            });
            return status == 0 && !HasFailure();
        });
    }

    // Gives machine 1 a network of its own, which a cable joins to the test's. Neither has a default route.
    bool SplitNetwork() {
        return mIsSplit =
                   system(
                       "ip link add near type veth peer name far && ip address add 10.9.0.1/24 dev near && "
                       "ip link set near up") == 0;
    }

    // The usual limit only ends a test that hangs, so it leaves room for a sanitizer on a busy machine.
    static constexpr f32 cLongEnough = 300.0f;

    static Until Soon(const char* what, std::function<bool()> condition, f32 seconds = cLongEnough) {
        return Until([=, end = std::chrono::steady_clock::now() + std::chrono::duration<f32>(seconds)] {
            const bool isOver = condition();
            if (isOver || std::chrono::steady_clock::now() < end)
                return isOver;
            ADD_FAILURE() << "Waited in vain for " << what << ". The screen shows:\n" << GetShownTexts();
            return true;
        });
    }
    static Until UntilText(const char* text, f32 seconds = cLongEnough) {
        return Soon(
            text, [=] { return GetShownTexts().find(text) != std::string::npos; }, seconds);
    }
    // Waits for the screen, and presses the control with the keys.
    static GameScript Pick(const char* sceneName, const char* label) {
        co_await Soon(sceneName, [=] {
            return RunInMovie(KZFormat("return isShown('%s') && !!findControl('%s');", sceneName, label)
                                  .GetUtf8Ptr())
                .GetBool();
        });
        co_await Choose(Device::Keys, label);
    }
    static GameScript ExpectWorkingMenu() {
        co_await Pick("MainMenu", "$MENU_CREDITS");
        co_await UntilShown("Credits");
        EXPECT_EQ(gpGameSession, nullptr);
        EXPECT_EQ(KZGetNetworkGame()->GetStatus(), KZNetworkGame::Status::Offline);
        EXPECT_EQ(GetNumLobbyMembers(), 0);
        EXPECT_TRUE(IsAuthority());
    }
    // What the game has to tell waits until the players have parted. The keys of these tests are not meant for that.
    static void TakeNotes() {
        KZString note;
        while (gpOnlineManager->TakeTextToShow(&note)) {
        }
    }
    static GameScript ExpectLoss(const char* text) {
        co_await UntilText(text, 30.0f); // Nobody should have to wait longer for a lost player.
        TakeNotes();
        co_await Pick("MessageBox", "$OK");
        co_await UntilGone("MessageBox");
        co_await Frames(3);
    }

    // Each player builds a tower, and both machines must come to show the same.
    GameScript BuildAndCompare();
    GameScript FinishMatch();
    // Takes the cores of one player, or of both (3) at once. Only the host can do that.
    static GameScript LoseAllCores(u32 players);

    Machines mMachines;

private:
    bool EnterSecondNetwork() const;

    bool mIsSplit = false;
};
