#include "tests/game/ui/screens.h"

#include "engine/deviceio/kzinputlayermanager.h"
#include "host/movies/movie.h"

#include <chrono>
#include <fstream>

using host::movies::InputEvent;

namespace {

constexpr i32 cSelect = 4;

// Any number of frames may pass while assets load, so only the clock can tell that waiting is in vain.
Until Eventually(const char* what, std::function<bool()> condition) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(3);
    return Until([=] {
        if (condition())
            return true;
        const bool isInVain = std::chrono::steady_clock::now() > end;
        EXPECT_FALSE(isInVain) << "Waited in vain for " << what;
        return isInVain;
    });
}

std::string Call(const char* function, const std::string& argument) {
    return std::string(function) + "('" + argument + "')";
}

// Returns the pixel in the middle of the object that the code yields.
host::movies::Point GetMiddle(const std::string& object) {
    const auto get = [&](const char* axis) {
        return static_cast<f32>(RunInMovie("return num(middleOf(" + object + ")." + axis + ")").GetNumber());
    };
    return gpUIManager->GetRootMovie()->TranslateToScreen({get("x"), get("y")});
}

// Until a press no longer counts as the second one of a double press, which the next menu does not get.
Until UntilNoDoublePress(Device device) {
    constexpr u32 cFirstPad = 1;
    const KZInputEvent select = device == Device::Pad ? KZInputEvent{XboxGamepad_A, cFirstPad}
                                                      : KZInputEvent{Keyboard_RETURN, cKeyboardDevice};
    return Until([=] { return !gpInputLayerManager->IsMeantForLastMenu(select); });
}

Until Navigate(Device device, i32 direction) {
    using namespace host::window;
    constexpr KZInputCode cKeys[] = {Keyboard_UP, Keyboard_DOWN, Keyboard_LARROW, Keyboard_RARROW,
                                     Keyboard_RETURN};
    constexpr u16 cButtons[] = {cPadUp, cPadDown, cPadLeft, cPadRight, cPadA};
    return device == Device::Pad ? PressOnPad(cButtons[direction]) : Press(cKeys[direction]);
}

} // namespace

KZFlashValue RunInMovie(const std::string& code) {
    std::ifstream file(TEST_FOLDER "/../ui/inspect.js");
    const KZFlashValue source = std::string(std::istreambuf_iterator<char>(file), {}) + code;
    KZFlashValue function, result;
    EXPECT_TRUE(gpUIManager->GetRootMovie()->Invoke("Function", {&source, 1}, &function) &&
                function.Call({}, &result))
        << code;
    return result;
}

Until UntilShown(const char* sceneName) {
    return Eventually(sceneName,
                      [=] { return RunInMovie("return " + Call("isShown", sceneName)).GetBool(); });
}

Until UntilGone(const char* sceneName) {
    return Eventually(sceneName,
                      [=] { return RunInMovie("return !" + Call("findScene", sceneName)).GetBool(); });
}

std::string GetShownTexts() {
    return RunInMovie("return findTexts().map(readText).join('\\n');").GetString();
}

GameScript CheckScreen(std::string name) {
    co_await Frames(15);
    if (const char* folder = getenv("KZ_PICTURES"))
        co_await SavePicture(std::filesystem::path(folder) / (name + ".png"));
    EXPECT_EQ(RunInMovie("return findFaults();").GetString(), "") << name;
    EXPECT_EQ(RunInMovie("return findDeadEnds();").GetString(), "") << name;
}

void PointAt(const std::string& object, f32 aside) {
    const host::movies::Point pixel = GetMiddle(object);
    gpUIManager->GetRootMovie()->HandleEvent({InputEvent::MouseMove, pixel.x + aside, pixel.y});
}

// Without a display there is no cursor, so this does what the window and the input layers do with a click.
Until ClickOn(const std::string& control) {
    const host::movies::Point pixel = GetMiddle(control);
    PointAt(control, -9.0f);
    PointAt(control);
    gpGameUI->CurrentFocusSendPressedEvent(1);
    host::movies::Movie& movie = *gpUIManager->GetRootMovie();
    movie.HandleEvent({InputEvent::MouseDown, pixel.x, pixel.y});
    movie.HandleEvent({InputEvent::MouseUp, pixel.x, pixel.y});
    return Frames(3);
}

// The wheel is bound to the same actions as the arrow keys.
Until TurnWheelOn(const std::string& object) {
    const host::movies::Point pixel = GetMiddle(object);
    gpUIManager->GetRootMovie()->HandleEvent({InputEvent::MouseWheel, pixel.x, pixel.y, -1.0f});
    return Press(Keyboard_DOWN);
}

GameScript Choose(Device device, std::string label) {
    const std::string control = Call("findControl", label);
    if (!RunInMovie("return !!" + control).GetBool()) {
        ADD_FAILURE() << "There is no " << label << " among:\n" << GetShownTexts();
        co_return;
    }
    if (device == Device::Mouse) {
        co_await ClickOn(control);
        co_return;
    }
    i32 direction = 0;
    for (u32 presses = 0; presses < 20 && direction != cSelect; ++presses) {
        direction = RunInMovie("return findWay(" + control + ")").GetInt();
        if (direction == cSelect)
            co_await UntilNoDoublePress(device);
        co_await Navigate(device, direction);
    }
    EXPECT_EQ(direction, cSelect) << "The focus does not reach " << label;
}

Until GoBack(Device device) {
    return device == Device::Pad    ? PressOnPad(host::window::cPadB)
           : device == Device::Keys ? Press(Keyboard_ESC)
                                    : Click(1);
}

void PlayWithoutWarnings(const std::function<GameScript()>& script, std::vector<std::string> arguments) {
    Play(
        [&]() -> GameScript {
            gpLog->AddListener("warnings", [](KZLogCategory category, KZLogLevel level, const char* text) {
                if (category == KZLogCategory::UI &&
                    (level == KZLogLevel::Warning || level == KZLogLevel::Error))
                    ADD_FAILURE() << text;
            });
            // Once a screen has gone wrong, the steps after it would only wait in vain.
            GameScript running = script();
            co_await Until([&] { return running.Step() || testing::Test::HasFailure(); });
            gpLog->RemoveListener("warnings");
        },
        std::move(arguments));
}
