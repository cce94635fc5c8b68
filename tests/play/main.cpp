// playthrough: plays a mission by a plan, without a display. plans/README.md describes its use.

#include "engine/utilities/debug/kzlog.h"
#include "host/sound/bank.h"
#include "tests/play/networkplay.h"
#include "tests/play/planplayer.h"
#include "tests/playerfolder.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdio>

namespace {

// Both are raised by callbacks that Play installs, and a run passes only if both stay 0. Each
// seed's process starts with its own zeros.
std::atomic<u32> sNumAssertions = 0;
std::atomic<u32> sNumWarnings = 0; // and errors

struct Options {
    std::filesystem::path mPlan;
    std::filesystem::path mPictureFolder;
    std::filesystem::path mPlayerFolder;
    std::filesystem::path mSoundFile;
    GameOptions mGame;
    // Tells a seed given by the user from the default one. A given seed replaces the plan's list
    // of seeds.
    bool mHasSeed = false;
    u32 mSpeed = 1;
};

// Leaves the number as it was when the word does not start with a digit, such as -1, or when the
// value does not fit into 32 bits.
bool ReadNumber(const std::string& word, u32* number) {
    return std::from_chars(word.data(), word.data() + word.size(), *number).ec == std::errc();
}

// The plan comes first. After it, a word with two dashes takes the next word as its value, and
// everything else goes to the game: in "plan.json --seed 7 -host", the seed is 7 and the game gets
// -host. Returns nothing for an unknown name, a missing value or a bad number.
std::optional<Options> ReadOptions(const std::vector<std::string>& words) {
    if (words.empty() || words[0].starts_with("-"))
        return std::nullopt;
    Options options;
    options.mPlan = words[0];
    for (auto word = words.begin() + 1; word != words.end(); ++word) {
        if (!word->starts_with("--")) {
            options.mGame.mArguments.push_back(*word);
            continue;
        }
        // Refers to the element in words, so it still names the option after the iterator has
        // moved on to the value.
        const std::string& name = *word;
        if (++word == words.end())
            return std::nullopt;
        options.mHasSeed |= name == "--seed";
        // The game changes the working folder, so paths must be absolute.
        if (name == "--pictures")
            options.mPictureFolder = std::filesystem::absolute(*word);
        else if (name == "--sound")
            options.mSoundFile = std::filesystem::absolute(*word);
        else if (name == "--player-folder")
            options.mPlayerFolder = std::filesystem::absolute(*word);
        else if (!(name == "--seed" && ReadNumber(*word, &options.mGame.mSeed)) &&
                 !(name == "--speed" && ReadNumber(*word, &options.mSpeed) && options.mSpeed > 0))
            return std::nullopt;
    }
    return options;
}

// Returns whether the game went as the plan expects.
bool Play(const Plan& plan, const Options& options) {
    const TemporaryPlayerFolder temporaryFolder;
    // Must follow the temporary folder's construction, so that the folder chosen by the user is
    // the one that remains in the environment.
    if (!options.mPlayerFolder.empty())
        setenv("XDG_DATA_HOME", options.mPlayerFolder.c_str(), 1);
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    KZSetAssertObserver([](const char*, const char*, u32) { ++sNumAssertions; });

    PlayResult result;
    std::vector<i16> sound;
    GameOptions game = options.mGame;
    // Without a file the pointer stays null, and nothing is recorded.
    game.mSound = options.mSoundFile.empty() ? nullptr : &sound;
    // The log listener is added when RunGame calls this function, so warnings from before that do
    // not count.
    const int status = RunGame(game, [&] {
        gpLog->AddListener(
            "playthrough", [](KZLogCategory, KZLogLevel, const char*) { ++sNumWarnings; },
            KZLogLevel::Warning);
        return PlayPlan(plan, options.mPictureFolder, &result);
    });
    // The recording is written even when the plan has failed. If that is impossible, the run fails
    // without printing a result line.
    if (game.mSound && !host::sound::WriteWave(options.mSoundFile, sound)) {
        std::fprintf(stderr, "%s cannot be written.\n", options.mSoundFile.c_str());
        return false;
    }
    std::printf(
        "{\"result\": \"%s\", \"medal\": \"%s\", \"score\": %.0f, \"cores\": %u, \"steps\": %u, "
        "\"skippedActions\": %u, \"hits\": %u, \"warnings\": %u, \"assertions\": %u, \"digest\": \"%s\"}\n",
        result.mResult.c_str(), result.mMedal.c_str(), result.mScore, result.mCores, result.mSteps,
        result.mSkippedActions, result.mHits, sNumWarnings.load(), sNumAssertions.load(),
        result.mDigest.c_str());
    // Medals matter only for a game that was won, and an empty list accepts any medal.
    const bool hasExpectedMedal = result.mResult != "won" || plan.mExpectedMedals.empty() ||
                                  std::ranges::count(plan.mExpectedMedals, result.mMedal) > 0;
    // A plan with aimed shots needs at least one hit. One without them passes with no hits, but a
    // miss fails either.
    const bool hasHit = result.mMisses == 0 && (result.mHits > 0 || plan.mAimedShots.empty());
    // The result is compared with the expected one, so a plan that expects a defeat passes when
    // the game is lost.
    return status == 0 && result.mResult == plan.mExpectedResult && hasExpectedMedal && hasHit &&
           sNumWarnings == 0 && sNumAssertions == 0;
}

} // namespace

// Exits with 0 if the plan went as expected, 1 if it did not, and 2 if the command line, the plan
// or the picture folder is unusable.
int main(int argumentCount, char** arguments) {
    std::optional<Options> options = ReadOptions({arguments + 1, arguments + argumentCount});
    if (!options) {
        std::fputs(
            "Usage: playthrough PLAN.json [--seed N] [--speed N] [--pictures FOLDER] [--sound FILE.wav] "
            "[--player-folder FOLDER] "
            "[game options]\n",
            stderr);
        return 2;
    }
    std::vector<std::string> errors;
    std::optional<Plan> plan = ReadPlan(options->mPlan, &errors);
    // The error code decides, because create_directories also returns false for a folder that
    // already exists.
    if (std::error_code error; !options->mPictureFolder.empty() &&
                               (std::filesystem::create_directories(options->mPictureFolder, error), error))
        errors.push_back(options->mPictureFolder.string() + ": " + error.message());
    for (const std::string& error : errors)
        std::fprintf(stderr, "%s\n", error.c_str());
    if (!errors.empty())
        return 2;

    plan->mSpeed = options->mSpeed;
    // Comes before the seeds: a plan for two machines is played once, with the seed from the
    // options, and its own list is not used.
    if (plan->mIsForTwoMachines)
        return PlayOnTwoMachines(*plan, options->mGame, options->mPictureFolder).mIsGood ? 0 : 1;
    if (options->mHasSeed || plan->mSeeds.empty())
        return Play(*plan, *options) ? 0 : 1;

    bool hasPassed = true;
    for (const u32 seed : plan->mSeeds) {
        options->mGame.mSeed = seed;
        // The game starts only once in a process, so each seed gets its own.
        const pid_t child = fork();
        // The child returns from main here instead of going on with the loop, and its exit status
        // carries the outcome to the parent.
        if (child == 0)
            return Play(*plan, *options) ? 0 : 1;
        // The status is 0 only after a normal exit with 0, so a crash counts as a failure too. The
        // remaining seeds are still played.
        if (int status = 0; child < 0 || waitpid(child, &status, 0) != child || status != 0) {
            std::fprintf(stderr, "The plan failed with seed %u.\n", seed);
            hasPassed = false;
        }
    }
    return hasPassed ? 0 : 1;
}
