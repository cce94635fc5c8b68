/*
 * Gives tower tests a built level in a running simulation, with helpers that place towers, set up
 * targets and measure the outcome. The constructor loads the tower events, builds the level and
 * stops the drifter from moving, which Dummy relies on for its targets. A sound counter stands in
 * for the global audio manager until the destructor puts the old one back. Place returns right
 * after the placement, while Deploy runs the simulation until the tower is ready.
 */
#pragma once

#include "game/core/controllers/singletargetcontroller.h"
#include "game/core/descriptions/projectiledescription.h"
#include "game/core/missions/eventssystem.h"
#include "game/core/towers/boosttower.h"
#include "game/core/towers/tower.h"
#include "game/core/weapons/projectile.h"
#include "game/core/weapons/targets.h"
#include "tests/game/simulation.h"

#include <gmock/gmock.h>

#include <set>

inline constexpr const char* cTowerTypes[] = {"gun",        "inferno", "laser",   "cannon", "temporal",
                                              "concussion", "meteor",  "missile", "tesla"};

// Keeps track of the two looping cues, which play until somebody stops them.
struct LoopCounter : KZAudioManagerNone {
    // The handle is the running count of cues, so it starts at 1 and no two cues share one. A loop
    // stays in mLoops until it is stopped.
    u64 PlayPositionalCue(const KZString& cue, const KZVector3&, const KZVector3&, f32, f32,
                          RuntimeHandle) override {
        ++mNumPlayed;
        if (cue == "TOW_inferno_flame" || cue == "TOW_laser_beam")
            mLoops.insert(mNumPlayed);
        return mNumPlayed;
    }
    // Erasing a handle that is not in the set does nothing, so stopping any other cue is fine.
    void StopSound(u64 sound, u32) override { mLoops.erase(sound); }

    u64 mNumPlayed = 0;
    std::set<u64> mLoops;
};

// The game's towers with their sounds and particles, on a road with three pads on each side. A test fails when it
// leaves errors or warnings in the log.
class TowerTest : public testing::Test, public Simulation {
protected:
    TowerTest() {
        mEvents = KZCreate<EventsSystem>();
        mEvents->LoadEventAsset("Towers/towers.events");
        WaitForAssets({mEvents});
        BuildLevel();
        gMobSystem->GetMobDescription("drifter")->mIsImmobile = true;
        gMobSystem->GetMobDescription("drifter")->mSpeed = 0;
    }
    ~TowerTest() override {
        EXPECT_THAT(mComplaints, testing::IsEmpty());
        // The members die right after this body, and the Simulation base after them, so the global
        // must let go of mSounds here.
        gpAudioManager = mAudioManager;
        Discard(mEvents);
    }

    void Update(f32 deltaTime) override {
        gTowerSystem->DrawDebug(nullptr);
        Simulation::Update(deltaTime);
    }

    static TowerDescription& Describe(const char* type, u16 level = 0) {
        return *gTowerSystem->GetTowerDescription(type, level);
    }
    template <class Description = TowerControllerDescription>
    static Description& WeaponOf(const char* type, u16 level = 0) {
        // A cast to a reference throws when the controller is of another kind, so a wrong
        // Description ends the test instead of giving null.
        return dynamic_cast<Description&>(*Describe(type, level).mControllerDescriptions[0]);
    }
    static KZGameObject3D* TargetOf(const Tower* tower) {
        // The cast is unchecked: call this just for towers whose first controller is a
        // SingleTargetController.
        return static_cast<SingleTargetController*>(tower->GetController(0))->GetCurrentTarget();
    }
    static void Stack(const KZGameObject* object, const char* aura, f32 stacks = 1) {
        SendAuraStackMessage(object->GetHandle(), aura, stacks, cNoHandle, nullptr, cNoHandle, true);
    }
    static f32 DamageTo(const Mob* mob) { return mob->GetMaximumHealth() - mob->GetBaseHealth(); }
    static u32 CountInFlight() {
        return static_cast<u32>(
            std::ranges::count_if(gTowerSystem->GetProjectiles(),
                                  [](const Projectile* shot) { return shot && shot->IsInFlight(); }));
    }

    // Most tests use the middle pad of the first row.
    BuildableBlock* GetHomePad() const { return GetPad(1); }
    KZVector3 Near(f32 x, f32 y) const { return GetHomePad()->GetBuildPosition() + KZVector3(x, y, 0); }

    Tower* Place(const char* type, u16 level = 0, BuildableBlock* pad = nullptr) {
        Tower* tower = nullptr;
        EXPECT_TRUE(gTowerSystem->PlaceTowerOnBlock(type, level, 1, pad ? pad : GetHomePad(), &tower));
        return tower;
    }
    Tower* Deploy(const char* type, u16 level = 0, BuildableBlock* pad = nullptr) {
        Tower* tower = Place(type, level, pad);
        // The limit keeps a tower that never deploys from hanging the test. The failure is
        // recorded, and the tower is returned all the same.
        EXPECT_TRUE(RunUntil([&] { return tower->IsDeployed(); }, 5));
        return tower;
    }
    // It goes through the world, which must adopt the top pad.
    static BoostTower* PlaceBoost(BuildableBlock* pad) {
        auto* spawn = KZCreate<KZMessageData_TowerSpawn>();
        spawn->mTowerName = "boost";
        // The message carries a position and no pad, so the pad's build position has to select it.
        spawn->mBuildPos = pad->GetBuildPosition();
        spawn->mPlayerId = 1;
        KZPost<MessageType::TowerSpawn>(cNoHandle, cSubscribers, spawn);
        return pad->GetOccupantBoostTower();
    }
    BoostTower* DeployBoost(BuildableBlock* pad) {
        BoostTower* boost = PlaceBoost(pad);
        EXPECT_TRUE(RunUntil([&] { return boost->IsDeployed(); }, 5));
        return boost;
    }
    bool RunUntilFree(BuildableBlock* pad) {
        return RunUntil([&] { return pad->CanBuild(); }, 10);
    }

    // A mob that stands still at that offset from the home pad.
    Mob* Dummy(f32 x, f32 y, f32 health = 100000) {
        // SpawnMobAt takes a multiple of the described health. If that were 200, a wanted health
        // of 100000 would be passed as 500.
        return SpawnMobAt("drifter", Near(x, y), health / gMobSystem->GetMobDescription("drifter")->mHealth);
    }
    // Far enough for the weapons that have a minimum range, and near enough for all others.
    Mob* DummyFor(const char* type) { return Dummy(0, std::max(WeaponOf(type).mMinimumRange + 30, 80.0f)); }

    static PowerCore* DropCore(u32 index, const KZVector3& position) {
        PowerCore* core = gPowerCoreSystem->GetCores()[index];
        core->ReleaseHousingSlot();
        core->Drop();
        // Set last, after the core has left its housing, so that this is the position that stays.
        core->SetPosition(position);
        return core;
    }

    // Leaves the level as it was at the start.
    void Clear() {
        gMobSystem->DespawnAllMobs();
        for (BuildableBlock* pad : GetWorld()->mBuildableBlocks)
            if (pad && pad->GetOccupantTower())
                gTowerSystem->SellTower(pad, true);
        // Selling may take time to finish, so the simulation runs until both lists are empty.
        EXPECT_TRUE(RunUntil(
            [] { return gTowerSystem->GetTowers().empty() && gTowerSystem->GetBoostTowers().empty(); }, 10));
        RunFor(1.5f);
    }

    LoopCounter mSounds;

private:
    // Runs before the constructor's body, so the counter already receives what loading the events
    // and building the level play. It must stay below mSounds, because members are initialized in
    // the order of declaration.
    KZAudioManager* const mAudioManager = std::exchange(gpAudioManager, &mSounds);
    EventsSystem* mEvents = nullptr;
};
