// The time that the real game needs for a frame, HUD included, while it draws the busiest moment of a mission.
//     bench_game_frame [PLAN [GAME OPTION...]]
// Without arguments it measures every mission of the campaign at the lowest quality. If KZ_PICTURES names a folder,
// a picture of each measured moment is saved there. KZ_STEP skips the search for the moment and names its step.

#include "bench/ratio.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/towers/towersystem.h"
#include "tests/play/planplayer.h"
#include "tests/playerfolder.h"

#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <numeric>

namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

constexpr u32 cWarmUpFrames = 20;
constexpr u32 cMeasuredFrames = 100; // The busiest step is the one in the middle.

struct Measurement {
    u32 mBusiestStep = 0;
    u32 mMobs = 0;
    u32 mTowers = 0;
    double mMeanSeconds = 0;
    double mWorstSeconds = 0;
    double mPeakGibibytes = 0;
};

// Mobs that still wait in their gate do not count.
bool IsOnItsWay(const Mob* mob) {
    return mob && !mob->IsDespawned() &&
           (mob->GetState() == MobState::Walk || mob->GetState() == MobState::Run);
}

GameScript FindBusiestStep(const Plan& plan, Measurement* measurement) {
    PlayResult result;
    for (GameScript play = PlayPlan(plan, {}, &result); !play.Step();) {
        if (IsPlaying()) {
            const u32 mobs = std::ranges::count_if(gMobSystem->GetMobs(), IsOnItsWay);
            const u32 towers = gTowerSystem->GetTowers().size();
            if (mobs + towers > measurement->mMobs + measurement->mTowers)
                *measurement = {result.mSteps, mobs, towers};
        }
        co_await Frames(1);
    }
}

// A hidden surface waits for each frame to be finished, so the time from one step to the next includes all drawing.
GameScript DrawBusiestStep(const Plan& plan, std::string name, Measurement* measurement) {
    PlayResult result;
    GameScript play = PlayPlan(plan, {}, &result);
    const auto untilStep = [&](u32 step) {
        return Until([&, step] { return result.mSteps >= step || play.Step(); });
    };
    const u32 first = measurement->mBusiestStep - cMeasuredFrames / 2;
    gpGraphicsManager->SetDrawingEnabled(true); // The loading screen prepares the shaders.
    co_await untilStep(1);
    gpGraphicsManager->SetDrawingEnabled(false);
    co_await untilStep(first - cWarmUpFrames);
    gpGraphicsManager->SetDrawingEnabled(true);
    co_await untilStep(first);

    const char* pictures = std::getenv("KZ_PICTURES");
    std::vector<double> times;
    for (u32 step = first + 1; step <= first + cMeasuredFrames; ++step) {
        const Clock::time_point start = Clock::now();
        co_await untilStep(step);
        times.push_back(std::chrono::duration<double>(Clock::now() - start).count());
        if (pictures && step == measurement->mBusiestStep) {
            GameScript picture = SavePicture(fs::path(pictures) / (name + ".png"));
            co_await Until([&] { return picture.Step() || play.Step(); });
            gpGraphicsManager->SetDrawingEnabled(true);
            step = result.mSteps;
        }
    }
    measurement->mMeanSeconds = std::reduce(times.begin(), times.end()) / static_cast<double>(times.size());
    measurement->mWorstSeconds = std::ranges::max(times);
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    measurement->mPeakGibibytes = static_cast<double>(usage.ru_maxrss) / (1 << 20);
}

// The game starts only once in a process.
bool RunInChild(const GameOptions& options, const std::function<GameScript()>& script) {
    std::fflush(stdout);
    const pid_t child = fork();
    if (child == 0) {
        // The log and the plan's lines would bury the results.
        std::freopen("/dev/null", "w", stdout);
        std::freopen("/dev/null", "w", stderr);
        std::exit([&] {
            const TemporaryPlayerFolder folder;
            return RunGame(options, script);
        }());
    }
    int status = 0;
    return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

bool Measure(const fs::path& path, const GameOptions& options, Measurement* measurement) {
    std::vector<std::string> errors;
    const std::optional<Plan> plan = ReadPlan(path, &errors);
    for (const std::string& error : errors)
        std::fprintf(stderr, "%s\n", error.c_str());
    *measurement = {};
    const auto findStep = [&] {
        const char* step = std::getenv("KZ_STEP");
        measurement->mBusiestStep = step ? std::atoi(step) : 0;
        return step || RunInChild(options, [&] { return FindBusiestStep(*plan, measurement); });
    };
    return plan && findStep() && measurement->mBusiestStep > cWarmUpFrames + cMeasuredFrames &&
           RunInChild(options, [&] { return DrawBusiestStep(*plan, path.stem(), measurement); });
}

} // namespace

int main(int argumentCount, char** arguments) {
    std::vector<fs::path> plans;
    GameOptions options = {.mArguments = {"-windowsize", "1280", "720"}};
    if (argumentCount > 1)
        plans = {arguments[1]};
    else
        for (const char* name : {"landfall_gold", "tworoads_gold", "saltgate_gold", "nightwatch_gold"})
            plans.push_back(fs::canonical("/proc/self/exe").parent_path() / "../../tests/play/plans" /
                            (std::string(name) + ".json"));
    if (argumentCount > 2)
        options.mArguments.insert(options.mArguments.end(), arguments + 2, arguments + argumentCount);
    else
        options.mArguments.insert(options.mArguments.end(), {"-gfx_quality", "0"});

    auto* measurement = static_cast<Measurement*>(
        mmap(nullptr, sizeof(Measurement), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    double slowest = 0, largest = 0;
    for (const fs::path& plan : plans) {
        if (!Measure(plan, options, measurement)) {
            std::fprintf(stderr, "%s could not be played.\n", plan.c_str());
            return 1;
        }
        std::printf(
            "%s, step %u, %u mobs and %u towers: mean frame %.1f ms, worst %.1f ms, peak memory %.0f MiB\n",
            plan.stem().c_str(), measurement->mBusiestStep, measurement->mMobs, measurement->mTowers,
            measurement->mMeanSeconds * 1e3, measurement->mWorstSeconds * 1e3,
            measurement->mPeakGibibytes * 1024);
        slowest = std::max(slowest, measurement->mMeanSeconds);
        largest = std::max(largest, measurement->mPeakGibibytes);
    }
    bench::Report("drawn frame of the busiest campaign wave / 0.03 s", slowest / cFrameTime, 1.3);
    bench::Report("peak memory of a campaign mission / 1 GiB", largest, 1.0);
}
