// The whole game at scale, without drawing: 10,000 mobs of the campaign's kinds walk past 1,000 of its towers, and
// 50 of them die and 50 spawn in every step. It also times the loading of the campaign's missions.
//
// The battle is fought in the first mission, whose level is replaced by parallel roads with rows of pads between
// them and no terrain. All roads end on a floor that holds the housing and the pads that mobs may walk over.
//
// For a profiler, "bench_game_battle TOWERS THREADS" fights just one battle.

#include "bench/ratio.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzstatsmanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kzpost.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/controllers/towercontroller.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/roads/roadblock.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"
#include "game/core/weapons/targets.h"
#include "game/core/world/gameworld.h"
#include "game/gameplaymode/gameplaymode.h"
#include "game/gameplaymode/towerrequests.h"
#include "game/ui/gameui.h"
#include "tests/play/gamedriver.h"
#include "tests/playerfolder.h"

#include <numeric>
#include <random>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using Clock = std::chrono::steady_clock;
using enum MessageType;

constexpr u32 cMobsPerTower = 10;
constexpr u32 cLifetime = 200; // in steps, which makes 50 deaths a step among 10,000 mobs
constexpr f32 cMobSpacing = 10.0f;
// The mean number of mobs that a tower should have in its range. Field derives the distance
// between the roads from it, and CheckScene accepts 15 per cent either way.
constexpr f32 cMobsInRange = 70.0f;
constexpr f32 cHealthScale = 1000.0f; // The towers must not kill a mob before its time.
constexpr u32 cTimedSteps = 60;
constexpr u32 cNumFloorPads = 10;

// A kind is drawn with equal chances from these 20 entries, so a repeated name comes up more
// often: "drifter" stands here five times and makes about a quarter of the mobs.
constexpr const char* cMobKinds[] = {"drifter", "skitter", "warden",  "drifter", "strider",
                                     "glider",  "skitter", "parasol", "drifter", "shade",
                                     "brute",   "drifter", "mender",  "skitter", "warden",
                                     "strider", "drifter", "blister", "glider",  "brood"};

// std::_Exit neither runs destructors nor flushes streams, hence the flush of stdout. In a child
// of RunAlone the status of 1 makes the parent fail as well.
void Require(bool holds, const char* what) {
    if (holds)
        return;
    std::fprintf(stderr, "The scene is wrong: %s.\n", what);
    std::fflush(stdout);
    std::_Exit(1);
}

f64 GetSecondsSince(Clock::time_point start) {
    return std::chrono::duration<f64>(Clock::now() - start).count();
}

// Linux gives ru_maxrss in KiB. The figure never falls while a process lives, so it describes a
// single battle only because RunAlone forks for each.
f64 GetPeakMebibytes() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return static_cast<f64>(usage.ru_maxrss) / 1024;
}

// Each measurement has a process of its own, and so starts cold and has its own peak of memory.
template <class Result>
Result RunAlone(u32 numThreads, const std::function<GameScript(Result*)>& script) {
    // A shared mapping stays common to both processes after the fork, so the parent can read what
    // the child writes. Result has to be plain data, since a pointer into the child's memory would
    // mean nothing here.
    void* shared = mmap(nullptr, sizeof(Result), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    Require(shared != MAP_FAILED, "there is no memory for the result");
    Result* result = new (shared) Result;
    // Text still in the buffer would be copied by the fork and printed by both processes.
    std::fflush(stdout);
    if (fork() == 0) {
        // "-zel" holds the mission's script back, whose waves would join the battle.
        const GameOptions options = {.mArguments = {"-zel", "-numjobthreads", std::to_string(numThreads)}};
        // The child ends here and never returns to the caller. std::exit flushes its output but
        // does not destroy main's locals, so the child does not tear down the player folder that
        // the parent still needs.
        std::exit(RunGame(options, [&] { return script(result); }));
    }
    // If the fork or the wait fails, status keeps its -1 and the check below stops the run.
    int status = -1;
    wait(&status);
    Require(status == 0, "the game has failed");
    return *result;
}

// The level. Its measures count voxels, and the roads run east.
class Field {
public:
    // Works on the world of a running mission, so StartMission must have finished first. The
    // measures are worked out before any block is placed, because roads, pads and floor all depend
    // on them.
    explicit Field(u32 numTowers) {
        for (u16 level = 0; level < 3; ++level) {
            KZArray<TowerDescription*> types;
            gTowerSystem->GetTowerDescriptionsForLevel(level, &types);
            mTowerTypes.insert(mTowerTypes.end(), types.begin(), types.end());
        }
        // The distance between the roads follows from the towers' ranges, so that new figures keep the density.
        f32 area = 0.0f;
        for (const TowerDescription* type : mTowerTypes) {
            const TowerControllerDescription& weapon = *type->mControllerDescriptions[0];
            area += 3.1416f * (std::pow(weapon.mMaximumRange, 2.0f) - std::pow(weapon.mMinimumRange, 2.0f));
        }
        area /= static_cast<f32>(mTowerTypes.size());
        // On average there is one mob for each cMobSpacing along a road times the distance between
        // two roads. A mean area of 31,416, which a range of 100 gives, asks for about 45 units
        // between the roads, here turned into whole voxels.
        mRoadSpacing = static_cast<i32>(area / (cMobsInRange * cMobSpacing * cVoxelSize));
        const f32 totalLength = static_cast<f32>(numTowers * cMobsPerTower) * cMobSpacing / cVoxelSize;
        // With n roads the field is n spacings wide and totalLength / n long, and this n makes the
        // two about equal. A total of 2,000 with a spacing of 20 gives 10 roads of length 200, and
        // so a square.
        mNumRoads = static_cast<i32>(std::sqrt(totalLength / static_cast<f32>(mRoadSpacing)));
        mLength = totalLength / static_cast<f32>(mNumRoads);

        GameWorld* world = GetSessionWorld();
        gPowerCoreSystem->DespawnAllCores();
        gPowerCoreSystem->ResetCoreCounters();
        world->DeleteBlocks(false);
        world->SetBiomeDescriptionName("");
        PlaceRoadsAndPads(numTowers);
        PlaceFloor();
        world->RenumberBlocks();
        world->UpdateWorldBounds();
    }

    // Where the roads' mobs stand if they are counted from the start of the first road.
    KZVector3 GetMobPlace(u32 index) const {
        const f32 along = static_cast<f32>(index) * cMobSpacing / cVoxelSize;
        // Rounding could carry the last places past the last road, so the road's number is capped.
        // If the roads are 500 long, 1,200 along is 200 voxels into road 2.
        const i32 road = std::min(static_cast<i32>(along / mLength), mNumRoads - 1);
        const f32 x = along - static_cast<f32>(road) * mLength + static_cast<f32>(GetWest());
        return KZVector3(x, static_cast<f32>(GetRoadY(road)), 0.0f) * cVoxelSize;
    }

    KZArray<TowerDescription*> mTowerTypes;
    std::vector<BuildableBlock*> mPads, mFloorPads;

private:
    static constexpr i32 cMeanWalk = 5;     // of the mobs alive, from where they spawned
    static constexpr i32 cLongestWalk = 30; // No mob gets as far as the floor.
    static constexpr i32 cRoadPointSpacing = 15;

    i32 GetWest() const { return -static_cast<i32>(mLength) / 2; }
    i32 GetEast() const { return -GetWest() + cLongestWalk; }
    i32 GetRoadY(i32 road) const { return (road - mNumRoads / 2) * mRoadSpacing; }

    template <class Type = Block>
    static Type* Place(const char* name, i32 x, i32 y) {
        // Finds the type by the name of its asset, such as Blocks/pad.mid. The cast at the end is
        // not checked, so the caller's Type has to be the class that this asset creates.
        KZArray<BlockDescription*> types;
        gBlockContent->GetBlockDescriptions(&types);
        const auto type =
            std::ranges::find(types, KZFormat("Blocks/%s.mid", name), &BlockDescription::mBlockMidAssetName);
        Require(type != types.end(), "a type of block is missing");
        Block* block = gBlockContent->CreateBlock((*type)->mId);
        block->MoveTo(KZVector3(static_cast<f32>(x) - 0.5f, static_cast<f32>(y) + 0.5f, 0.5f) * cVoxelSize);
        GetSessionWorld()->PlaceBlock(block, BlockChangeMode::Later);
        return static_cast<Type*>(block);
    }

    void PlaceRoadsAndPads(u32 numPads) {
        for (i32 road = 0; road < mNumRoads; ++road) {
            RoadBlock* previous = nullptr;
            // The last point lies at or beyond the west end, so the road covers every spawn place:
            // for a west end of -250 and an east end of 280, the steps of 15 finish at -260.
            for (i32 x = GetEast(); x > GetWest() - cRoadPointSpacing; x -= cRoadPointSpacing) {
                auto* point = Place<RoadBlock>("road", x, GetRoadY(road));
                ConnectRoadBlocks(std::exchange(previous, point), point);
            }
        }
        for (u32 i = 0; i < numPads; ++i) {
            const KZVector3 place = GetMobPlace(i * cMobsPerTower) / cVoxelSize;
            const i32 side = place.y > 0.0f ? -1 : 1; // All pads lie between two roads.
            // The pads are shifted by the mobs' mean walk, so that they stand where the mobs are
            // on average and not where they spawned.
            mPads.push_back(Place<BuildableBlock>("pad", static_cast<i32>(std::floor(place.x)) + cMeanWalk,
                                                  static_cast<i32>(place.y) + 2 * side));
        }
    }

    void PlaceFloor() {
        const i32 east = GetEast(), south = GetRoadY(0) - 2;
        for (i32 y = south, row = 0; y <= GetRoadY(mNumRoads - 1) + 3; y += 2, ++row) {
            for (i32 column = 0; column < 5; ++column) {
                const i32 x = east + 1 + 2 * column;
                // The housing takes the place of four floor tiles, in rows 2 and 3 of columns 2
                // and 3. It is therefore placed one voxel further on both axes, and the last
                // branch lays no floor there.
                if (row == 2 && column == 2) {
                    auto* housing = Place<PowerCoreHousingBlock>("housing", x + 1, y + 1);
                    housing->SetName("PowerCoreHousing01");
                    housing->mInitialCores = 12;
                } else if (row > 5 && row % 2 == 0 && column == 2 && mFloorPads.size() < cNumFloorPads) {
                    // The pads take the middle column of rows 6, 8 and so on up to 24, so all ten
                    // need a floor of at least 25 rows. MeasureWorstStep indexes every one of
                    // them.
                    mFloorPads.push_back(Place<BuildableBlock>("pad", x, y));
                    mFloorPads.back()->mWalkableOverride = WalkableOverride::Walkable;
                } else if (row / 2 != 1 || column / 2 != 1) {
                    Place("floor_2", x, y);
                }
            }
        }
        Place("gate", east + 11, south)->SetName("entry");
        Place("gate", east + 11, south + 10)->SetName("exit");
    }

    i32 mRoadSpacing, mNumRoads;
    f32 mLength; // of the part of each road on which mobs spawn
};

struct BattleResult {
    f64 mMeanStep = 0.0, mWorstStep = 0.0, mFlatScan = 1e30; // seconds
};

class Battle {
public:
    // mOrder takes its size from mMobs, so mMobs has to stay declared before it.
    explicit Battle(u32 numTowers)
        : mField(numTowers), mMobs(numTowers * cMobsPerTower), mOrder(mMobs.size()) {
        std::iota(mOrder.begin(), mOrder.end(), 0);
        std::ranges::shuffle(mOrder, mRandom);
    }

    GameScript Prepare() {
        gpGameManager->RequestEnginePause(false, false, false); // "-zel" waits for a visitor.
        co_await Frames(5);                                     // in which the roads get their shape
        KZPost<RecalculatePathGraph>(cNoHandle, cSubscribers);
        KZPost<PowerCoreInitialSpawn>(cNoHandle, GetGameplayMode().GetHandle());
        co_await Frames(2);
        gpStatsManager->SetStatValue(1, KZStat::Resources, 1e7f);
        for (u32 i = 0; i < mField.mPads.size(); ++i) {
            const TowerDescription* type = mField.mTowerTypes[i % mField.mTowerTypes.size()];
            TowerRequest{cNoHandle, 1, mField.mPads[i]}.Spawn(type->mTowerTypeName, type->mUpgrade);
        }
        // The field fills in one lifetime, and then the dying mobs come on top.
        for (u32 step = 0; step < cLifetime * 5 / 4; ++step) {
            // With 10,000 places each step fills 50, so 200 steps fill the field and the other 50
            // of the 250 already replace mobs.
            ReplaceOldestMobs();
            co_await Frames(1);
        }
    }

    // A step is a whole frame, from the start of one Update job to the start of the next.
    GameScript MeasureMeanStep(BattleResult* result) {
        u32 deaths = 0, spawns = 0, hits = 0;
        {
            // The listener lives only as long as this block and so hears nothing but the timed
            // steps. The counters stand outside because CheckScene reads them afterwards.
            const MessageListener listener({MobDied, MobSpawned, MobDamaged}, [&](const KZMessage* message) {
                ++(message->mType == MobDied ? deaths : message->mType == MobSpawned ? spawns : hits);
            });
            const Clock::time_point start = Clock::now();
            for (u32 step = 0; step < cTimedSteps; ++step) {
                ReplaceOldestMobs();
                co_await Frames(1);
            }
            result->mMeanStep = GetSecondsSince(start) / cTimedSteps;
        }
        CheckScene(deaths, spawns, hits);
        result->mFlatScan = TimeFlatScan();
    }

    // A tower on the floor changes the routes of all mobs. Sales begin once half of the pads have been built on.
    GameScript MeasureWorstStep(BattleResult* result) {
        constexpr u32 cHalf = cNumFloorPads / 2, cPeriod = 15;
        u32 changes = 0;
        const MessageListener listener({TowerSpawn, TowerSold}, [&](const KZMessage*) { ++changes; });
        for (u32 step = 0; step < cNumFloorPads * cPeriod; ++step) {
            const Clock::time_point start = Clock::now();
            // A change comes every 15 steps. Step 0 builds on pad 0, and from step 75 on each new
            // tower also has the one five pads earlier sold, which makes 10 built and 5 sold in
            // 150 steps.
            if (const u32 pad = step / cPeriod; step % cPeriod == 0) {
                gPathSystem->SetPreviewBlock(mField.mFloorPads[pad]->GetHandle(), 0);
                TowerRequest{cNoHandle, 1, mField.mFloorPads[pad]}.Spawn("gun", 0);
                if (pad >= cHalf)
                    TowerRequest{cNoHandle, 1, mField.mFloorPads[pad - cHalf]}.Sell(false);
            }
            ReplaceOldestMobs();
            co_await Frames(1);
            result->mWorstStep = std::max(result->mWorstStep, GetSecondsSince(start));
        }
        Require(changes == cNumFloorPads + cHalf, "a tower was not built or not sold");
        std::printf("worst step %.2f ms\n", result->mWorstStep * 1e3);
    }

private:
    // A mob spawns where its forerunner did, which keeps the density even.
    void ReplaceOldestMobs() {
        for (u32 i = 0; i < mMobs.size() / cLifetime; ++i) {
            // One round through mOrder takes 10,000 spawns at 50 a step, so a place comes up again
            // after exactly cLifetime steps, and its mob is then the oldest.
            const u32 index = mOrder[mNumSpawned++ % mOrder.size()];
            // The pointer is null in the first round, when the place has had no mob yet. The place
            // then just gets its new one.
            if (const Mob* mob = mMobs[index]) {
                auto* hit = KZCreate<KZMessageData_MobDamaged>();
                hit->mHandle = mob->GetHandle();
                hit->mDamage = 1e9f;
                hit->mShieldPenetrationPercentage = 100.0f;
                hit->mPlayerId = 1;
                KZPost<ApplyDamage>(cNoHandle, mob->GetHandle(), hit);
            }
            KZMessageData_MobSpawn request;
            request.mMobName = cMobKinds[mRandom() % std::size(cMobKinds)];
            request.mHealthScale = cHealthScale;
            request.mExitSpawnName = "exit";
            request.mUseSpawnPos = true;
            request.mSpawnPos = mField.GetMobPlace(index);
            KZPost<MobSpawn>(cNoHandle, cSubscribers, request);
            // This holds only if the post has the mob spawned before it returns and new mobs go to
            // the end of the list. Otherwise the place would be tied to the wrong mob.
            mMobs[index] = gMobSystem->GetMobs().back();
        }
    }

    void CheckScene(u32 deaths, u32 spawns, u32 hits) const {
        u32 alive = 0, walking = 0, inRange = 0, fighting = 0;
        for (const Mob* mob : mMobs) {
            // mMobs has only the latest mob of each place, so those still dying are left out here
            // and show up in the difference printed below.
            alive += mob && !mob->IsDead();
            walking += mob && mob->GetMovementController()->GetState().mNextNode;
        }
        for (const Tower* tower : gTowerSystem->GetTowers()) {
            const TowerController& weapon = *tower->GetController(0);
            KZArray<Mob*> mobs;
            gMobSystem->GetMobsInRing(GetPosition(tower), weapon.GetMinRange(), weapon.GetMaxRange(), mobs);
            inRange += static_cast<u32>(mobs.size());
            // Counts on Aim and every state after it in the enum being states of fighting.
            fighting += weapon.GetState() >= TowerControllerState::Aim;
        }
        const auto numTowers = static_cast<u32>(gTowerSystem->GetTowers().size());
        std::printf(
            "%u towers (%u fighting), %u mobs (%u walking, %zu more dying), %u in range; "
            "a step has %u deaths, %u spawns and %u hits\n",
            numTowers, fighting, alive, walking, gMobSystem->GetMobs().size() - alive, inRange / numTowers,
            deaths / cTimedSteps, spawns / cTimedSteps, hits / cTimedSteps);
        Require(numTowers == mField.mPads.size() && fighting > numTowers * 3 / 4, "too few towers fight");
        Require(alive == mMobs.size() && walking > alive * 3 / 4, "too few mobs walk");
        // For a goal of 70 this lets whole numbers from 60 to 80 pass.
        Require(std::abs(static_cast<f32>(inRange / numTowers) / cMobsInRange - 1.0f) < 0.15f,
                "the density is off");
        Require(std::min(deaths, spawns) >= mMobs.size() / cLifetime * cTimedSteps,
                "too few mobs come and go");
        // ReplaceOldestMobs itself deals one blow for each death, so only a count well above the
        // deaths shows that the towers hit.
        Require(hits > deaths * 2, "the towers do not hit");
        Require(gpStatsManager->GetStatValue(1, KZStat::Score) > 0.0f, "nothing scores");
    }

    // Each tower looks at every mob for the weakest one in range.
    f64 TimeFlatScan() const {
        // Holds just what the scan needs, packed together and copied before the clock starts.
        // Every mob and every pad's tower has to exist, which CheckScene has required just before.
        struct FlatMob {
            KZVector3 mPosition;
            f32 mHealth;
        };
        std::vector<FlatMob> mobs;
        for (const Mob* mob : mMobs)
            mobs.push_back({GetPosition(mob), mob->GetBaseHealth()});
        const auto scan = [&] {
            for (const BuildableBlock* pad : mField.mPads) {
                const KZVector3 centre = pad->GetBuildPosition();
                const f32 range = pad->GetOccupantTower()->GetController(0)->GetMaxRange();
                const FlatMob* best = nullptr;
                for (const FlatMob& mob : mobs)
                    if ((mob.mPosition - centre).LengthSquared() <= range * range &&
                        (!best || mob.mHealth < best->mHealth))
                        best = &mob;
                bench::Keep(best);
            }
        };
        f64 best = 1e30;
        for (u32 turn = 0; turn < 5; ++turn)
            best = std::min(best, bench::Seconds(scan));
        return best;
    }

    Field mField;
    std::vector<KZSafePtr<Mob>> mMobs; // by their place on the roads
    std::vector<u32> mOrder;           // in which the places get their mobs
    std::mt19937 mRandom{1};
    u32 mNumSpawned = 0;
};

GameScript Fight(u32 numTowers, bool withBuilding, BattleResult* result) {
    const MissionChoice landfall = {"Beta/Landfall.mission"};
    co_await StartMission(landfall);
    Battle battle(numTowers);
    co_await battle.Prepare();
    co_await battle.MeasureMeanStep(result);
    std::printf("mean step %.2f ms, flat scan %.2f ms, peak memory %.0f MiB\n", result->mMeanStep * 1e3,
                result->mFlatScan * 1e3, GetPeakMebibytes());
    if (withBuilding)
        co_await battle.MeasureWorstStep(result);
}

BattleResult MeasureBattle(u32 numTowers, u32 numThreads, bool withBuilding = false) {
    // The line is left open for the child to carry on. RunAlone flushes this part before the fork,
    // so it comes first.
    std::printf("On %u threads: ", numThreads);
    return RunAlone<BattleResult>(
        numThreads, [=](BattleResult* result) { return Fight(numTowers, withBuilding, result); });
}

struct LoadResult {
    bool mExists = false;
    f64 mSeconds = 0.0;
};

// From the choice in the menus until the mission runs. The memory is that of a mission that is also drawn.
GameScript Load(u32 index, LoadResult* result) {
    KZArray<const MissionDescription*> missions = gpGameUI->GetMissionDescriptions();
    // The index counts only the missions that remain, so each child has to filter in the same way
    // for MeasureSlowestLoad to visit every one once.
    std::erase_if(missions, [](const MissionDescription* mission) {
        return mission->mMultiplayerMode != MultiplayerMode::SinglePlayer;
    });
    result->mExists = index < missions.size();
    // mExists is then false, which tells MeasureSlowestLoad that the last mission is behind it.
    if (!result->mExists)
        co_return;
    const MissionChoice choice = {gpGameUI->GetMissionAssetFileName(missions[index]->mName).GetUtf8Ptr()};
    const Clock::time_point start = Clock::now();
    co_await StartMission(choice);
    result->mSeconds = GetSecondsSince(start);
    Require(IsPlaying(), "a mission does not load");
    // Drawing starts after the time has been taken, so it adds to the peak memory and not to the
    // seconds.
    gpGraphicsManager->SetDrawingEnabled(true);
    co_await Frames(5);
    std::printf("%s: loaded in %.0f ms, peak memory %.0f MiB\n", choice.mAssetName.c_str(),
                result->mSeconds * 1e3, GetPeakMebibytes());
}

f64 MeasureSlowestLoad() {
    f64 slowest = 0.0;
    for (u32 index = 0;; ++index) {
        // Only the child has a game that can list the missions, so the parent asks for one index
        // after another until a child finds none there.
        const auto result = RunAlone<LoadResult>(8, [=](LoadResult* out) { return Load(index, out); });
        if (!result.mExists)
            return slowest;
        slowest = std::max(slowest, result.mSeconds);
    }
}

} // namespace

int main(int argc, char** argv) {
    const TemporaryPlayerFolder folder;
    if (argc == 3) {
        MeasureBattle(static_cast<u32>(std::atoi(argv[1])), static_cast<u32>(std::atoi(argv[2])));
        return 0;
    }
    bench::Report("loading the largest mission, to 1 s", MeasureSlowestLoad(), 1.0);
    const BattleResult eight = MeasureBattle(1000, 8, true);
    bench::Report("battle: mean step on 8 threads, to 0.03 s", eight.mMeanStep / cFrameTime, 0.5);
    bench::Report("battle: worst step with a tower built and one sold, to 0.03 s",
                  eight.mWorstStep / cFrameTime, 1.0);
    const BattleResult one = MeasureBattle(1000, 1);
    bench::Report("battle: step on one thread, to every tower scanning every mob",
                  one.mMeanStep / one.mFlatScan, 8.0);
    // Compares 4,000 towers and 40,000 mobs with the 1,000 and 10,000 of the battle on 8 threads.
    // A cost in step with the size gives 4, and one that grew with towers times mobs would give
    // 16.
    bench::Report("battle: step with 4 times the mobs and towers",
                  MeasureBattle(4000, 8).mMeanStep / eight.mMeanStep, 5.0);
}
