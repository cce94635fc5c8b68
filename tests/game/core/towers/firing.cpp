/*
 * Lets towers fire at mobs and compares the damage, its timing and the drawn beams with what the
 * descriptions promise. Tests change the descriptions through references before they deploy a
 * tower, then run frames until a condition holds or a time has passed. Damage is read from the mob
 * itself or gathered from MobDamaged messages, whose spies must be alive while the frames run.
 * Where a test goes through several cases, it clears the field between them, so that no tower or
 * mob of one case affects the next.
 */
#include "tests/game/core/towers/towertest.h"

#include "engine/graphics/kzvisualcomponent.h"
#include "game/core/towers/towerfigures.h"
#include "game/graphics/beamdrawable.h"

namespace {

class Firing : public TowerTest {
protected:
    // The cast is unchecked, so this is only for towers whose drawable is a beam, here the gun and
    // the laser. The points come in pairs, the two ends of one streak or beam, and the array may
    // be empty while nothing is drawn.
    static const KZArray<KZVector3>& BeamOf(Tower* tower) {
        return static_cast<BeamDrawable*>(tower->GetComponent<KZDrawableVisualComponent>()->GetDrawable())
            ->GetPoints();
    }
    // Runs until the mob has taken its first damage.
    void RunUntilHit(const Mob* mob) {
        ASSERT_TRUE(RunUntil([&] { return DamageTo(mob) > 0; }, 10));
    }
};

TEST_F(Firing, DerivedValuesFollowTheFiringCycle) {
    // With a volley size of 0 the cool-down is ignored: the cycle is the period of 0.5, and 10 /
    // 0.5 gives 20. Three shots have two gaps between them, so the cycle is 2 * 0.2 + 2 = 2.4, and
    // 30 / 2.4 gives 12.5. A single shot has no gap, so its period of 5 does not count. A cycle of
    // 0 must give 0 damage per second, not a division by zero.
    const struct {
        u32 mVolleySize;
        f32 mPeriod, mCoolDown, mCycleTime, mDamagePerSecond;
    } cases[] = {{0, 0.5f, 9, 0.5f, 20}, {3, 0.2f, 2, 2.4f, 12.5f}, {0, 0, 0, 0, 0}, {1, 5, 0, 0, 0}};
    for (const auto& expected : cases) {
        TowerControllerDescription& weapon = WeaponOf("gun");
        weapon.mWeaponDamage = 10;
        weapon.mWeaponVolleySize = expected.mVolleySize;
        weapon.mWeaponFirePeriod = expected.mPeriod;
        weapon.mWeaponCoolDown = expected.mCoolDown;
        EXPECT_FLOAT_EQ(Describe("gun").GetAverageFiringCycleTime(), expected.mCycleTime);
        EXPECT_FLOAT_EQ(Describe("gun").GetTotalDamagePerSecond(), expected.mDamagePerSecond);
    }
    const TowerControllerDescription& inferno = WeaponOf("inferno");
    // The burn is added once, as a rate of its own, and not once for each shot.
    EXPECT_FLOAT_EQ(inferno.GetDamagePerSecond(),
                    inferno.mWeaponDamage / inferno.mWeaponFirePeriod +
                        GetAuraDescription("Auras/burn.aura")->GetDamagePerSecond());
}

// A volley takes up to four frames longer than described: one each to acquire and to aim, and one each for the
// timers to run out. A weapon without volleys carries the remainder over and loses nothing.
TEST_F(Firing, EveryWeaponDealsItsDescribedDamagePerSecond) {
    // Each level runs on its own clock, so this array needs an entry for every level. The last
    // clock has short frames but doubles the time scale, which makes a frame 0.04 s of game time.
    const struct { f32 mFrameTime, mTimeScale; } clocks[] = {{1 / 60.0f, 1}, {0.03f, 1}, {0.02f, 2}};
    for (const char* type : cTowerTypes) {
        for (u16 level = 0; level < 3; ++level) {
            SCOPED_TRACE(testing::Message() << type << " " << level);
            mFrameTime = clocks[level].mFrameTime;
            gTimeScale = clocks[level].mTimeScale;
            TowerControllerDescription& weapon = WeaponOf(type, level);
            // Without auras the weapon deals only its direct damage, so each hit can be compared
            // with an exact value. The auras go back into the description at the end of the round.
            const auto auras = std::exchange(weapon.mWeaponAuras, {});
            // A volley size of 0 counts as volleys of one shot. Such a weapon is measured over 40
            // cycles, one with volleys over 6.
            const u32 volley = std::max(weapon.mWeaponVolleySize, 1u),
                      cycles = weapon.mWeaponVolleySize ? 6 : 40;

            std::vector<f32> times, damages;
            const MessageSpy hits(MessageType::MobDamaged, [&](KZMessage* message) {
                // Multiplying by the time scale puts the times on the clock that the weapon's
                // periods use.
                times.push_back(GetMissionTime() * gTimeScale);
                damages.push_back(std::get<1>(*KZRead<MessageType::MobDamaged>(message)));
            });
            DummyFor(type);
            Deploy(type, level);
            // One hit more than the cycles contain is needed, because the measurement ends at the
            // first hit of the following cycle. Six volleys of 3 give 18 hits, and times[18] is
            // the nineteenth.
            ASSERT_TRUE(RunUntil([&] { return times.size() > cycles * volley; }));

            const f32 cycleTime = (times[cycles * volley] - times[0]) / static_cast<f32>(cycles);
            const f32 frame = mFrameTime * gTimeScale;
            // Flight times may shift the first and last hit by 0.15 s together. Spread over the
            // cycles, that is 0.025 s for 6 and less than 0.004 s for 40.
            const f32 flightJitter = 0.15f / static_cast<f32>(cycles);
            EXPECT_GT(cycleTime, weapon.GetFiringCycleTime() - flightJitter);
            EXPECT_LT(cycleTime, weapon.GetFiringCycleTime() + flightJitter +
                                     (weapon.mWeaponVolleySize ? 4 * frame : 0));
            // Damage per second times the cycle time is the damage of a cycle, and dividing by the
            // volley gives that of one hit: 12.5 * 2.4 / 3 = 10.
            EXPECT_THAT(damages, testing::Each(testing::FloatEq(weapon.GetDamagePerSecond() *
                                                                weapon.GetFiringCycleTime() /
                                                                static_cast<f32>(volley))));
            Clear();
            weapon.mWeaponAuras = auras;
        }
    }
}

// Mobs move in steps, so in a short frame the turret must catch up with one.
TEST_F(Firing, ShortFramesMakeNoGunStrongerAndNoTracerAShortOne) {
    // Measures one pass: a mob walks by the gun until it is 150 beyond the pad, and all damage
    // dealt on the way is added up. The way is the same at each frame rate, so the sums can be
    // compared.
    const auto measureDamage = [&](f32 frameRate) {
        f32 damage = 0;
        const MessageSpy hits(MessageType::MobDamaged, [&](KZMessage* message) {
            damage += std::get<1>(*KZRead<MessageType::MobDamaged>(message));
        });
        mFrameTime = 1 / frameRate;
        Tower* gun = Deploy("gun");
        const Mob* mob = SpawnMob("warden", 1000);
        f32 longestStreak = 0;
        EXPECT_TRUE(RunUntil(
            [&] {
                // The beam is looked at in each step, and it has no points to read while no tracer
                // is drawn.
                if (const KZArray<KZVector3>& points = BeamOf(gun); !points.empty())
                    longestStreak = std::max(longestStreak, (points[1] - points[0]).Length());
                return GetPosition(mob).x > GetPosition(GetHomePad()).x + 150;
            },
            30));
        // A streak must be longer than the way a tracer covers in 1/61 s. At 500 frames per second
        // one frame's travel would be only 1/500 s, so the length must not follow the frame time.
        EXPECT_GT(longestStreak, Describe("gun").mTracerSpeed / 61);
        Clear();
        return damage;
    };
    const f32 usual = measureDamage(60);
    EXPECT_GT(usual, 0);
    for (const f32 frameRate : {240.0f, 500.0f})
        EXPECT_NEAR(measureDamage(frameRate), usual, 0.15f * usual) << frameRate;
}

// A meteor's fire burns out before the next one falls, and an inferno keeps its own up.
TEST_F(Firing, TheFiguresOfATowerCountItsFires) {
    constexpr f32 cSeconds = 30;
    const std::pair<const char*, u16> cases[] = {{"meteor", 0}, {"meteor", 2}, {"inferno", 0}};
    for (const auto& [type, level] : cases) {
        const Mob* dummy = DummyFor(type);
        Deploy(type, level);
        // The average starts at the first hit, so that deploying and aiming do not lower it.
        RunUntilHit(dummy);
        RunFor(cSeconds - 0.5f);
        // The figures count the fire as well as the hits, so they are compared with the whole loss
        // of the dummy and not with the damage of single hits.
        const f32 damage = GetTowerFigures(Describe(type, level), 1, GetHomePad()).GetDamagePerSecond();
        EXPECT_NEAR(DamageTo(dummy) / cSeconds, damage, 0.05f * damage) << type << level;
        Clear();
    }
}

TEST_F(Firing, ZerosInDescriptionsCauseNoNaNAndNoEndlessFlight) {
    for (const char* name : {"shell", "meteor", "missile", "grenade"}) {
        // These values are set to 0 before any tower is deployed, so whatever is derived from them
        // during a flight has to cope with zeros.
        ProjectileDescription& shot = *gTowerSystem->GetProjectileDescription(name);
        shot.mMinFlightTime = shot.mMaxFlightTime = shot.mGravity = shot.mMinFireSpeed = shot.mMaxFireSpeed =
            0;
        shot.mPreImpactVelocityScale = shot.mTargetDetonationRange = shot.mTurnRatePerSecond = 0;
    }
    auto& tesla = WeaponOf<TeslaLightningControllerDescription>("tesla");
    tesla.mFiringBeamDuration = tesla.mSpecialMobHitEventPeriodTime = 0;
    WeaponOf<TemporalControllerDescription>("temporal").mFullWeaponDamageRange = 0;
    WeaponOf<ConcussionControllerDescription>("concussion").mProjectileFirePeriod = 0;
    Describe("gun").mTracerSpeed = 0;

    for (const char* type : cTowerTypes) {
        // The second dummy stands in the very place of the tower, so that even a range of 0 reaches it.
        for (const f32 range : {100.0f, 0.0f}) {
            SCOPED_TRACE(testing::Message() << type << " with range " << range);
            TowerControllerDescription& weapon = WeaponOf(type);
            weapon.mWeaponFirePeriod = weapon.mWeaponCoolDown = weapon.mMinimumRange = 0;
            weapon.mMaximumRange = range;
            Describe(type).mPitchDownLimit = 90;
            // With a range of 100 the dummy stands at 80, and with a range of 0 at the tower
            // itself, where the direction to the target has no length.
            const Mob* dummy = Dummy(0, range * 0.8f, 1e7f);
            const Tower* tower = Deploy(type);
            RunUntil(
                [&] {
                    // A NaN or an infinity in either term makes the sum not finite, so one check
                    // covers both the fire point and the health.
                    EXPECT_TRUE(
                        std::isfinite(tower->GetFirePointPosition().Length() + dummy->GetBaseHealth()));
                    for (const Projectile* shot : gTowerSystem->GetProjectiles())
                        EXPECT_TRUE(!shot || std::isfinite(GetPosition(shot).Length()));
                    // Ends the run at the first failure, which would otherwise be reported again
                    // in each of the frames that follow.
                    return HasFailure();
                },
                2);
            EXPECT_TRUE(std::isfinite(tower->GetController(0)->GetDamagePerSecond()));
            Clear();
            // Shots outlive the clearing of the field, and they have to end even with flight times
            // of 0.
            EXPECT_TRUE(RunUntil([] { return gTowerSystem->GetProjectiles().empty(); }, 15));
        }
    }
    // The pulse is replaced before it has grown.
    std::erase_if(mComplaints,
                  [](const std::string& text) { return text.find("Pulse radius") != text.npos; });
}

TEST_F(Firing, TheGunStreamsTracersAndReloads) {
    std::string events;
    const MessageSpy spy(MessageType::TriggerObjectEvent, [&](KZMessage* message) {
        const KZString& name = std::get<0>(*KZRead<MessageType::TriggerObjectEvent>(message));
        // Other events add an empty string, so only shots and reloads appear in the record.
        events += name == "gun_fires" ? "f" : name == "gun_reloads" ? "R" : "";
    });
    Describe("gun").mAnimate_ReloadWeaponPeriod = 3;
    Tower* gun = Deploy("gun");
    const Mob* dummy = Dummy(60, 90);
    u32 framesWithTracers = 0;
    RunUntil([&] {
        const KZArray<KZVector3>& points = BeamOf(gun);
        // Four points are two tracers in the air at once.
        framesWithTracers += points.size() == 4;
        // The two distances add up to the least on the straight line from the fire point to the
        // dummy. With offsets of 60 and 90 that is about 108 on the ground, so 135 leaves some
        // room for height and muzzles, but a tracer that flies past the target exceeds it.
        for (const KZVector3& point : points) // All lie between the muzzles and the target.
            EXPECT_LT((point - GetPosition(dummy)).Length() + (point - gun->GetFirePointPosition()).Length(),
                      135);
        return events.size() >= 13;
    });
    // A reload comes when two and a half cycles of two shots have been played.
    EXPECT_EQ(events, "fffffRfffffRf");
    EXPECT_GT(framesWithTracers, 30u);

    gMobSystem->DespawnAllMobs();
    RunFor(1);
    EXPECT_TRUE(BeamOf(gun).empty());
}

TEST_F(Firing, ABeamEndsOnTheShieldUnlessItPiercesIt) {
    for (const bool pierces : {true, false}) {
        // The number of stacks of the laser's second default aura decides whether the beam
        // pierces: 60 are enough here and 4 are not. The index depends on the order of the auras
        // in the description.
        Describe("laser").mDefaultAuras[1]->mStacks = pierces ? 60 : 4;
        Mob* dummy = Dummy(0, 120);
        Stack(dummy, "Auras/shield.aura", 1000);
        Tower* laser = Deploy("laser");
        RunFor(2);
        ASSERT_EQ(BeamOf(laser).size(), 4u) << "One beam is inside the mast.";
        // Point 3 is the far end of the second beam. It lies on the hit node when the beam
        // pierces, and otherwise short of it by the radius of the shield.
        EXPECT_NEAR((BeamOf(laser)[3] - GetTargetNodePosition(dummy, "l_hiteffect")).Length(),
                    pierces ? 0 : dummy->GetDescription()->mShieldImpactRadius, 1);
        // In both cases the mob loses health and shield, so the place where the beam ends says
        // nothing about whether damage passes through.
        EXPECT_GT(DamageTo(dummy), 0);
        EXPECT_LT(dummy->GetShieldTotal(), 1000);
        Clear();
    }
}

TEST_F(Firing, AnIdleAnimationFinishesItsCycleBeforeTheFirstShot) {
    Describe("tesla").mAnimate_FireWeapon = "retract";
    const Tower* tesla = Deploy("tesla");
    // No frame runs between this line and the arrival of the dummy, so the whole wait for the shot
    // is measured.
    const f32 start = GetMissionTime();
    RunUntilHit(Dummy(0, 80));
    EXPECT_NEAR(GetMissionTime() - start, 6, 0.3f);
    // Playing the animation named retract as the firing animation must not make the tower count as
    // retracted.
    EXPECT_TRUE(tesla->IsDeployed());
}

TEST_F(Firing, SuppressionAndAStoppedClockHoldTheFire) {
    const Mob* dummy = Dummy(0, 80);
    const Tower* gun = Deploy("gun");
    RunUntilHit(dummy);
    Stack(gun, "Auras/jammed.aura");
    // The damage is noted two frames after the aura is stacked, so hits that land in these frames
    // do not count against the silence.
    RunFrames(2);
    f32 damage = DamageTo(dummy);
    // The gun must be silent for the first 2.5 s and fire again before 4 s have passed, so the
    // suppression has to end in between.
    RunFor(2.5f);
    EXPECT_EQ(DamageTo(dummy), damage);
    RunFor(1.5f);
    EXPECT_GT(DamageTo(dummy), damage);

    // With a time scale of 0 frames still run, and RunFor still comes to its end, but no weapon
    // may advance.
    gTimeScale = 0;
    damage = DamageTo(dummy);
    RunFor(1);
    EXPECT_EQ(DamageTo(dummy), damage);
}

TEST_F(Firing, AConeHitsWhatIsInsideIt) {
    auto& weapon = WeaponOf<ConeTargetControllerDescription>("inferno");
    weapon.mAreaOfEffect = 60;
    weapon.mMaximumRange = 400;
    weapon.mDoTargetLOS = false;
    // Places a dummy on a circle of 300 around the pad. 0 degrees points along +y, and positive
    // angles turn towards +x.
    const auto dummyAt = [&](f32 degrees) {
        return Dummy(300 * std::sin(degrees * cDegreesToRadians),
                     300 * std::cos(degrees * cDegreesToRadians));
    };
    Mob* target = dummyAt(0);
    target->GetMovementController()->SetSpeed(0);
    Tower* inferno = Deploy("inferno");
    inferno->SetLeadAngle(0);
    // The designated target and the lead angle of 0 keep the turret pointing at 0 degrees when the
    // other two mobs appear.
    gTowerSystem->SetDesignatedTarget(target);
    RunFor(2);

    // The area of 60 degrees is the full opening, 30 to each side, so -28 lies just inside and 32
    // just outside. Both mobs come only after the turret has had 2 s to aim.
    const Mob *inside = dummyAt(-28), *outside = dummyAt(32);
    RunUntilHit(inside);
    EXPECT_EQ(DamageTo(outside), 0);
    EXPECT_FALSE(inside->GetAuraPropertyBag().HasStacks()) << "The aura joins in the next step.";
    RunFrames(1);
    EXPECT_TRUE(inside->GetAuraPropertyBag().HasStacks());
}

TEST_F(Firing, LightningJumpsToTheNearestMobsWithinReach) {
    auto& weapon = WeaponOf<TeslaLightningControllerDescription>("tesla");
    weapon.mWeaponDamage = 100;
    weapon.mChainLinkDamageScale = 0.5f;
    // The mobs stand 50 apart, and each jump halves the damage. Three links reach the fourth mob,
    // with 12.5, and leave the fifth alone. A reach of 120 would allow skipping one, but the
    // nearest is taken, so the result is the same. A reach of 50 is not enough for a distance of
    // exactly 50, and without links only the first mob is hit.
    const struct {
        u32 mLinks;
        f32 mReach;
        std::vector<f32> mDamages;
    } cases[] = {{3, 60, {100, 50, 25, 12.5f, 0}},
                 {3, 120, {100, 50, 25, 12.5f, 0}},
                 {3, 50, {100, 0, 0, 0, 0}},
                 {0, 60, {100, 0, 0, 0, 0}}};
    for (const auto& expected : cases) {
        weapon.mMaxChainLinkCount = expected.mLinks;
        weapon.mMaxChainLinkLength = expected.mReach;
        std::vector<const Mob*> mobs;
        for (const f32 y : {100.0f, 150.0f, 200.0f, 250.0f, 300.0f})
            mobs.push_back(Dummy(0, y));
        Deploy("tesla");
        // The run stops in the frame of the first damage, so the jumps must land in that same
        // frame, and no second strike can add to the sums.
        RunUntilHit(mobs[0]);
        for (size_t i = 0; i < mobs.size(); ++i)
            EXPECT_FLOAT_EQ(DamageTo(mobs[i]), expected.mDamages[i])
                << i << " with reach " << expected.mReach;
        Clear();
    }
}

TEST_F(Firing, APulseReachesMobsInTurnAndFallsOff) {
    auto& weapon = WeaponOf<TemporalControllerDescription>("temporal");
    weapon.mWeaponDamage = 100;
    weapon.mFullWeaponDamageRange = 100;
    weapon.mMaximumRange = 200;
    // At 100 per second the pulse needs 0.75 s for the way from 75 to 150. Damage is full up to
    // 100 and falls to nothing at 200, so the mob at 150, halfway, gets 50.
    weapon.mPulseRadiusRate = 100;
    const Mob *close = Dummy(0, 75), *far = Dummy(150, 0);
    Deploy("temporal");
    RunUntilHit(close);
    const f32 start = GetMissionTime();
    RunUntilHit(far);
    EXPECT_NEAR(GetMissionTime() - start, 0.75f, 0.1f);
    // In 0.8 s the pulse passes its full range of 200, and the exact 100 below shows that it has
    // not hit the close mob twice.
    RunFor(0.8f);
    EXPECT_FLOAT_EQ(DamageTo(close), 100);
    EXPECT_NEAR(DamageTo(far), 50, 0.5f);
}

TEST_F(Firing, ACircleWeaponHitsAllThatItCanSeeAndNeedNotWaitForTargets) {
    WeaponOf<ConcussionControllerDescription>("concussion").mRequiresTargetsToFire = false;
    Deploy("concussion");
    // There is no mob on the field yet, so this shot can come only from a weapon that needs no
    // target.
    EXPECT_TRUE(RunUntil([] { return CountInFlight() > 0; }, 1));

    // The first two stand equally far away and must be hurt equally. The third is out of reach at
    // 115, and the fourth is near enough at 90 but gets the stealth aura.
    const Mob *left = Dummy(-100, 0), *right = Dummy(100, 0), *beyond = Dummy(0, 115), *hidden = Dummy(0, 90);
    Stack(hidden, "Auras/stealth.aura");
    RunFor(20);
    EXPECT_GT(DamageTo(left), 0);
    EXPECT_EQ(DamageTo(right), DamageTo(left));
    EXPECT_EQ(DamageTo(beyond) + DamageTo(hidden), 0);
    // Grenades that have ended must leave the list, or it would grow with each shot.
    EXPECT_LT(gTowerSystem->GetProjectiles().size(), 8u) << "Some forty grenades have flown.";
}

} // namespace
