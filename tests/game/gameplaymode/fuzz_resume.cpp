// Gives a running mission any bytes as its resume file, or, if they are none, as the one checkpoint of such a file.
// The game must restore them or refuse them, and then play on and save again.

#include "engine/math/kzdigest.h"
#include "game/gameplaymode/gameplaymode.h"
#include "game/ui/gameui.h"
#include "tests/fuzzing.h"
#include "tests/game/storedfiles.h"
#include "tests/play/backgroundgame.h"
#include "tests/play/skirmish.h"

namespace {

KZString GetFileName() {
    return GameUI::MakeResumeFileName("Landfall", gpGameUI->GetSelectedGameType(),
                                      gpGameUI->GetSelectedDifficulty());
}

std::string MakeResumeFile(std::string_view bytes) {
    KZStream input, output;
    input.AttachBuffer(bytes.data(), bytes.size());
    CheckpointStore store;
    if (store.ReadResumeFile(&input))
        return std::string(bytes);
    store.Add({reinterpret_cast<const u8*>(bytes.data()), bytes.size()});
    output.OpenGrowingBuffer();
    store.WriteResumeFile(&output);
    return GetBytes(output);
}

class ResumeFiles : public FuzzTarget {
public:
    ResumeFiles() {
        mGame.Run([] { return StartMission({.mAssetName = "Beta/Landfall.mission"}); });
    }

private:
    std::vector<std::string> MakeSeeds() override {
        std::vector<std::string> seeds;
        mGame.Run([&]() -> GameScript {
            GameplayMode& mode = GetGameplayMode();
            co_await StartSkirmish(1); // A mission that was only looked at would not be saved.
            mode.SaveCheckpoint();
            mode.SaveResume();
            const std::string file = ReadPlayersFile(GetFileName());
            seeds.push_back(file.substr(0, file.size() - cDigestSize)); // The digest is optional.
            const std::span<const u8> last = mode.GetCheckpoints().Get(mode.GetCheckpoints().GetCount() - 1);
            seeds.emplace_back(last.begin(), last.end());
        });
        return seeds;
    }

    bool Run(std::string_view bytes) override {
        bool isRestored = false;
        mGame.Run([&]() -> GameScript {
            Require(StorePlayersFile(GetFileName(), MakeResumeFile(bytes)), "The file can be stored.");
            if (!GetGameplayMode().LoadResume())
                co_return;
            co_await Until([] { return IsPlaying() || !GetSessionWorld(); });
            isRestored = IsPlaying();
            if (!isRestored) { // The player is told so, and starts afresh.
                Require(GetGameplayMode().GetLoader().HasFailed(), "The file is refused.");
                gpUIManager->RemoveAllScenesByName("MessageBox");
                const MissionChoice choice = {.mAssetName = "Beta/Landfall.mission"};
                co_await StartMission(choice);
            }
            Require(IsPlaying(), "The mission runs.");
            co_await Frames(isRestored ? 5 : 0);
            GetGameplayMode().SaveCheckpoint();
        });
        return isRestored;
    }

    BackgroundGame mGame;
};

} // namespace

std::unique_ptr<FuzzTarget> CreateFuzzTarget() {
    return std::make_unique<ResumeFiles>();
}
