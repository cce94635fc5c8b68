#include "game/core/progress/scoresystem.h"

#include "engine/core/kzgamemanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kzplayers.h"
#include "game/core/descriptions/gamesettings.h"
#include "game/core/descriptions/loadoutdescription.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/descriptions/scoresystemsettings.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/progress/statnames.h"
#include "game/core/towers/boosttower.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"
#include "game/core/world/gamesession.h"

namespace {

constexpr u32 cStateVersion = 3;

struct PublishedStat {
    KZStat mStat;
    f32 ScoreSystemNetworkObject::*mMembers[2];
};

using Values = ScoreSystemNetworkObject;
constexpr PublishedStat cPublishedStats[] = {
    {KZStat::Resources, {&Values::mPlayer1Resources, &Values::mPlayer2Resources}},
    {KZStat::Score, {&Values::mPlayer1Score, &Values::mPlayer2Score}},
    {KZStat::NumPowerCoresInHousing,
     {&Values::mPlayer1NumPowerCoresInHousing, &Values::mPlayer2NumPowerCoresInHousing}},
    {KZStat::NumPowerCoresLost, {&Values::mPlayer1NumPowerCoresLost, &Values::mPlayer2NumPowerCoresLost}},
    {KZStat::NumPowerCoresStarting,
     {&Values::mPlayer1NumPowerCoresStarting, &Values::mPlayer2NumPowerCoresStarting}},
};

u32 GetNumPlayers() {
    return IsTwoPlayerGame() ? 2 : 1;
}

bool IsMountainClimber(const ScoreSystemSettings* settings) {
    return settings && settings->mScoreSettingsOverride != ScoreSettingsOverride::None;
}

// The cores that are being carried off.
f32 GetCarriedCores(u32 player) {
    return GetStat(player, KZStat::NumPowerCoresStarting) - GetStat(player, KZStat::NumPowerCoresInHousing) -
           GetStat(player, KZStat::NumPowerCoresLost);
}

} // namespace

void ScoreSystem::SetMissionSystem(MissionSystem* missionSystem) {
    mMissionSystem = missionSystem;
}

const ScoreSystemSettings* ScoreSystem::GetSettings() const {
    const MissionDescription* mission = mMissionSystem ? mMissionSystem->GetMissionDescription() : nullptr;
    return mission ? mission->GetScoreSettings() : nullptr;
}

void ScoreSystem::Update(f32 deltaTime) {
    // Keeps publishing during the pause at the end of a match, so that the client receives the last changes.
    if (IsOnline() && IsAuthority())
        Publish();
    if (IsPaused() || (gpGameManager && gpGameManager->IsEnginePaused()) || deltaTime <= 0.0f ||
        !KZ_ASSERT(gpStatsManager, "Error: stats manager does not exist!"))
        return;
    if (!IsAuthority() || !mMissionSystem)
        return;

    if (const ScoreSystemSettings* settings = GetSettings(); settings && !mWaitingForTowerBuild) {
        mTickTimer += deltaTime;
        mTickPeriod = settings->mTickUpdateSpeed;
        if (mTickTimer >= mTickPeriod) {
            mTickTimer -= mTickPeriod;
            for (u32 id = 1; id <= GetNumPlayers(); ++id)
                Tick(id, *settings);
            std::ranges::fill(mPlayerPending, Pending());
        }
    }
    Publish();
}

void ScoreSystem::Tick(u32 playerId, const ScoreSystemSettings& settings) {
    const u32 player = MapPlayerIdToLocal(playerId);
    const Pending& pending = mPlayerPending[playerId - 1];
    f32 resources = GetStat(player, KZStat::Resources);
    if (!mResourceGrowthStopped) {
        const u32 steps = settings.mWaveStep ? mWaveNumber / settings.mWaveStep : 0;
        resources += static_cast<f32>(steps) * settings.mResourceGrowthSlope +
                     static_cast<f32>(settings.mResourceGrowthOffset);
    }
    f32 score = GetStat(player, KZStat::Score);
    if (!IsMountainClimber(&settings)) {
        const f32 multiplier =
            pending.mBoostValue * settings.mBoostValueConstant + static_cast<f32>(mWaveNumber);
        score += GetStat(player, KZStat::NumPowerCoresInHousing) * settings.mHousingCoreValueConstant *
                     multiplier +
                 settings.mInterestRate * resources +
                 GetCarriedCores(player) * settings.mLooseCoreValueConstant * multiplier;
    }
    gpStatsManager->SetStatValue(player, KZStat::Resources, resources);
    gpStatsManager->SetStatValue(player, KZStat::Score, score + pending.mBankedScore);
}

void ScoreSystem::BankKills() {
    for (u32 id = 1; id <= GetNumPlayers(); ++id)
        AddToStat(MapPlayerIdToLocal(id), KZStat::Score,
                  std::exchange(mPlayerPending[id - 1].mBankedScore, 0.0f));
}

void ScoreSystem::Publish() {
    for (u32 id = 1; id <= GetNumPlayers(); ++id) {
        for (const PublishedStat& published : cPublishedStats)
            mNetworkObject.Set(mNetworkObject.*published.mMembers[id - 1],
                               GetStat(MapPlayerIdToLocal(id), published.mStat));
    }
}

void ScoreSystem::SetUpOnce(u32 /*changedMembers*/) {
    if (gpGameSession && !std::exchange(mRegistered, true))
        gpGameSession->SetScoreSystem(this);
    if (IsAuthority())
        return;
    for (const PublishedStat& published : cPublishedStats) {
        for (const auto member : published.mMembers) {
            if (!(std::abs(mNetworkObject.*member) <= cLargestSentStat))
                mNetworkObject.*member = 0.0f;
        }
    }
    const bool hasEnded = gpGameSession && gpGameSession->GetWinners();
    for (const PublishedStat& published : std::span(cPublishedStats).first(2)) {
        // The scores that decided the match have come with its end, and older ones may still arrive after them.
        if (hasEnded && published.mStat == KZStat::Score)
            continue;
        for (u32 id = 1; id <= 2; ++id)
            gpStatsManager->SetStatValue(MapPlayerIdToLocal(id), published.mStat,
                                         mNetworkObject.*published.mMembers[id - 1]);
    }
}

void ScoreSystem::RegisterMessages() {
    Subscribe(MessageType::MobDied);
    Subscribe(MessageType::MobWave);
    Subscribe(MessageType::WaitForTowerBuildState);
    Subscribe(MessageType::AwardBonus);
}

void ScoreSystem::HandleMessage(KZMessage* message) {
    if (message->mType == MessageType::MobDied) {
        if (const KZMessageData_MobDied* died = KZRead<MessageType::MobDied>(message))
            HandleMobDied(*died);
        else
            KZLogPrintf(KZLogCategory::MobSystem, KZLogLevel::Error, "Invalid message data for MobDied");
    } else if (const bool* isWaiting = KZRead<MessageType::WaitForTowerBuildState>(message)) {
        mWaitingForTowerBuild = *isWaiting;
    } else if (const u32* wave = KZRead<MessageType::MobWave>(message)) {
        mWaveNumber = *wave;
        if (IsMountainClimber(GetSettings()) && *wave == mMissionSystem->GetWaveInfos().size())
            mResourceGrowthStopped = true;
    } else if (const auto* bonus = KZRead<MessageType::AwardBonus>(message)) {
        const auto [amount, playerBits] = *bonus;
        for (u32 id = 1; id <= 2; ++id) {
            if (playerBits & id)
                AddToStat(MapPlayerIdToLocal(id), KZStat::Resources, static_cast<f32>(amount));
        }
    }
    if (!message->IsHandled())
        KZMessageTarget::HandleMessage(message);
}

void ScoreSystem::HandleMobDied(const KZMessageData_MobDied& died) {
    if (!IsAuthority() || (died.mPlayerId != 1 && died.mPlayerId != 2))
        return;
    const ScoreSystemSettings* settings = GetSettings();
    mPlayerPending[died.mPlayerId - 1].mBankedScore +=
        IsMountainClimber(settings) ? GetMountainClimberScore(died, *settings) : died.mReward;
}

// A kill is worth more the richer the player is and the more cores are safe.
f32 ScoreSystem::GetMountainClimberScore(const KZMessageData_MobDied& died,
                                         const ScoreSystemSettings& settings) {
    const MountainClimber& climber = settings.mMountainClimber;
    const u32 player = died.mPlayerId;
    const f64 cores = GetStat(player, KZStat::NumPowerCoresInHousing) * climber.mHousingCoreValueConstant +
                      GetCarriedCores(player) * climber.mLooseCoreValueConstant;
    const f64 wealth = GetTowerCosts(player) * GetGameSettings().mGeneralGameSettings.mTowerResellMultiplier +
                       GetStat(player, KZStat::Resources);
    const DifficultyDescription* difficulty =
        gpGameMenus ? gpGameMenus->FindDifficultyDescription(gpGameMenus->GetSelectedDifficulty()) : nullptr;
    const f64 reward = f64{died.mReward} + died.mRemainingPeriodicSubSpawnScore;
    return static_cast<f32>(climber.mScoreMultiplier * reward *
                            (difficulty ? difficulty->mMountainClimberDifficultyMultiplier : 1.0f) *
                            (cores * wealth * climber.mInterestMultiplier + 1.0));
}

f32 ScoreSystem::GetTowerCosts(u32 playerId) {
    if (!gTowerSystem)
        return 0.0f;
    const std::pair<u32, size_t> now(
        gFrameCounter, gTowerSystem->GetTowers().size() + gTowerSystem->GetBoostTowers().size());
    if (std::exchange(mTowerCostsFrameAndCount, now) == now)
        return mTowerCosts[playerId - 1];

    for (u32 id = 1; id <= 2; ++id) {
        KZArray<Tower*> towers;
        KZArray<BoostTower*> boostTowers;
        gTowerSystem->GetTowersOfPlayer(id, &towers, &boostTowers);
        f32& costs = mTowerCosts[id - 1] = 0.0f;
        for (const Tower* tower : towers)
            costs += tower->GetTowerDescription()->mCost;
        for (const BoostTower* tower : boostTowers)
            costs += tower->GetBoostTowerDescription()->mCost;
    }
    return mTowerCosts[playerId - 1];
}

bool ScoreSystem::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    const auto serialize = [&](auto*... values) {
        return (KZSerialize(context, stream, isWriting, values) && ...);
    };
    u32 version = cStateVersion;
    return stream && serialize(&version) && version >= 1 && version <= cStateVersion &&
           serialize(&mTickTimer, &mTickPeriod, &mPlayerPending[0].mBankedScore,
                     &mPlayerPending[0].mBoostValue, &mPlayerPending[1].mBankedScore,
                     &mPlayerPending[1].mBoostValue, &mRegistered, &mWaveNumber) &&
           (version < 2 || serialize(&mResourceGrowthStopped)) &&
           (version < 3 || serialize(&mWaitingForTowerBuild));
}
