#pragma once

// Runs the whole game in this process, without a display and as fast as it can, under the control of a script.
// Every frame counts as one fixed step. The script is a coroutine that runs at the start of the Update job:
//     RunGame({}, []() -> GameScript {
//         co_await StartMission(cLandfall);
//         co_await Until([] { return GetMissionTime() > 10.0f; });
//     });
// The game ends with the script. Do not write a struct in braces or a condition with ? and : inside a co_await
// expression: GCC 12 destroys what they make twice. Give the struct a name first.

#include "engine/messages/kzmessagetarget.h"

#include <coroutine>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

class GameplayMode;

constexpr f32 cFrameTime = 0.03f;

// Suspends a script until the condition holds. It is tested at once, and then in every frame.
class Until {
public:
    explicit Until(std::function<bool()> condition) : mCondition(std::move(condition)) {}

    bool await_ready() const { return mCondition(); }
    template <class Promise>
    void await_suspend(std::coroutine_handle<Promise> script) {
        script.promise().mCondition = &mCondition;
    }
    void await_resume() const {}

private:
    std::function<bool()> mCondition;
};

inline Until Frames(u32 count) {
    return Until([count]() mutable { return count-- == 0; });
}

class GameScript {
public:
    struct promise_type {
        GameScript get_return_object() { return GameScript(*this); }
        std::suspend_always initial_suspend() { return {}; }
        std::suspend_always final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() { std::terminate(); }

        const std::function<bool()>* mCondition = nullptr;
    };

    GameScript(GameScript&& other) noexcept : mHandle(std::exchange(other.mHandle, {})) {}
    ~GameScript();

    // Runs the script as far as it can go in this frame. Returns true when it has ended.
    bool Step();
    // One script can wait for another.
    Until operator co_await() {
        return Until([this] { return Step(); });
    }

private:
    explicit GameScript(promise_type& promise) : mHandle(decltype(mHandle)::from_promise(promise)) {}

    std::coroutine_handle<promise_type> mHandle;
};

struct GameOptions {
    u32 mSeed = 1;
    std::vector<std::string> mArguments = {}; // of the game
    bool mHasSound = false;                   // Sounds play in real time, so the game cannot be repeated.
    bool mUsesDisplay = false;                // opens a window on the display that DISPLAY names
    // Records the sound in the game's own time: each frame appends interleaved stereo at 44,100 Hz.
    std::vector<i16>* mSound = nullptr;
};

// Returns the game's exit status, or this if the game has ended by itself, as it does when the player quits. The script
// starts once everything that the menus need has loaded.
constexpr int cEndedBeforeScript = -1;
int RunGame(const GameOptions& options, const std::function<GameScript()>& script);

// What a player chooses in the menus. Empty texts keep the menus' defaults.
struct MissionChoice {
    std::string mAssetName;
    std::string mDifficulty = {};
    std::string mCommander = {};
    std::vector<u32> mItems = {};
    bool mResume = false;
    bool mIsDownloaded = false; // StartMission then reads the mods, and waits until the menus list it
};

// Asks for the mission as the menus do.
void RequestMission(const MissionChoice& choice);
// Also waits until it is being played, or until loading has failed.
GameScript StartMission(MissionChoice choice);
// Waits for the world, and then does what a key press on the loading screen does.
GameScript PassLoadingScreen();
GameScript LeaveMission();
GameplayMode& GetGameplayMode();
// True while the mission runs, and false while it or a checkpoint loads.
bool IsPlaying();

// Draws the next few frames, and writes the last one as a PNG file. The game's course stays the same.
GameScript SavePicture(std::filesystem::path path);
// Writes the frame that is being drawn as a PNG file, before the next one begins.
void SaveDrawnFrame(const std::filesystem::path& path);

// Calls the function for each message of the types, for as long as the listener lives.
class MessageListener {
public:
    MessageListener(std::initializer_list<MessageType> types, std::function<void(const KZMessage*)> function);
    ~MessageListener();

private:
    class Target;
    KZSafePtr<KZMessageTarget> mTarget;
};
