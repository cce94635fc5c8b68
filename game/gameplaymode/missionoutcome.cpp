#include "game/gameplaymode/missionoutcome.h"

#include "engine/core/kzstatsmanager.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kzplayers.h"
#include "game/core/descriptions/gamesettings.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/progress/scoresystem.h"
#include "game/core/world/gamesession.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace {

constexpr u32 cNobody = 0, cBothRivals = 3, cEverybody = ~0u; // masks of winners

f32 GetStat(u32 playerId, KZStat stat) {
    return gpStatsManager->GetStatValue(MapPlayerIdToLocal(playerId), stat);
}

void SetSentScore(u32 playerId, f32 score) {
    if (std::abs(score) <= cLargestSentStat)
        gpStatsManager->SetStatValue(MapPlayerIdToLocal(playerId), KZStat::Score, score);
}

u32 GetPlayersWithBestScore() {
    u32 players = cNobody;
    f32 best = 0.0f;
    for (const u32 playerId : {1u, 2u}) {
        const f32 score = GetStat(playerId, KZStat::Score);
        if (score >= best)
            players = (score == best ? players : cNobody) | playerId;
        best = std::max(best, score);
    }
    return players;
}

bool IsFieldClear(const MissionSystem* mission) {
    return mission && mission->IsScriptComplete() && !gMobSystem->HasPendingSpawns() &&
           std::ranges::none_of(gMobSystem->GetMobs(), [](const Mob* mob) { return mob != nullptr; });
}

// Returns no value until somebody has lost all cores.
std::optional<u32> FindWinnersByCores(bool isVersus) {
    u32 losers = cNobody;
    for (const u32 playerId : {1u, 2u}) {
        const f32 starting = GetStat(playerId, KZStat::NumPowerCoresStarting);
        if (starting != 0.0f && GetStat(playerId, KZStat::NumPowerCoresLost) == starting)
            losers |= playerId;
    }
    if (losers == cNobody)
        return std::nullopt;
    if (!isVersus)
        return cNobody;
    // Scores decide between rivals who lose their last cores at the same moment. Equal ones make neither a winner.
    if (losers == cBothRivals) {
        const u32 best = GetPlayersWithBestScore();
        return best == cBothRivals ? cNobody : best;
    }
    return cBothRivals & ~losers;
}

// Returns no value while the mission is still going on.
std::optional<u32> FindWinners(const GameSession& session, bool isTimeUp) {
    const bool isVersus = session.IsDuplicatedLevel();
    if (const std::optional<u32> winners = FindWinnersByCores(isVersus))
        return winners;
    if (isTimeUp || IsFieldClear(session.GetMissionSystem()))
        return isVersus ? GetPlayersWithBestScore() : cEverybody;
    return std::nullopt;
}

} // namespace

const char* ChooseMedal(const MissionDescription& mission, f32 score) {
    const struct {
        f32 mThreshold;
        const char* mName;
        const char* mWord;
    } medals[] = {{mission.mGoldScoreThreshold, "Gold", "gold"},
                  {mission.mSilverScoreThreshold, "Silver", "silver"},
                  {mission.mBronzeScoreThreshold, "Bronze", "bronze"}};
    for (const auto& medal : medals) {
        if (score < medal.mThreshold)
            continue;
        KZLogPrintf(KZLogCategory::GameplayMode, KZLogLevel::Verbose,
                    "Congratulations, your score of %.2f earned you a %s medal!", score, medal.mWord);
        return medal.mName;
    }
    KZLogPrintf(KZLogCategory::GameplayMode, KZLogLevel::Verbose,
                "Sorry, your score of %.2f was not enough to earn a medal.", score);
    KZLogPrintf(
        KZLogCategory::GameplayMode, KZLogLevel::Verbose,
        "You need to score the following in order to earn medals: (bronze: %.2f, silver: %.2f, gold: %.2f)",
        mission.mBronzeScoreThreshold, mission.mSilverScoreThreshold, mission.mGoldScoreThreshold);
    return "None";
}

void MissionOutcome::CheckMissionEnd(const GameSession& session, f32 step, RuntimeHandle sender) {
    if (!IsAuthority())
        return;
    if (IsDecided()) {
        mMissionEndDelay = std::max(mMissionEndDelay - step, 0.0f);
        return;
    }
    const bool isTimeUp =
        session.IsDuplicatedLevel() && mTimeSinceStart >= GetGameSettings().mVLFighterMaxDuration;
    mDecidedWinners = FindWinners(session, isTimeUp);
    if (!IsDecided())
        return;
    if (ScoreSystem* scoreSystem = session.GetScoreSystem()) {
        scoreSystem->BankKills();
        mDecidedWinners = FindWinners(session, isTimeUp);
    }
    auto* result = KZCreate<KZMessageData_MissionEnded>();
    result->mWinningPlayers = *mDecidedWinners;
    result->mHostPlayerScore = GetStat(1, KZStat::Score);
    result->mClientPlayerScore = IsTwoPlayerGame() ? GetStat(2, KZStat::Score) : 0.0f;
    KZPostDelayed<MessageType::MissionEnded>(isTimeUp ? 0.0f : mMissionEndDelay, sender, cSubscribers,
                                             result);
}

std::optional<u32> MissionOutcome::FindWinnersOfMatch() const {
    return mDecidedWinners ? mDecidedWinners : FindWinnersByCores(true);
}

void MissionOutcome::ReadScores(const KZMessageData_MissionEnded& result) {
    // The host, too, returns to the scores that decided the match.
    if (IsOnline()) {
        SetSentScore(1, result.mHostPlayerScore);
        SetSentScore(2, result.mClientPlayerScore);
    }
}

void MissionOutcome::AwardMedal(const GameSession& session, RuntimeHandle sender) {
    const MissionDescription* mission = session.GetMissionDescription();
    const char* medal = mission && !session.IsDuplicatedLevel()
                            ? ChooseMedal(*mission, GetStat(GetLocalPlayerId(), KZStat::Score))
                            : "None";
    KZPost<MessageType::MissionWon>(sender, cSubscribers, KZString(medal));
}

void MissionOutcome::AwardPlaytime(f32 missionTime, f32 threshold, RuntimeHandle sender) {
    const f32 due = missionTime - mCreditedPlaytime;
    if (due <= threshold)
        return;
    const f32 credit = threshold > 0.0f ? threshold : due;
    mCreditedPlaytime += credit;
    KZPost<MessageType::AwardPlaytimeCredit>(sender, cSubscribers, 1u, credit);
}
