// randomplay: lets the random player loose on the game. README.md beside this file describes its use.

#include "engine/utilities/debug/kzlog.h"
#include "tests/ownnetwork.h"
#include "tests/play/machines.h"
#include "tests/play/random/randomplayer.h"

#include <atomic>
#include <charconv>
#include <csignal>
#include <cstdio>
#include <sstream>

namespace {

using Clock = std::chrono::steady_clock;

// The alarm is set again on each frame, so this limits the time of one frame, or of the start up
// to the first one, and not that of the whole run.
constexpr u32 cHangSeconds = 300;
constexpr u32 cFramesAlone = 2000; // after the rival has quit
constexpr int cSkipped = 77;

// Set by the log listener and the assertion observer, and read once a frame. Nothing here clears
// it, so the first failure ends the run and decides its result.
std::atomic<bool> sHasFailed = false;

struct Options {
    u32 mSeed = 1;
    u32 mFrames = 40000;
    u32 mMinutes = 0;
    u32 mDrawnPercent = 0;
    bool mIsVerbose = false;
    std::vector<std::string> mGameArguments = {"-windowsize", "640", "360", "-numjobthreads", "4"};
};

std::optional<Options> ReadOptions(const std::vector<std::string>& words) {
    Options options;
    const std::map<std::string, u32*> numbers = {{"--seed", &options.mSeed},
                                                 {"--frames", &options.mFrames},
                                                 {"--minutes", &options.mMinutes},
                                                 {"--draw", &options.mDrawnPercent}};
    for (auto word = words.begin(); word != words.end(); ++word) {
        const auto number = numbers.find(*word);
        // An unknown option is refused before the iterator moves. Otherwise ++word steps to the
        // value, so after "--seed 7" the loop goes on behind the 7. A missing value, or one that
        // no u32 can hold such as -5, makes the whole reading fail.
        if (*word == "--verbose")
            options.mIsVerbose = true;
        else if (!word->starts_with("--"))
            options.mGameArguments.push_back(*word);
        else if (number == numbers.end() || ++word == words.end() ||
                 std::from_chars(word->data(), word->data() + word->size(), *number->second).ec !=
                     std::errc())
            return std::nullopt;
    }
    return options;
}

// The game opens links and folders with this program.
void ReplaceOpener(const std::filesystem::path& folder) {
    std::filesystem::create_symlink("/bin/true", folder / "xdg-open");
    setenv("PATH", folder.c_str(), 1);
}

// Some warnings are to be expected, such as that of an answer which comes after its screen has closed. But a warning
// of the user interface tells of a broken script.
void OnWarning(KZLogCategory category, KZLogLevel level, const char* text) {
    std::printf("%s: %s\n", level == KZLogLevel::Error ? "error" : "warning", text);
    if (level == KZLogLevel::Error || category == KZLogCategory::UI)
        sHasFailed = true;
}

// From the start of the game to its end, in a process of its own. The report is the tally.
bool PlayOnce(const Options& options, const RandomStyle& style, u32 numFrames, Machines& machines) {
    KZSetAssertObserver([](const char*, const char*, u32) { sHasFailed = true; });
    std::signal(SIGALRM, [](int) {
        constexpr char cText[] = "The game hangs.\n";
        // A signal may come in the middle of printf or an allocation, so the handler keeps to
        // write and abort, which POSIX allows there.
        [[maybe_unused]] const ssize_t size = write(STDERR_FILENO, cText, sizeof cText - 1);
        std::abort();
    });
    alarm(cHangSeconds);

    Tally tally;
    u32 frame = 0, framesAlone = 0;
    bool hasQuit = true; // unless the frames come to an end first
    const auto onFrame = [&] {
        alarm(cHangSeconds);
        if (style.mHasRival)
            machines.KeepPace(frame);
        // The && does not reach the count until the rival has ended, so it counts only the frames
        // after that.
        const bool isLeft = style.mHasRival && machines.HasOtherEnded() && ++framesAlone == cFramesAlone;
        // PlayAtRandom does not call this after a quit, so hasQuit stays true then, and turns
        // false when the frames run out. With numFrames at 3, three calls return true and the
        // fourth false.
        hasQuit = !isLeft && frame++ < numFrames && !sHasFailed;
        return hasQuit;
    };
    const GameOptions game = {style.mSeed, options.mGameArguments, !style.mIsRepeatable};
    const int status = RunGame(game, [&] {
        if (!style.mIsVerbose)
            gpLog->RemoveListener("Debugger");
        gpLog->AddListener("randomplay", &OnWarning, KZLogLevel::Warning);
        return PlayAtRandom(style, &tally, onFrame);
    });
    if (hasQuit)
        ++tally["actions quit"];
    std::string report;
    for (const auto& [name, count] : tally)
        report += name + " " + std::to_string(count) + "\n";
    machines.SetReport(report);
    if (sHasFailed)
        std::printf("The game has logged an error or failed an assertion by frame %u.\n", frame);
    return (status == 0 || status == cEndedBeforeScript) && !sHasFailed;
}

// Reads back the lines that PlayOnce writes, so "frames drawn 512" adds 512 to the key "frames
// drawn". A key must have exactly two words, or the reading stops or goes out of step.
void AddReport(const std::string& report, Tally* tally) {
    std::istringstream text(report);
    std::string kind, name;
    for (u32 count = 0; text >> kind >> name >> count;)
        (*tally)[kind + " " + name] += count;
}

// Takes a copy, since reading a missing key with [] adds it, and the caller's tally should not get
// entries of zero.
u32 CountFrames(Tally tally) {
    return tally["frames drawn"] + tally["frames undrawn"];
}

// One new player, or two. Whenever they quit, they start the game again with the files that it has saved.
bool PlaySeed(const Options& options, u32 seed, Tally* total) {
    // Of each four seeds, the first two are repeatable, the third plays alone but not repeatably,
    // and the fourth has a rival and is not repeatable either.
    RandomStyle style = {.mIsRepeatable = seed % 4 < 2,
                         .mHasRival = seed % 4 == 3,
                         .mDrawnPercent = options.mDrawnPercent,
                         .mIsVerbose = options.mIsVerbose};
    std::printf("seed %u\n", seed);
    const u32 numMachines = style.mHasRival ? 2 : 1;
    const u32 end = CountFrames(*total) + options.mFrames;
    Machines machines;
    bool isGood = true;
    for (u32 start = 0; isGood && CountFrames(*total) + numMachines <= end; ++start) {
        // The players share the frames that are left. Of 40000, two get 20000 each; if both quit
        // after 5000, the next start gives them 30000 / 2 = 15000.
        const u32 numFrames = (end - CountFrames(*total)) / numMachines;
        machines.Reset();
        for (u32 index = 0; index < numMachines; ++index) {
            // Seed 3, second start, second player gives 3003, so the two players of a start differ
            // and a restart does not repeat the one before.
            style.mSeed = seed * 1000 + start * 2 + index;
            machines.Start(index, [&] { return PlayOnce(options, style, numFrames, machines); });
        }
        for (u32 index = 0; index < numMachines; ++index) {
            // Unlike &&, this waits for the second machine even if the first has failed, so both
            // reports are counted.
            isGood &= machines.Wait(index);
            AddReport(machines.GetReport(index), total);
        }
    }
    if (!isGood)
        std::printf("FAILED with seed %u\n", seed);
    return isGood;
}

// One line for each kind of thing.
void Print(const Tally& tally) {
    std::string kind;
    for (const auto& [key, count] : tally) {
        const std::size_t blank = key.find(' ');
        // The map is sorted, so keys of one kind are neighbours and a new line begins where the
        // kind changes.
        if (std::exchange(kind, key.substr(0, blank)) != key.substr(0, blank))
            std::printf("\n%s:", kind.c_str());
        std::printf("%s=%u", key.c_str() + blank, count);
    }
    std::printf("\n");
}

} // namespace

int main(int argumentCount, char** arguments) {
    const std::optional<Options> options = ReadOptions({arguments + 1, arguments + argumentCount});
    if (!options) {
        std::fputs(
            "Usage: randomplay [--seed N] [--frames N] [--minutes N] [--draw PERCENT] [--verbose] "
            "[game options]\n",
            stderr);
        return 2;
    }
    if (!EnterOwnNetwork()) {
        std::fputs("The game broadcasts, and the system does not allow a network namespace for it.\n",
                   stderr);
        return cSkipped;
    }
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    const TemporaryPlayerFolder folder;
    ReplaceOpener(getenv("XDG_DATA_HOME"));

    const Clock::time_point end = Clock::now() + std::chrono::minutes(options->mMinutes);
    Tally tally;
    u32 seed = options->mSeed;
    do {
        const bool isGood = PlaySeed(*options, seed++, &tally);
        // The key for failures comes into being with the first failure, so main only has to ask
        // whether it exists.
        ++tally[isGood ? "seeds passed" : "seeds failed"];
    } while (Clock::now() < end);
    Print(tally);
    return tally.contains("seeds failed") ? 1 : 0;
}
