/*
 * Checks which screens hear an input, in which order, and whether the game hears it afterwards.
 * The test screens and the root movie do nothing but write to a shared log, sHeard, and say
 * whether they have handled the event. A test adds screens to named layers, simulates input, lets
 * Play run the devices and then the layers, and compares the log. What reaches the game shows up
 * in the reports that Play returns.
 */
#include "engine/deviceio/kzinputlayermanager.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/ui/kzuimanagerscaleform.h"
#include "tests/engine/deviceio/inputworld.h"
#include "tests/reports.h"

using testing::HasSubstr;
using testing::Not;

namespace {

constexpr const char* cGameHears = "before Application Mode set"; // there is no mode in these tests

std::string sHeard; // the events of all screens and the root movie, in order

// Writes down each event it is offered and handles just the kind named in mTakes; with the initial
// 0 it handles none.
class Screen : public KZUISceneScaleform {
public:
    explicit Screen(const char* name) { mFilePath = name; }
    bool IsVisible() const override { return mIsVisible; }
    bool IsForPlayer(u32 players) const override { return players & mPlayers; }
    bool HandleNavigation(u32 direction, bool isDown) override { return Hear('n', direction, isDown); }
    bool HandleClick(u32 button, bool isDown) override { return Hear('c', button, isDown); }
    bool HandleButton(u32 code, bool isDown) override { return Hear('b', code, isDown); }

    bool mIsVisible = true;
    // A bit mask of players: 3 stands for the first two, 2 for the second alone.
    u32 mPlayers = 3;
    char mTakes = 0; // the kind of event that the screen handles

private:
    // Logs name, kind, code and direction: "sb30v " means that screen s was offered button 30
    // going down, and "^" marks a release. The result tells the caller whether to stop asking
    // others.
    bool Hear(char kind, u32 what, bool isDown) {
        sHeard += std::string(GetFilePath().GetView()) + kind + std::to_string(what) + (isDown ? "v " : "^ ");
        return kind == mTakes;
    }
};

class RootMovie : public KZUIManagerScaleform {
public:
    bool IsTyping() const override { return mIsTyping; }
    void StopTyping() override { mIsTyping = false; }
    bool SendClickToLayer(u32 /*button*/, const KZString& layer, bool isDown) override {
        if (layer == mClickedLayer)
            sHeard += isDown ? "clicked " : "released ";
        // A release is logged but never counts as handled, even in the matching layer.
        return layer == mClickedLayer && isDown;
    }
    KZString mClickedLayer;
    bool mIsTyping = false;
};

class Layers : public InputWorld {
protected:
    Layers() {
        // The log is a global and would otherwise still hold the events of the previous test.
        sHeard.clear();
        gpUIManager = &mRootMovie;
        gpInputLayerManager = &mLayers;
        gpUserManager->CreateUser()->mDevices = cKeyboardDevice | cMouseDevice;
    }
    ~Layers() override {
        // This runs before the members are destroyed, so the globals never point at a dead manager
        // or movie.
        gpInputLayerManager = nullptr;
        gpUIManager = nullptr;
    }

    // Processes the input and returns what was logged meanwhile.
    std::string Play() {
        // The devices have to be read before the layers are updated, or the layers would work on
        // the input of the previous frame.
        return ReportsOf([&] {
            Frame();
            mLayers.Update(0.1f);
        });
    }
    // Press and release happen in one frame, and the layers still get both.
    std::string Tap(u8 key) {
        mInput.SetKey(key, true);
        mInput.SetKey(key, false);
        return Play();
    }

    RootMovie mRootMovie;
    KZInputLayerManager mLayers;
};

// Shows for each layer what its screens are offered and whether the game hears the press too. A
// left click is offered first as click 0 and then as button 262, hence "sc0v sb262v " for a layer
// that hears both.
TEST_F(Layers, LetTheGameHearOrNot) {
    constexpr struct {
        const char* mLayer;
        bool mHearsButtons, mHearsClicks, mIsPassed;
    } cCases[] = {
        {"Debug", true, false, true},
        {"FullScreen", true, true, false},
        {"Overlay", true, false, true},
        {"System", true, true, false},
        {"SystemBackground", true, true, true},
        {"UIOverlay", true, true, false},
        {"UITooltip", false, false, true},
        {"UI", true, true, true},
        {"HUD", true, false, true},
        {"Tooltip", false, false, true},
        {"none", false, false, true},
    };
    for (const auto& layer : cCases) {
        SCOPED_TRACE(layer.mLayer);
        Screen screen("s");
        mLayers.AddListener(&screen, layer.mLayer);
        sHeard.clear();
        mInput.SetMouseButton(0, true);
        EXPECT_EQ(Play().find(cGameHears) != std::string::npos, layer.mIsPassed);
        EXPECT_EQ(sHeard,
                  std::string(layer.mHearsClicks ? "sc0v " : "") + (layer.mHearsButtons ? "sb262v " : ""));

        // A hidden screen hears nothing and holds nothing back, even in a layer such as FullScreen
        // that otherwise keeps input from the game.
        screen.mIsVisible = false;
        sHeard.clear();
        mInput.SetMouseButton(0, false);
        EXPECT_THAT(Play(), HasSubstr(cGameHears));
        EXPECT_EQ(sHeard, "");
        // The screen lives on the stack of this loop and must be taken out before it dies.
        mLayers.RemoveListener(&screen);
        Tap(Keyboard_A); // so that the next press does not count as the second one of a double press
    }
}

// A frame of these tests counts as 0.05 s.
TEST_F(Layers, KeepTheSecondPressOfADoublePressFromTheNextMenu) {
    // Stands for the left mouse button in the mKey column.
    constexpr u8 cMouse = 0;
    // The rows show the limits. A click is still swallowed after 5 frames but heard after 8;
    // Return is swallowed after 2 and heard after 5. Moving the mouse by 20 frees a click but
    // makes no difference to a key. Escape is heard even when quick, and so is a second click if
    // the menu has not changed.
    constexpr struct {
        const char* mTitle;
        u8 mKey;
        u32 mFramesBetween;
        i32 mMouseMotion;
        bool mIsSameMenu, mIsHeard;
    } cCases[] = {
        {"a double click", cMouse, 2, 3, false, false},
        {"a slow double click", cMouse, 5, 3, false, false},
        {"a double press", Keyboard_RETURN, 2, 20, false, false},
        {"two quick presses", Keyboard_RETURN, 5, 0, false, true},
        {"in the same menu", cMouse, 2, 0, true, true},
        {"two clicks", cMouse, 8, 0, false, true},
        {"a click elsewhere", cMouse, 2, 20, false, true},
        {"going back twice", Keyboard_ESC, 2, 0, false, true},
    };
    gpUserManager->CreateUser()->mDevices = 1; // the first gamepad
    for (const auto& row : cCases) {
        SCOPED_TRACE(row.mTitle);
        const auto press = [&] {
            if (row.mKey != cMouse)
                return Tap(row.mKey);
            mInput.SetMouseButton(0, true);
            Play();
            mInput.SetMouseButton(0, false);
            return Play();
        };
        Screen first("f"), second("s");
        mLayers.AddListener(&first, "System");
        mLayers.AddListener(&second, "System");
        second.mIsVisible = false;
        press();
        // Closes the first menu and opens the second. In the same menu, the value is swapped with
        // itself and nothing changes.
        std::swap(first.mIsVisible, row.mIsSameMenu ? first.mIsVisible : second.mIsVisible);
        mInput.MoveMouse(row.mMouseMotion, 0);
        mInput.SetPad(0, {.mButtons = host::window::cPadA}); // The other player presses something in between.
        for (u32 frame = 0; frame < row.mFramesBetween; ++frame)
            Play();
        // Forgets the first press and the other player's button, so that just the second press is
        // judged.
        sHeard.clear();
        press();
        // The letter v occurs only in the mark for a press, so a release that is heard does not
        // count.
        EXPECT_EQ(sHeard.find('v') != std::string::npos, row.mIsHeard) << sHeard;
        // Lets go of the pad, so that the next row begins with a new press.
        mInput.SetPad(0, {});
        mLayers.RemoveListener(&first);
        mLayers.RemoveListener(&second);
        Tap(Keyboard_A);
    }
}

// The HUD screen is added first but never asked, because the UI layer comes before it and handles
// the events. Within a layer, screens are asked in the order in which they were added. The screen
// for player 2 is passed over, since the keyboard belongs to player 1.
TEST_F(Layers, AskScreensInTheirOrder) {
    Screen hud("h"), second("s"), first("f"), other("o");
    other.mPlayers = 2;
    first.mTakes = 'b';
    second.mTakes = 'n';
    mLayers.AddListener(&hud, "HUD");
    mLayers.AddListener(&other, "UI");
    mLayers.AddListener(&first, "UI");
    mLayers.AddListener(&second, "UI");
    Tap(Keyboard_A);
    EXPECT_EQ(sHeard, "fb30v fb30^ ");
    sHeard.clear();
    Tap(Keyboard_UP); // navigation comes before the button
    // The second screen handles the navigation, so no button event follows, neither for the press
    // nor for the release.
    EXPECT_EQ(sHeard, "fn0v sn0v fn0^ sn0^ ");

    KZString layer;
    EXPECT_EQ(mLayers.FindListener("h", &layer), &hud);
    EXPECT_EQ(layer, KZString("HUD"));
    EXPECT_EQ(mLayers.FindListener("x", &layer), nullptr);
    // A failed search also clears the layer name left by the search before it.
    EXPECT_TRUE(layer.IsEmpty());
    EXPECT_TRUE(mLayers.AnyLayerHasListenerForPlayer(2));
}

TEST_F(Layers, LeaveTheKeysToWriters) {
    Screen screen("s");
    mLayers.AddListener(&screen, "HUD");
    mRootMovie.mIsTyping = true;
    Tap(Keyboard_UP);
    // Down stays held while Escape ends the typing. It must not start to navigate at that moment,
    // and its later release is not heard either.
    mInput.SetKey(Keyboard_DOWN, true);
    Play();
    Tap(Keyboard_ESC);
    EXPECT_FALSE(mRootMovie.mIsTyping);
    EXPECT_FALSE(gpInputBindingTable->IsDown(KZBindingId::NavDown)) << "until it is pressed again";
    mInput.SetKey(Keyboard_DOWN, false);
    Play();
    EXPECT_EQ(sHeard, "");
    Tap(Keyboard_UP);
    // The screen does not handle the navigation, so the same key is offered again as button 200.
    EXPECT_EQ(sHeard, "sn0v sb200v sn0^ sb200^ ");
}

// A tap arrives as a message and not through the devices, so the layer manager has to be
// registered and initialized here. It turns the tap into a press and a release; if a layer of the
// movie handles the press, the game does not hear it.
TEST_F(Layers, TurnTapsIntoClicks) {
    gpObjectManager->RegisterMessageTarget(&mLayers, cInputLayerManagerHandle);
    const KZManagerInitParams params;
    mLayers.Initialize(&params);
    const auto tap = [] {
        return ReportsOf([] {
            KZPost<MessageType::TapGesture>(cNoHandle, cSubscribers, KZMessageData_DiscreteGestureEvent());
        });
    };
    mRootMovie.mClickedLayer = "UI";
    EXPECT_THAT(tap(), Not(HasSubstr(cGameHears)));
    EXPECT_EQ(sHeard, "clicked released ");
    mRootMovie.mClickedLayer = "";
    EXPECT_THAT(tap(), HasSubstr(cGameHears));
    mLayers.Shutdown();
}

} // namespace
