#pragma once

// Gives the players their resources and their score, which are the statistics Resources and Score. The
// authority computes them on a fixed tick and publishes them through the network object; a client only copies
// them. Update job only.

#include "engine/messages/kzmessagetarget.h"
#include "game/core/descriptions/networkobjects.h"

class MissionSystem;
struct KZMessageData_MobDied;
struct ScoreSystemSettings;

// A client ignores larger numbers from its host, because the screens convert the statistics to integers.
constexpr f32 cLargestSentStat = 2e9f;

class ScoreSystem : public KZMessageTarget {
public:
    void SetMissionSystem(MissionSystem* missionSystem);
    // Takes one step of game time.
    void Update(f32 deltaTime);
    // Adds what the latest kills have earned to the scores at once, and not with the next tick.
    void BankKills();

    // A client reads the counts of the power cores from here.
    const ScoreSystemNetworkObject& GetScoreNetworkObject() const { return mNetworkObject; }

    KZNetworkObject* GetNetworkObject() override { return &mNetworkObject; }
    void OnNetworkObjectRegistered() override { mNetworkObject.SetOwner(this); }
    // The first snapshot registers a client's score system with the session.
    void SetUpOnce(u32 changedMembers) override;
    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    // What a player has earned since the last tick.
    struct Pending {
        f32 mBankedScore = 0.0f;
        f32 mBoostValue = 0.0f;
    };

    const ScoreSystemSettings* GetSettings() const;
    void Tick(u32 playerId, const ScoreSystemSettings& settings);
    void Publish();
    void HandleMobDied(const KZMessageData_MobDied& died);
    f32 GetMountainClimberScore(const KZMessageData_MobDied& died, const ScoreSystemSettings& settings);
    f32 GetTowerCosts(u32 playerId);

    ScoreSystemNetworkObject mNetworkObject;
    KZSafePtr<MissionSystem> mMissionSystem;
    f32 mTickTimer = 0.0f;
    f32 mTickPeriod = 0.0f;
    Pending mPlayerPending[2];
    u32 mWaveNumber = 1;
    bool mRegistered = false;
    bool mWaitingForTowerBuild = false;
    bool mResourceGrowthStopped = false;

    // What each player's towers cost. Many mobs may die in one frame, so it is summed once a frame and again
    // when a tower is added.
    f32 mTowerCosts[2] = {};
    std::pair<u32, size_t> mTowerCostsFrameAndCount{~0u, 0};

    KZ_CLASS(ScoreSystem, KZMessageTarget)
};
