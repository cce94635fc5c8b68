/*
 * Runs the whole game under the control of a script, which is a coroutine that the game's own
 * updates resume. RunGame prepares the environment and the arguments, then starts the game with a
 * ScriptedGame, which steps the script until it is done and then asks the game to quit. A script
 * waits by handing over a condition, which Step tests before it resumes the script. The remaining
 * functions are steps for scripts: they start and leave missions, save pictures and listen to
 * messages. They use the global managers, so they need a running game.
 */
#include "tests/play/gamedriver.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/audio/kzaudiomanagermiles.h"
#include "engine/core/app/kzmain.h"
#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/messages/kzpost.h"
#include "engine/online/kzdownloadablecontent.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/core/descriptions/descriptionassets.h"
#include "game/core/descriptions/loadoutdescription.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/gameclasses.h"
#include "game/gameplaymode/gameplaymode.h"
#include "game/ui/gameui.h"
#include "game/vorlune.h"
#include "host/graphics/image.h"

#include <algorithm>
#include <optional>
#include <thread>

namespace {

// After this time, a mission that was not downloaded fails to load.
constexpr std::chrono::minutes cMaxDownloadTime{5};

// For conditions that depend on the disk. Sleeping leaves the processor to the jobs that load.
Until UntilLoaded(std::function<bool()> condition) {
    // The condition is captured by value, because the parameter has gone by the time it is tested.
    return Until([condition] {
        if (condition())
            return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return false;
    });
}

class ScriptedGame : public Vorlune {
public:
    // The coroutine keeps a reference to the script's function, so that function must live as long
    // as this object.
    ScriptedGame(const GameOptions& options, const std::function<GameScript()>& script)
        : mSeed(options.mSeed), mSound(options.mSound), mScript(Run(script)) {}

    void InitializeSystems(const KZManagerInitParams* params) override {
        Vorlune::InitializeSystems(params);
        // A kiosk starts its mission from there, and everything else needs no main menu.
        gOpenMainMenuOnMenuStart = gpCommandLineArgs->IsSpecified(KZOption::KioskMode);
        gpGameManager->SetFixedSeed(mSeed);
        gpGameManager->SetFixedFrameTime(cFrameTime);
        // The installed mods are only read for a mission of theirs.
        gpOnlineManager->GetDownloadableContent()->mIsEnabled = false;
        gpGraphicsManager->SetDrawingEnabled(false);
        StepInNextUpdate();
    }

    void ShutdownSystems() override {
        // This destroys the script's local objects too. A MessageListener among them still needs
        // the object manager, so it has to happen before the systems shut down.
        mScript.reset(); // It may have been cut short.
        Vorlune::ShutdownSystems();
    }

    bool HasFinished() const { return mHasFinished; }

private:
    static GameScript Run(const std::function<GameScript()>& script) {
        co_await UntilLoaded([] { return gpGameManager->IsLoaded() && gpGameUI && gpGameUI->IsLoaded(); });
        co_await script();
    }

    // Each step registers the next one, so the script moves on until it has finished. After that
    // no further step follows, and the game is asked to quit.
    void StepInNextUpdate() {
        gpGameManager->RunInUpdate([this] {
            if (mSound)
                RecordSound();
            mHasFinished = mScript->Step();
            if (mHasFinished)
                gpGameManager->RequestQuit();
            else
                StepInNextUpdate();
        });
    }

    void RecordSound() {
        // Two channels at 44100 Hz. Adding 0.5 rounds to the nearest whole number, where the cast
        // alone would cut: a frame time of 1/60 s would give 735 samples, so 1470 values, even if
        // the product came out just below 735.
        constexpr size_t cValuesPerFrame = 2 * static_cast<size_t>(44100 * cFrameTime + 0.5f);
        mSound->resize(mSound->size() + cValuesPerFrame);
        static_cast<KZAudioManagerMiles*>(gpAudioManager)->Render(std::span(*mSound).last(cValuesPerFrame));
    }

    u32 mSeed;
    std::vector<i16>* mSound;
    std::optional<GameScript> mScript;
    bool mHasFinished = false;
};

// Returns the mission of the file if the list has it. Two mods may have given their missions one name, so the menus'
// functions, which go by it, would not find the second.
const MissionDescription* FindMission(const KZArray<const MissionDescription*>& missions,
                                      const std::string& assetName) {
    // The list is searched for the very record that the asset holds, by its address, so equal
    // names do no harm.
    KZAssetReference<KZSerializedDataAsset> asset;
    if (gpAssetManager->FindAssetId(assetName.c_str()) != cNoRadId) // Otherwise each attempt would be logged.
        asset.Find(assetName.c_str());
    const auto found = std::ranges::find(missions, GetRecord<MissionDescription>(asset.Get()));
    return found != missions.end() ? *found : nullptr;
}

void WriteBackBuffer(void* path, void* /*unused*/) {
    using namespace host::graphics;
    const TextureRef& texture = gpGraphicsDevice->GetBackBuffer()->GetTexture();
    std::vector<u8> pixels = gpGraphicsDevice->GetHostDevice()->ReadTexture(texture);
    // Each pixel has four bytes with alpha last. Whatever the game left there would make parts of
    // the picture transparent.
    for (std::size_t alpha = 3; alpha < pixels.size(); alpha += 4)
        pixels[alpha] = 255;
    // The string was allocated by SaveDrawnFrame, and this function has to free it.
    const std::unique_ptr<std::string> name(static_cast<std::string*>(path));
    KZ_ASSERT(WriteImage(*name, ImageFile::Png, texture->GetDescription().width,
                         texture->GetDescription().height, pixels),
              "The picture %s cannot be written.", name->c_str());
}

} // namespace

GameScript::~GameScript() {
    // This also ends a script that is still waiting, and destroys its local objects.
    if (mHandle)
        mHandle.destroy();
}

bool GameScript::Step() {
    const std::function<bool()>*& condition = mHandle.promise().mCondition;
    if (!mHandle.done() && (!condition || (*condition)())) {
        // Has to come before the script is resumed, because the script sets its next condition
        // while it runs. Clearing it afterwards would lose that one, and the script would not
        // wait.
        condition = nullptr;
        mHandle.resume();
    }
    return mHandle.done();
}

int RunGame(const GameOptions& options, const std::function<GameScript()>& script) {
    if (!options.mUsesDisplay)
        unsetenv("DISPLAY");
    unsetenv("WAYLAND_DISPLAY");
    // With too old a graphics card, the game would start this whole program once more.
    setenv("LIBGL_ALWAYS_SOFTWARE", "1", 0);
    // The debug channel gets whichever port is free.
    std::vector<const char*> arguments = {"game", "-skiplauncher", "-debugport", "0"};
    // A buffer in mSound makes the caller render the sound, frame by frame in RecordSound. With
    // neither a buffer nor mHasSound, the game runs without sound.
    KZAudioManagerMiles::sIsRenderedByCaller = options.mSound != nullptr;
    if (options.mHasSound)
        setenv("ALSOFT_DRIVERS", "null", 1); // They are mixed, but reach no speaker.
    else if (!options.mSound)
        arguments.push_back("-nosound");
    // The list holds pointers into the strings of the options, which must stay unchanged until the
    // game has ended.
    for (const std::string& argument : options.mArguments)
        arguments.push_back(argument.c_str());
    InstallGameFactories();
    ScriptedGame game(options, script);
    const int status = KZMain(&game, static_cast<int>(arguments.size()), arguments.data());
    // A game that quits without an error before its script is done still counts as failed. An
    // error status of its own is passed on as it is.
    return status == 0 && !game.HasFinished() ? cEndedBeforeScript : status;
}

GameplayMode& GetGameplayMode() {
    return *static_cast<GameplayMode*>(gpGameManager->GetMode(KZApplicationModeId::Gameplay));
}

// A checkpoint that is being loaded counts as not playing, even if the loader's state says
// Playing.
bool IsPlaying() {
    const GameplayMode& mode = GetGameplayMode();
    return mode.IsActive() && mode.GetWorld() && !mode.IsLoadingCheckpoint() &&
           mode.GetLoader().GetState() == GameplayModeState::Playing;
}

// Fills in the selections that the menus would make, then asks for the assets and the change of
// mode. An unknown mission, or an empty difficulty or commander, leaves the earlier selection in
// place, but the items are always replaced, even by none.
void RequestMission(const MissionChoice& choice) {
    GameSelections& selections = gpGameUI->mSelections;
    if (const auto* mission = FindMission(gpGameUI->GetMissionDescriptions(), choice.mAssetName))
        selections.mMissionId = mission->mName;
    KZArray<const LoadoutDescription*> loadouts;
    gpGameUI->FindLoadoutsInMission(selections.mMissionId, &loadouts);
    // Takes the first loadout that the mission offers, or "story" if it offers none.
    selections.mModeLoadoutId = loadouts.empty() ? KZString("story") : loadouts[0]->mId;
    if (!choice.mDifficulty.empty())
        selections.mDifficultyId = choice.mDifficulty.c_str();
    if (!choice.mCommander.empty())
        selections.mCommanderId = choice.mCommander.c_str();
    selections.mUserLoadoutItemIds.assign(choice.mItems.begin(), choice.mItems.end());

    KZPost<MessageType::RequestLoadMissionAsset>(cNoHandle, cSubscribers,
                                                 KZString(choice.mAssetName.c_str()));
    KZPost<MessageType::RequestLoadMissionResume>(cNoHandle, cSubscribers, choice.mResume);
    gpGameManager->SetPendingMode(KZApplicationModeId::Gameplay);
}

// The choice is taken by value, because the coroutine goes on after the call has returned and a
// reference could dangle by then.
GameScript StartMission(MissionChoice choice) {
    if (choice.mIsDownloaded) {
        gpOnlineManager->GetDownloadableContent()->mIsEnabled = true;
        const auto isListed = [&choice] {
            KZArray<const MissionDescription*> missions;
            gpGameUI->FindMissionsInChapter("", &missions);
            return FindMission(missions, choice.mAssetName) != nullptr;
        };
        const auto deadline = std::chrono::steady_clock::now() + cMaxDownloadTime;
        // When the deadline passes, the mission is requested all the same, and PassLoadingScreen
        // then sees that loading has failed.
        co_await UntilLoaded([&] { return isListed() || std::chrono::steady_clock::now() > deadline; });
    }
    RequestMission(choice);
    co_await PassLoadingScreen();
}

// Waits for the world, closes the loading screen and sets the game playing. If loading fails it
// simply returns, so a script that must know the outcome has to ask IsPlaying.
GameScript PassLoadingScreen() {
    bool isReady = false;
    const MessageListener listener({MessageType::GameWorldReadyToPlay},
                                   [&](const KZMessage*) { isReady = true; });
    co_await UntilLoaded([&] { return isReady || GetGameplayMode().GetLoader().HasFailed(); });
    if (!isReady)
        co_return;
    gpGameUI->OpenMissionLoad(false);
    gpGameUI->OpenShellBackground(false);
    KZPost<MessageType::GameplayModeSetState>(cNoHandle, cSubscribers,
                                              static_cast<i32>(GameplayModeState::Playing));
    co_await Until(&IsPlaying);
}

GameScript LeaveMission() {
    gpGameUI->ShowMissionSummary(false, 1);
    gpGameManager->SetPendingMode(KZApplicationModeId::Menu);
    // Right after the request, the current mode may still be the old one, which is loaded. Waiting
    // for the session to go as well keeps that from ending the wait too early.
    co_await UntilLoaded([] { return !gpGameSession && gpGameManager->GetCurrentMode()->IsLoaded(); });
}

void SaveDrawnFrame(const std::filesystem::path& path) {
    // The job runs on the render thread, so the file may not exist yet when this returns.
    // WriteBackBuffer takes over the string.
    gpJobQueue->AddJobToThread(cRenderThreadType, &WriteBackBuffer, new std::string(path), nullptr);
}

GameScript SavePicture(std::filesystem::path path) {
    // Remembered so that a script that was already drawing goes on doing so afterwards.
    const bool wasDrawing = gpGraphicsManager->IsDrawingEnabled();
    gpGraphicsManager->SetDrawingEnabled(true);
    co_await Frames(3); // Some passes build on the frame before.
    SaveDrawnFrame(path);
    co_await Frames(1);
    gpGraphicsManager->SetDrawingEnabled(wasDrawing);
}

class MessageListener::Target : public KZMessageTarget {
public:
    void HandleMessage(KZMessage* message) override {
        if (mFunction && message->mType != MessageType::EnginePause) // which every target hears
            mFunction(message);
    }

    std::function<void(const KZMessage*)> mFunction;
};

MessageListener::MessageListener(std::initializer_list<MessageType> types,
                                 std::function<void(const KZMessage*)> function) {
    auto* target = KZCreate<Target>();
    target->mFunction = std::move(function);
    for (const MessageType type : types)
        target->Subscribe(type);
    mTarget = target;
}

// The target is only put on a list for deletion, so messages may still reach it. Clearing the
// function first keeps them from using a script's variables that have gone.
MessageListener::~MessageListener() {
    static_cast<Target*>(mTarget.Get())->mFunction = nullptr;
    gpObjectManager->AddToDeleteList(mTarget);
}
