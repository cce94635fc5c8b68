/*
 * Checks how mobs find their way, turn, push each other aside and appear on the screen. The first
 * tests step single movers by hand along roads written straight into the housing's path graph,
 * while the later ones let whole mobs walk through levels drawn as text. Two placements matter
 * throughout: the simulated one, which advances in fixed steps, and the seen one, which must look
 * smooth at other frame rates. A random fight and a crowd run on several thread counts then check
 * that routes, cores and results hold up under load.
 */
#include "tests/game/core/mobs/mobtest.h"

#include <set>

namespace {

class Movement : public MobTest {
protected:
    // Makes the housing's graph a single road, and returns a mover at its start that has found the route.
    static PathMovementController* AddMover(const KZArray<KZVector3>& road, const KZVector3& direction) {
        // The graph is shared and rewritten on each call, so a mover from an earlier call has lost
        // its road. Step only the latest one.
        PathGraph* graph = gPathSystem->GetPathGraph(cHousingName);
        graph->Clear();
        PathNode* last = nullptr;
        for (const KZVector3& position : road) {
            PathNode* node = graph->AddNode(position, PathNodeKind::Road);
            // The exchange hands over the previous node and remembers the new one, which chains
            // the points in order. On the first pass the previous node is null.
            graph->AddEdge(std::exchange(last, node), node, false);
        }
        graph->SetDestinationNode(last);

        auto* object = KZCreate<KZGameObject3D>();
        object->SetPosition(road.front());
        // An object's forward vector points against its direction of travel, hence the minus sign.
        // The placement must be complete before TakeOwnerPlacement reads it.
        object->GetWorldPlacement().SetOrientation(-direction, KZVector3::cUnitZ);
        auto* mover = object->AddComponent<PathMovementController>();
        mover->TakeOwnerPlacement();
        mover->SetDestination(cHousingName);
        // This step finds the route, so the caller's first own step already steers.
        mover->Step(cMovementStep);
        return mover;
    }
};

// Columns run along +X and rows along Y, as in GetTileCenter(column, row). G is the gate where
// mobs come and go, at (0, 2) here, and H marks the housing.
const std::vector<std::string> cField = {"..............", //
                                         "...........HH.", //
                                         "G..........HH.", //
                                         "..............", //
                                         ".............."};

TEST_F(Movement, TurnsAreLimited) {
    BuildLevel(cField);
    // The route leads along +X. Angles are degrees, counter-clockwise from there.
    const struct {
        // The turn is what one step may add to a heading. From 30 degrees the mover gets only 5.4
        // closer, to 24.6. Sharp turns have a fixed side: 80 and -80 both go 45 to the left, 170
        // and -170 both go 90 to the right, even where that leads away from the route at first.
        f32 mHeading, mTurn;
    } cases[] = {{4, -2.8f}, {30, -5.4f}, {-30, 5.4f}, {80, 45}, {-80, 45}, {170, -90}, {-170, -90}};
    for (const auto& [heading, turn] : cases) {
        const f32 angle = heading * cDegreesToRadians;
        const KZVector3 before(std::cos(angle), std::sin(angle), 0);
        PathMovementController* mover = AddMover({{100, 100, 0}, {900, 100, 0}}, before);
        mover->Step(cMovementStep);
        const KZVector3& after = mover->GetState().mDirection;
        // The arctangent of cross and dot product gives the signed angle from the old to the new
        // direction, positive to the left.
        EXPECT_NEAR(std::atan2(before.Cross(after).z, before.Dot(after)) / cDegreesToRadians, turn, 0.1f)
            << heading;
    }
}

TEST_F(Movement, EveryBendIsPassedAtEverySpeed) {
    BuildLevel();
    // At -180 degrees the road doubles back on itself, and at 0 it is straight.
    for (f32 degrees = -180; degrees < 180; degrees += 15) {
        for (const f32 speed : {10.0f, 50.0f, 200.0f}) {
            const f32 angle = degrees * cDegreesToRadians;
            const KZVector3 corner(200, 100, 0),
                end = corner + 80 * KZVector3(std::cos(angle), std::sin(angle), 0);
            PathMovementController* mover = AddMover({{100, 100, 0}, corner, end}, KZVector3::cUnitX);
            mover->SetSpeed(speed);
            // The road is 180 long, so walking 250 leaves 70 for the detours of a turn.
            for (f32 walked = 0; walked < 250; walked += speed * cMovementStep)
                mover->Step(cMovementStep);
            EXPECT_TRUE(mover->GetState().mArrived) << degrees << " degrees at " << speed;
            EXPECT_LT((mover->GetState().mPosition - end).Length(), 30.0f) << "it stops there";
        }
    }
}

// The simulation turns to the left and to the right in turn on its way to the right.
TEST_F(Movement, AMoverIsHardlySeenToSwayAtABend) {
    BuildLevel();
    // The second leg leads down and back, a turn of about 120 degrees to the right, so any turn to
    // the left that shows is sway.
    PathMovementController* mover = AddMover({{100, 100, 0}, {200, 100, 0}, {160, 30, 0}}, KZVector3::cUnitX);
    mover->SetSpeed(100);
    KZVector3 forward = -KZVector3::cUnitX;
    f32 turnedLeft = 0;
    while (!mover->GetState().mArrived) {
        mover->Step(cMovementStep);
        // Step moves the simulation and Update then brings the seen placement along, in the order
        // of a frame.
        mover->Update(cMovementStep);
        const KZVector3 next = GetSeenPlacement(static_cast<KZGameObject3D*>(mover->GetOwner())).mForward;
        // For unit vectors the cross product's z is the sine of the turn, about its size in
        // radians when small. Only left turns are added up, and 0.1 allows some 6 degrees in all.
        turnedLeft += std::max(std::exchange(forward, next).Cross(next).z, 0.0f);
    }
    // The last leg runs along (-0.50, -0.87), so the reversed vector should end near a y of 0.87.
    EXPECT_GT(forward.y, 0.7f) << "It points against the direction of travel.";
    EXPECT_LT(turnedLeft, 0.1f);
}

TEST_F(Movement, SmallMobsGiveWayAndLargeOnesDoNot) {
    BuildLevel(cField);
    // At equal speeds the two stay side by side, and keep pushing for the whole walk.
    Describe("colossus").mSpeed = Describe("drifter").mSpeed;
    const KZVector3 start = GetTileCenter(0, 2);
    // Starts the mobs 1 unit apart, lets them walk for 5 s and returns copies of their positions,
    // since the mobs are removed before the next group starts. The extra frame completes the
    // removal.
    const auto walk = [&](std::initializer_list<const char*> names) {
        KZArray<Mob*> mobs;
        for (const char* name : names)
            mobs.push_back(SpawnMobAt(name, start + KZVector3(0, static_cast<f32>(mobs.size()), 0)));
        RunFor(5);
        KZArray<KZVector3> positions;
        for (const Mob* mob : mobs)
            positions.push_back(GetPosition(mob));
        gMobSystem->DespawnAllMobs();
        RunFrames(1);
        return positions;
    };
    const auto alone = walk({"colossus"}), mixed = walk({"colossus", "drifter"}),
               equal = walk({"drifter", "drifter"});
    // The colossus must end within 2 units of where it walks alone, so the drifter did all the
    // yielding. Two drifters share it and end farther apart.
    EXPECT_LT((mixed[0] - alone[0]).Length(), 2.0f);
    EXPECT_GT((mixed[0] - mixed[1]).Length(), 20.0f);
    EXPECT_GT((equal[0] - equal[1]).Length(), 35.0f);
}

TEST_F(Movement, AMobWalksAroundANewTower) {
    BuildLevel(cField);
    Mob* mob = SpawnMob("drifter");
    RunFor(2);
    KZVector3 ahead;
    ASSERT_TRUE(mob->GetMovementController()->PredictPosition(5, &ahead));
    // Rounds the predicted point to the nearest tile centre, as centres lie on multiples of 60: an
    // x of 437 gives 7.28 tiles, hence 420. The tower thus lands on the route the mob was about to
    // take.
    const KZVector3 tower(std::round(ahead.x / 60) * 60, std::round(ahead.y / 60) * 60, 0);
    SetBlocked(tower, true);
    f32 nearest = cMaxFloat;
    EXPECT_TRUE(RunUntil([&] {
        // The condition is evaluated as the mob walks, so it also records the closest approach.
        nearest = std::min(nearest, (GetPosition(mob) - tower).Length());
        return mob->IsHeadingToExit();
    }));
    EXPECT_GT(nearest, 43.0f); // the corner of the tower's tile
}

TEST_F(Movement, PredictionsComeTrue) {
    BuildLevel(cField);
    // A tower on the straight way from the gate forces a bend, so the predictions can't simply
    // extend a line.
    SetBlocked(GetTileCenter(3, 2), true);
    KZSafePtr<Mob> mob = SpawnMob("drifter");
    RunFor(2);
    const PathMovementController& mover = *mob->GetMovementController();
    KZVector3 soon, later, again, now;
    // Asking for 1.5 s again after 4.5 s shows that a prediction leaves nothing behind that
    // changes the next. One of 0.05 s must return the current position exactly.
    ASSERT_TRUE(mover.PredictPosition(1.5f, &soon) && mover.PredictPosition(4.5f, &later) &&
                mover.PredictPosition(1.5f, &again) && mover.PredictPosition(0.05f, &now));
    EXPECT_EQ(soon, again);
    EXPECT_EQ(now, GetPosition(mob));
    const MobTargetPriorityInfo info = mob->GetTargetPriorityInfo();
    const f32 start = GetMissionTime();

    // At 0.03 s a frame, 50 frames make the 1.5 s of the first prediction and 100 more the 4.5 s
    // of the second.
    RunFrames(50);
    EXPECT_LT((GetPosition(mob) - soon).Length(), 2.0f);
    RunFrames(100);
    EXPECT_LT((GetPosition(mob) - later).Length(), 2.0f);

    // The times follow the graph's edges, and the mob cuts corners and turns at the first pickup.
    ASSERT_TRUE(RunUntil([&] { return mob->IsHeadingToExit(); }));
    // The real time may be 0.6 to 1.0 of the estimate, so a mob may arrive early but not late.
    EXPECT_THAT((GetMissionTime() - start) / info.mTimeToHousing, testing::FloatNear(0.8f, 0.2f));
    RunFrames(3);
    EXPECT_EQ(mob->GetTargetPriorityInfo().mTimeToHousing, cNoPathTime);
    ASSERT_TRUE(RunUntil([&] { return !mob; }));
    EXPECT_THAT((GetMissionTime() - start) / info.mTimeToExit, testing::FloatNear(0.8f, 0.2f));
}

// At low rates, and in fast forward, a frame takes several steps of a bend.
TEST_F(Movement, AChargerIsAsFastAtAnyFrameRate) {
    BuildLevel({"G... .... ....", //
                "   . .  . .HH.", //
                "   . .  . .HH.", //
                "   ...  ... .."});
    std::vector<f32> times;
    // The first time is the yardstick for the others, so its own comparison always holds. Each
    // strider must be gone before the next one starts.
    for (const f32 frameTime : {0.03f, 0.06f, 0.09f}) {
        mFrameTime = frameTime;
        const f32 start = GetMissionTime();
        const KZSafePtr<Mob> strider = SpawnMob("strider");
        EXPECT_TRUE(RunUntil([&] { return !strider; }));
        times.push_back(GetMissionTime() - start);
        EXPECT_NEAR(times.back(), times.front(), 1.2f) << frameTime;
    }
}

// The simulation takes 33 steps a second, which nobody may notice on the screen.
TEST_F(Movement, MobsAreSeenToWalkEvenly) {
    BuildLevel(cField);
    Mob* thief = SpawnThief();
    PowerCore* core = thief->GetCarriedCores()[0];
    RunFor(4); // It has turned homewards.
    const f32 speed = thief->GetMovementController()->GetSpeed();
    const struct {
        // The cases cover frames shorter than a step, frames longer than one, and time running
        // three times as fast.
        f32 mFrameTime, mTimeScale;
    } cases[] = {{1 / 60.0f, 1}, {1 / 144.0f, 1}, {1 / 60.0f, 3}, {1 / 25.0f, 1}};
    f32 strayed = 0;
    for (const auto& [frameTime, timeScale] : cases) {
        mFrameTime = frameTime;
        gTimeScale = timeScale;
        // A few frames let the display settle at the new rate before anything is measured.
        RunFrames(3);
        for (u32 frame = 0; frame < 20; ++frame) {
            const KZVector3 before = GetSeenPlacement(thief).mPosition;
            RunFrames(1);
            const KZVector3 now = GetSeenPlacement(thief).mPosition;
            // The distance seen in each single frame must be within 2 percent of speed times
            // elapsed game time.
            EXPECT_NEAR((now - before).Length() / (speed * frameTime * timeScale), 1, 0.02f) << frameTime;
            EXPECT_GT(GetSeenPlacement(thief).mForward.Dot(thief->GetWorldPlacement().mForward), 0.999f);
            // The simulated offset between core and thief is the reference. What the seen offset
            // differs from it is summed over 4 cases of 20 frames, hence the 80 below.
            const KZVector3 held = GetPosition(core) - GetPosition(thief);
            strayed += (GetSeenPlacement(core).mPosition - now - held).Length();
        }
    }
    // The bound after the death counts on normal speed, as it has no time scale in it.
    gTimeScale = 1;
    EXPECT_LT(strayed / 80, 0.3f) << "Its core stays with it.";

    Kill(thief);
    // These 20 frames of 1/25 s make 0.8 s, in which the dying mob still exists. It must come to
    // rest without a jump on the screen.
    for (u32 frame = 0; frame < 20; ++frame) {
        const KZVector3 before = GetSeenPlacement(thief).mPosition;
        RunFrames(1);
        EXPECT_LT((GetSeenPlacement(thief).mPosition - before).Length(), speed * mFrameTime * 1.02f);
    }
}

// Six that begin in one place push each other aside, and take sharp turns.
TEST_F(Movement, MobsAreSeenToRiseFacingTheirWayAndToTurnSmoothly) {
    BuildLevel(cField);
    mFrameTime = 1 / 60.0f;
    struct {
        KZSafePtr<Mob> mMob;
        KZVector3 mForward, mSeenForward;
    } walkers[6];
    for (auto& walker : walkers) {
        walker.mMob = SpawnMob("skitter");
        walker.mSeenForward = -KZVector3::cUnitX;
    }
    f32 sharpest = 0, sharpestSeen = 0;
    const auto turn = [](KZVector3* forward, const KZVector3& next) {
        // Rounding can lift the dot product of two equal directions just above 1, where the
        // arccosine is not a number, hence the limit.
        return std::acos(std::min(std::exchange(*forward, next).Dot(next), 1.0f));
    };
    EXPECT_TRUE(RunUntil([&] {
        bool isAnyLeft = false;
        for (auto& [mob, forward, seenForward] : walkers) {
            if (!mob)
                continue;
            isAnyLeft = true;
            if (mob->GetState() == MobState::Appear) {
                // While a mob rises its simulated heading is taken over anew, so turns made on the
                // spot don't count.
                forward = mob->GetWorldPlacement().mForward;
                EXPECT_LT(GetSeenPlacement(mob).mForward.x, -0.99f);
            }
            sharpest = std::max(sharpest, turn(&forward, mob->GetWorldPlacement().mForward));
            sharpestSeen = std::max(sharpestSeen, turn(&seenForward, GetSeenPlacement(mob).mForward));
        }
        return !isAnyLeft;
    }));
    // Some mob must really have jerked by over 0.7 radians between two frames, or the smooth
    // display below proves nothing. That one may turn by about 0.1 radians a frame.
    EXPECT_GT(sharpest, 0.7f);
    EXPECT_LT(sharpestSeen, 6.2f * mFrameTime);
}

TEST_F(Movement, QueriesFindMobsWhereTheyStand) {
    BuildLevel(cField);
    Describe("drifter").mIsImmobile = true;
    Mob* near = SpawnMobAt("drifter", {100, 100, 0});
    // The distance to the other one is 50 in space, from 30 along Y and 40 up, but only 30 on the
    // ground. A ring up to 49 must therefore miss it, and one from 50 to 50 shows that both limits
    // are inclusive.
    Mob* far = SpawnMobAt("drifter", {100, 130, 40});
    SpawnMobAt("drifter", {10000, 100, 0});
    RunFor(2);
    const auto find = [](const KZVector3& centre, f32 inner, f32 outer) {
        KZArray<Mob*> mobs;
        gMobSystem->GetMobsInRing(centre, inner, outer, mobs);
        return mobs;
    };
    EXPECT_THAT(find({100, 100, 0}, 0, 49), testing::ElementsAre(near));
    EXPECT_THAT(find({100, 100, 0}, 50, 50), testing::ElementsAre(far));
    EXPECT_THAT(find({9990, 100, 0}, 0, 100), testing::IsEmpty());
    gpObjectManager->AddToDeleteList(near);
    RunFrames(1);
    EXPECT_THAT(find({100, 100, 0}, 0, 50), testing::ElementsAre(far));
}

// A long fight in a maze: mobs of every kind come at random, are hit at random, and towers come and go.
class RandomFight : public MobTest, public testing::WithParamInterface<f32> {
protected:
    static constexpr u16 cNumCores = 24;

    static f32 GetDistanceFromRoute(const Mob& mob) {
        const PathMovementState& state = mob.GetMovementController()->GetState();
        const PathGraph* graph = gPathSystem->GetPathGraph(mob.GetMovementController()->GetDestination());
        // After a change of the graph the stored nodes may be out of date, so they are not touched
        // until the mover has taken up the new revision.
        if (!state.mNextNode || state.mGraphRevision != graph->GetRevision())
            return 0.0f;
        const KZVector3 from = state.mCurrentNode->GetPosition(), leg = state.mNextNode->GetPosition() - from;
        // The clamp keeps the nearest point on the leg. For a leg from (0, 0) to (60, 0) and a mob
        // at (75, 20) the share of 1.25 becomes 1, and the distance is 25.
        const f32 share = KZClamp((state.mPosition - from).Dot(leg) / leg.LengthSquared(), 0.0f, 1.0f);
        return (state.mPosition - from - leg * share).Length();
    }

    // First gathers what the mobs carry, then holds every core against that list. An assertion
    // only leaves this method, so the caller has to ask for HasFatalFailure.
    void CheckCores() const {
        KZArray<const PowerCore*> carried;
        for (const Mob* mob : gMobSystem->GetMobs()) {
            if (!mob)
                continue;
            ASSERT_LE(mob->GetCarriedCores().size(), mob->GetDescription()->mCoreCapacity);
            for (const PowerCore* core : mob->GetCarriedCores()) {
                ASSERT_TRUE(core && !mob->IsDead() && core->GetHolder() == mob->GetHandle() &&
                            core->GetParent() == mob);
                carried.push_back(core);
            }
        }
        u32 numCores = 0;
        KZSet<i32> slots;
        for (const PowerCore* core : gPowerCoreSystem->GetCores()) {
            if (!core)
                continue;
            ++numCores;
            const bool isLoose = core->GetState() == PowerCoreState::Loose;
            // A core is in the housing, loose or carried, and exactly one of these. A lost core
            // gives 0, and one carried by two mobs gives 2.
            ASSERT_EQ(core->IsInHousing() + isLoose + std::ranges::count(carried, core), 1);
            // Inserting fails when two cores claim one slot. Cores outside the housing don't reach
            // the insertion.
            ASSERT_TRUE(!core->IsInHousing() || slots.insert(core->GetParentBoneIndex()).second);
        }
        ASSERT_EQ(numCores + gPowerCoreSystem->GetNumCoresExited(1), cNumCores);
        ASSERT_EQ(slots.size() + GetHousing()->GetNumFreeSlots(), GetHousing()->mMaxCores);
    }
};

TEST_P(RandomFight, EveryMobArrivesAndNoCoreGoesMissing) {
    BuildLevel({"G.....  ....", //
                "......  .HH.", //
                "   ...  .HH.", //
                "...... .....", //
                "...    ...  ", //
                "..........  ", //
                "..........  "},
               cNumCores);
    mFrameTime = GetParam();
    const char* const names[] = {"drifter", "skitter", "strider", "glider", "warden", "parasol",
                                 "shade",   "mender",  "blister", "brute",  "brood",  "colossus"};
    const KZVector3 sites[] = {GetTileCenter(2, 0), GetTileCenter(5, 2), GetTileCenter(0, 4),
                               GetTileCenter(4, 6), GetTileCenter(9, 5)};
    bool isBuilt[std::size(sites)] = {};
    const MessageSpy spawns(MessageType::MobSpawned), deaths(MessageType::MobDied),
        returns(MessageType::PowerCoreReturnedToCoreHousing);
    const MessageSpy exits(MessageType::MobReachedExit, [&](KZMessage* message) {
        const auto* mob = static_cast<Mob*>(gpObjectManager->GetObjectByHandle(message->mSender));
        EXPECT_LT((GetPosition(mob) - GetTileCenter(0, 0)).Length(), 80.0f);
    });

    // Each frame time gets a fight of its own, which is the same on every run.
    KZRandom random(static_cast<u32>(1.0f / mFrameTime));
    const auto happens = [&](f32 timesASecond) {
        // Turns a rate per second into a chance per frame. At 0.6 a second and 1/60 s a frame,
        // 1000 of the 100000 numbers count as a hit, so all frame rates see about as many events.
        return random.NextRange(0, 99999) < timesASecond * mFrameTime * 1e5f;
    };
    const auto choose = [&](size_t count) {
        return static_cast<size_t>(random.NextRange(0, static_cast<i32>(count) - 1));
    };
    const auto isOver = [&] {
        return gMobSystem->GetMobs().empty() &&
               gPowerCoreSystem->CountCoresInPlay(1) + gPowerCoreSystem->GetNumCoresExited(1) == cNumCores;
    };
    f32 farthest = 0.0f;
    RunUntil(
        [&] {
            const auto& mobs = gMobSystem->GetMobs();
            if (GetMissionTime() < 60 && happens(0.6f))
                SpawnMob(names[choose(std::size(names))]);
            // Carriers die eight times as often as others, which leaves cores lying about.
            for (const Mob* mob : mobs)
                if (mob && happens(mob->GetCarriedCores().empty() ? 0.005f : 0.04f))
                    Kill(mob);
            if (const size_t site = choose(std::size(sites)); happens(0.3f))
                SetBlocked(sites[site], isBuilt[site] = !isBuilt[site]);
            for (PowerCore* core : gPowerCoreSystem->GetCores())
                if (core && happens(0.1f))
                    core->TeleportToHousing();

            for (const Mob* mob : mobs)
                if (mob && !mob->IsDead())
                    farthest = std::max(farthest, GetDistanceFromRoute(*mob));
            CheckCores();
            // The field may be empty for a moment while mobs are still being sent, so the end only
            // counts after 60 s.
            return HasFatalFailure() || (GetMissionTime() > 60 && isOver());
        },
        400);

    // The loop above also ends at its time limit, so the result is asked for again.
    EXPECT_TRUE(isOver());
    EXPECT_EQ(exits.GetCount() + deaths.GetCount(), spawns.GetCount());
    EXPECT_LT(farthest, 75.0f); // a crowd pushes up to 35 aside, and sharp turns may start to the wrong side
    // The run is worth something only if all of this happened.
    EXPECT_TRUE(exits.GetCount() && deaths.GetCount() && returns.GetCount());
}

// The shortest frame needs about seven to fill one step, the longest covers more than eight steps.
INSTANTIATE_TEST_SUITE_P(FrameTimes, RandomFight, testing::Values(1 / 240.0f, 1 / 60.0f, 0.03f, 0.1f, 0.25f));

// The crowd is large enough to be stepped in parallel. Its last two mobs are alike and start in one place.
TEST(Crowds, WalkTheSameOnAnyNumberOfThreads) {
    const auto walk = [](const char* options) {
        // Each walk has a simulation of its own that ends with the lambda, so the course is copied
        // out as plain numbers first.
        Simulation simulation(options);
        simulation.BuildLevel();
        // As 1201 is prime, the 1200 mobs get different x values from -800 to 400, spread over
        // seven lanes.
        for (u32 i = 0; i < 1200; ++i)
            simulation.SpawnMobAt(i % 3 ? "drifter" : "skitter", {static_cast<f32>(i * 37 % 1201) - 800.0f,
                                                                  static_cast<f32>(i % 7) * 40.0f, 0});
        for (u32 twin = 0; twin < 2; ++twin)
            simulation.SpawnMobAt("drifter", {-500.0f, -200.0f, 0});
        simulation.RunFor(1.5f);
        std::vector<f32> course;
        for (const Mob* mob : gMobSystem->GetMobs())
            course.push_back(mob->GetWorldPlacement().mPosition.y);
        return course;
    };
    const std::vector<f32> alone = walk("-numjobthreads 1");
    // From only eight starting values of y, pushing must have made more than 1000. Only then does
    // the exact comparison of the two runs mean much.
    EXPECT_GT(std::set(alone.begin(), alone.end()).size(), 1000u);
    EXPECT_NE(alone[1200], alone[1201]);
    EXPECT_EQ(walk("-numjobthreads 8"), alone);
}

} // namespace
