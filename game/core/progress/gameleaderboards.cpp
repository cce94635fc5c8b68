/*
 * Prepares a mission's leaderboards when play begins and queues the uploads when it ends.
 * FindOrCreateLeaderboard has to run first: it creates the listeners and sets mLeaderboardName,
 * and with an empty name OnMissionEnded does nothing. BuildScoreUpload then compares the score
 * with the player's own entry and fills mIsHighScore and mUploadRecord, which the later steps
 * read. A stored statistics file is reported back by a message, upon which OnFileShared queues the
 * same record again with the file's handle. LeaderboardBlobData packs the figures into the limited
 * detail bytes of an entry and reads them back.
 */
#include "game/core/progress/gameleaderboards.h"

#include "engine/fileio/kzserialize.h"
#include "engine/graphics/device/kzdeviceconfig.h"
#include "engine/messages/kzpost.h"
#include "engine/online/kzleaderboards.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/online/kzuserstorage.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/progress/statnames.h"
#include "game/core/world/gamesession.h"

#include <cinttypes>
#include <ctime>

namespace {

constexpr KZLogCategory cLog = KZLogCategory::Online;
constexpr const char* cDeviceLeaderboard = "DeviceConfig";
constexpr const char* cLocalUserChapter = "chapter_ucc_local";
// Written in front of the details and compared for equality when they are read. Raise it when the
// layout changes, so that entries of another layout are rejected instead of misread.
constexpr u32 cBlobVersion = 2;
constexpr u32 cMissionStatsMask = 5;
// Just below 2^31 floats are 128 apart, so 2147483647 would round up to 2147483648 and no longer
// fit an i32.
constexpr f32 cMaxScore = 2147483520.0f; // the largest float that fits a leaderboard's score

// The order fixes the place of each figure in mStats and so in the uploaded bytes; changing it
// calls for a new cBlobVersion. The texts serve the log alone.
constexpr std::pair<KZStat, const char*> cBlobStats[LeaderboardBlobData::cNumStats] = {
    {KZStat::Score, "score ="},
    {KZStat::Resources, "resources ="},
    {KZStat::NumPowerCoresInHousing, "numPowerCoresInHousing ="},
    {KZStat::NumPowerCoresLost, "numPowerCoresLost ="},
    {KZStat::NumPowerCoresStarting, "numPowerCoresStarting ="},
    {KZStat::TowersBuilt, "towersBuilt ="},
    {KZStat::TowersSold, "towersSold ="},
    {KZStat::TowersUpgraded, "towersUpgraded ="},
    {KZStat::TowersDamageDone, "towersDamageDone ="},
    {KZStat::MobsNumSpawned, "mobsNumSpawned ="},
    {KZStat::MobsNumDestroyed, "mobsNumDestroyed ="},
};

// Returns null unless the leaderboards can be used.
KZLeaderboards* GetLeaderboards() {
    KZLeaderboards* leaderboards = gpOnlineManager ? gpOnlineManager->GetLeaderboards() : nullptr;
    return leaderboards && leaderboards->IsAvailable() ? leaderboards : nullptr;
}

// Creating the listeners and uploading the result both take the name from here, so IsMatch has to
// answer the same at the start and at the end of a mission.
const char* GetWinLossName(bool won) {
    if (IsMatch())
        return won ? "MP Wins" : "MP Losses";
    return won ? "SP Wins" : "SP Losses";
}

// Drops the fraction; a caller that wants rounding adds 0.5 first. The limit is applied before the
// cast because converting a float that does not fit is undefined. Negative scores and NaN fail the
// comparison and become 0.
u32 ToWholeScore(f32 score) {
    return score > 0.0f ? static_cast<u32>(std::min(score, cMaxScore)) : 0;
}

// Gives 0 when there is no listener, which BuildScoreUpload takes for a first score and
// UploadWinLoss for a count that starts now. The leaderboards are used without a null check, so
// the caller must have made it.
i64 GetOwnScore(const KZString& leaderboard) {
    const LeaderboardListener* listener = GetLeaderboards()->FindLeaderboard(leaderboard);
    return listener ? listener->GetOwnEntry().mScore : 0;
}

// Calls the function with a stream the size of an entry's details, and copies what it wrote.
template <class Write>
bool WriteDetails(KZLeaderboardUploadData* upload, Write&& write) {
    // The buffer is as large as mDetails, which bounds the copy below. If writing fails, the
    // upload is left as it was.
    KZStream stream;
    if (!stream.AllocateBuffer(upload->mDetails.size()) || !write(&stream))
        return false;
    upload->mDetailByteCount = static_cast<u32>(stream.GetPosition());
    std::copy_n(stream.GetBuffer(), stream.GetPosition(), upload->mDetails.begin());
    return true;
}

void LogLeaderboardData(const KZString& name, LeaderboardListenerStatus status) {
    const LeaderboardListener* listener = GetLeaderboards()->FindLeaderboard(name);
    if (!listener)
        return;
    if (status != LeaderboardListenerStatus::Ready) {
        KZLogPrintf(cLog, KZLogLevel::Verbose, "Leaderboard query for: (%s) %s", name.GetUtf8Ptr(),
                    KZDescribeLeaderboardFailure(status).GetUtf8Ptr());
        return;
    }
    KZLogPrintf(cLog, KZLogLevel::Verbose,
                "Received leaderboard data for: %s (%" PRIu64
                "), total leaderboard entry count = %d; downloaded entry count = %d",
                name.GetUtf8Ptr(), listener->GetHandle(), listener->GetTotalEntryCount(),
                listener->GetNumEntries());
    for (u32 i = 0; i < listener->GetNumEntries(); ++i) {
        const KZLeaderboardEntry& entry = *listener->GetEntry(i);
        KZLogPrintf(cLog, KZLogLevel::Verbose,
                    "  leaderboard entry index %d - UserID: (%" PRIu64
                    ") %s, GlobalRank = %d, Score = %" PRId64
                    "\n    blobBytesValid = %d, CustomDataHandle = %" PRIu64 ", 0x%" PRIx64,
                    i, entry.mUserId, entry.mUserName.GetUtf8Ptr(), entry.mGlobalRank, entry.mScore,
                    entry.mDetailByteCount, entry.mCustomDataHandle, entry.mCustomDataHandle);
        // Details are decoded for the current user's entry alone; the others get just the line
        // above.
        const bool isOwn = entry.mUserId == gpOnlineManager->GetCurrentUser()->GetUserId();
        if (const auto details = isOwn ? LeaderboardBlobData::FromEntry(entry) : std::nullopt)
            details->Log();
    }
}

} // namespace

// The details of a score.

LeaderboardBlobData LeaderboardBlobData::FromPlayerStats(u32 playerId) {
    LeaderboardBlobData data;
    for (u32 i = 0; i < cNumStats; ++i)
        data.mStats[i] = GetStat(playerId, cBlobStats[i].first);

    const KZArray<f32> samples = gpStatsManager->GetStatArray(playerId, KZStat::ScoreOverTime);
    // With one sample, count - 1 below would be 0 and the step a division by zero. The figures are
    // still returned, with no score entries.
    if (samples.size() < 2)
        return data;
    const size_t last = samples.size() - 1;
    const size_t count = std::min<size_t>(samples.size(), cMaxScoreEntries);
    // Spreads the entries evenly from the first sample to the last. With 200 samples, last is 199
    // and count 50, so the step is 199 / 49, about 4.06 seconds. With 30 samples the step is 1 and
    // each sample is taken as it is.
    const f32 step = static_cast<f32>(last) / static_cast<f32>(count - 1);
    data.mScoreTimeInterval = step; // The score is sampled once a second.
    for (size_t i = 0; i < count; ++i) {
        const f32 position = static_cast<f32>(i) * step;
        // Adding 0.5 before the cast picks the nearest sample, and the limit keeps a rounding
        // error at the end inside the array. At the last sample both indices of the slope are
        // equal, so the slope is 0 and the final entry is the final score.
        const size_t nearest = std::min(static_cast<size_t>(position + 0.5f), last);
        const f32 slope = samples[std::min(nearest + 1, last)] - samples[nearest];
        // The 0.5 makes ToWholeScore round: 12.6 becomes 13.1 and is stored as 13.
        data.mScoreEntries.push_back(
            ToWholeScore(samples[nearest] + (position - static_cast<f32>(nearest)) * slope + 0.5f));
    }
    return data;
}

std::optional<LeaderboardBlobData> LeaderboardBlobData::FromEntry(const KZLeaderboardEntry& entry) {
    KZStream stream;
    stream.AttachBuffer(entry.mDetails.data(), entry.mDetailByteCount);
    LeaderboardBlobData data;
    // An entry without details, with another version or with too few bytes gives nullopt, so a
    // caller does not see half-read figures.
    return entry.mDetailByteCount > 0 && data.Serialize(&stream, false) ? std::optional(data) : std::nullopt;
}

bool LeaderboardBlobData::IsDefeat() const {
    // Looks the figure up by its statistic, so that reordering cBlobStats does not break the rule
    // below. The statistic must be in the table, or the index would lie past the end of mStats.
    const auto get = [this](KZStat stat) {
        return mStats[std::ranges::find(cBlobStats, stat, &std::pair<KZStat, const char*>::first) -
                      cBlobStats];
    };
    const f32 numCores = get(KZStat::NumPowerCoresStarting);
    // Without the first test, details with nothing recorded would count as a defeat, since 0 lost
    // is at least 0 at the start. With 24 cores at the start, 24 lost is a defeat and 23 is not.
    return numCores > 0.0f && get(KZStat::NumPowerCoresLost) >= numCores;
}

bool LeaderboardBlobData::Serialize(KZStream* stream, bool isWriting) {
    KZSerializeContext context;
    const auto serialize = [&](auto& value) { return KZSerialize(&context, stream, isWriting, &value); };
    u32 version = cBlobVersion;
    // The order of this chain is the byte layout: version, figures, interval, score entries. It
    // stops at the first failure. When writing, the version check holds trivially; when reading,
    // the version has just been replaced by the stored one.
    return serialize(version) && version == cBlobVersion && std::ranges::all_of(mStats, serialize) &&
           serialize(mScoreTimeInterval) && serialize(mScoreEntries);
}

void LeaderboardBlobData::Log() const {
    KZLogPrintf(cLog, KZLogLevel::Verbose, "Leaderboard blob data:");
    for (u32 i = 0; i < cNumStats; ++i)
        KZLogPrintf(cLog, KZLogLevel::Verbose, "  %-26s%.2f", cBlobStats[i].second, mStats[i]);
    KZLogPrintf(cLog, KZLogLevel::Verbose, "\n  Score time interval: %.2f", mScoreTimeInterval);
    KZLogPrintf(cLog, KZLogLevel::Verbose, "  Score entry count: %zu", mScoreEntries.size());
    for (size_t i = 0; i < mScoreEntries.size(); ++i)
        KZLogPrintf(cLog, KZLogLevel::Verbose, "  Entry: %zu Score: %u", i, mScoreEntries[i]);
}

// Names and texts.

KZString GameLeaderboards::MakeLeaderboardName(const KZString& missionName, const KZString& gameType,
                                               const KZString& difficulty) {
    return KZFormat("%s_%s_%s", missionName.GetUtf8Ptr(), gameType.GetUtf8Ptr(), difficulty.GetUtf8Ptr());
}

KZString GameLeaderboards::FormatScore(const KZString& digits) {
    KZString text = digits;
    const u32 firstDigit = digits.StartsWith("-") ? 1 : 0;
    // Works from the end, so that an inserted comma does not shift the places still to come. For
    // "1234567" commas go in at 4 and then at 1, where the loop stops. "-123" has length 4, which
    // is not above 1 + 3, and stays unchanged.
    for (u32 position = digits.GetLength(); position > firstDigit + 3;)
        text.Insert(position -= 3, ",");
    return text;
}

// The start of a mission.

void GameLeaderboards::FindOrCreateLeaderboard(u32 playerId, const MissionSystem* missionSystem) {
    KZLeaderboards* leaderboards = GetLeaderboards();
    const MissionDescription* mission = missionSystem ? missionSystem->GetMissionDescription() : nullptr;
    mPlayerId = playerId;
    // Cleared before the checks, so that each early return leaves no leaderboard and the name of
    // the previous mission cannot receive this score.
    mLeaderboardName.Clear();
    if (!leaderboards || !mission || mission->mChapterId == cLocalUserChapter)
        return;

    // A mission that was started from the command line has no game type.
    const KZString name =
        MakeLeaderboardName(mission->mName, missionSystem->mGameType, missionSystem->mDifficulty);
    if (!leaderboards->FindOrCreateListener(name, cTemplateName, true, GetHandle())) {
        KZLogPrintf(cLog, KZLogLevel::Error,
                    "FindOrCreateLeaderboard(): Failed to create listener for leaderboard: %s",
                    name.GetUtf8Ptr());
        return;
    }
    KZLogPrintf(cLog, KZLogLevel::Verbose, "FindOrCreateLeaderboard(): Created listener for leaderboard: %s",
                name.GetUtf8Ptr());
    // Set only after the listener exists, since OnMissionEnded takes a name as proof that there is
    // a leaderboard to upload to.
    mLeaderboardName = name;
    // Both results get a listener now because the outcome is still open, and UploadWinLoss needs
    // the player's previous count from it at the end.
    for (const bool won : {true, false})
        leaderboards->FindOrCreateListener(GetWinLossName(won), cTemplateName, true, cNoHandle);
    leaderboards->FindOrCreateListener(cDeviceLeaderboard, cTemplateName, false, cNoHandle);
}

// The end of a mission.

void GameLeaderboards::OnMissionEnded(u32 playerId, bool won) {
    if (!GetLeaderboards() || mLeaderboardName.IsEmpty())
        return;
    mPlayerId = playerId;
    // Has to come first: it sets mIsHighScore and mUploadRecord, on which the upload and the
    // choice of files below depend.
    BuildScoreUpload();
    // The score does not wait until its statistics are shared, since that may fail, or the game may end first.
    if (mIsHighScore)
        GetLeaderboards()->QueueUpload(mLeaderboardName, mPlayerId, mUploadRecord);
    SaveMissionStats();
    UploadWinLoss(won);
    UploadDeviceConfig();
    GetLeaderboards()->MarkRequestsPending();
}

void GameLeaderboards::BuildScoreUpload() {
    const char* name = mLeaderboardName.GetUtf8Ptr();
    const auto previous = static_cast<i32>(GetOwnScore(mLeaderboardName));
    const auto score = static_cast<i32>(ToWholeScore(GetStat(mPlayerId, KZStat::Score)));
    // A previous score of 0 stands for no entry, so after it even another 0 is uploaded. Otherwise
    // an equal score is not a new high score.
    mIsHighScore = previous == 0 || score > previous;
    KZLogPrintf(cLog, KZLogLevel::Verbose, "%s for this leaderboard: %s, value = %d",
                previous == 0       ? "This is your first (and high) score"
                : score > previous  ? "Congratulations on a new high score"
                : score == previous ? "Congratulations on matching the high score"
                                    : "Your score was not your high score",
                name, score);
    if (previous != 0 && score != previous)
        KZLogPrintf(cLog, KZLogLevel::Verbose, "Your %s: value = %d",
                    mIsHighScore ? "previous score was" : "current high score is", previous);

    LeaderboardBlobData details = LeaderboardBlobData::FromPlayerStats(mPlayerId);
    // Replaces the whole record, so that the details and the file handle of an earlier mission do
    // not stay attached.
    mUploadRecord = {.mScore = score};
    // A failure costs the details, not the score: the record keeps its score and is still uploaded
    // with no detail bytes.
    if (!WriteDetails(&mUploadRecord, [&](KZStream* stream) { return details.Serialize(stream, true); }))
        KZLogPrintf(cLog, KZLogLevel::Error, "Error serializing leaderboard data into stream.");
    KZLogPrintf(cLog, KZLogLevel::Verbose, "Score leaderboard blob datasize = %d",
                mUploadRecord.mDetailByteCount);
}

void GameLeaderboards::SaveMissionStats() {
    // Matches store no statistics file, so a high score from a match is uploaded without one
    // attached.
    if (IsMatch())
        return;
    KZStream stream;
    // Unlike the details of an entry, the statistics have no fixed size, so the buffer grows as
    // they are written.
    stream.OpenGrowingBuffer();
    KZSerializeContext context;
    auto time = static_cast<u64>(std::time(nullptr));
    // The time goes in front of the statistics, and a reader has to take them in the same order.
    if (!KZSerialize(&context, &stream, true, &time) ||
        !gpStatsManager->SerializeStats(&context, &stream, true, cMissionStatsMask)) {
        KZLogPrintf(cLog, KZLogLevel::Error, "Error serializing mission summary stats data into stream.");
        return;
    }
    KZLogPrintf(cLog, KZLogLevel::Verbose, "Mission stats datasize = %" PRIu64, stream.GetSize());

    const auto store = [&](const KZString& fileName, bool share) {
        if (!gpOnlineManager->GetUserStorage()->StoreFileRemote(fileName, &stream, nullptr, share,
                                                                MessageType::CloudUploadSuccess,
                                                                MessageType::CloudUploadFail))
            KZLogPrintf(cLog, KZLogLevel::Warning, "Failed to save stats file to user's storage: %s",
                        fileName.GetUtf8Ptr());
    };
    // Only the file of a high score is shared, because its handle is to be attached to the entry.
    // The last statistics are stored whatever the score was.
    if (mIsHighScore)
        store(GetStatsFileName("highstats"), true);
    store(GetStatsFileName("laststats"), false);
}

// OnFileShared builds the name again to recognise its file, so both sides have to use this method.
KZString GameLeaderboards::GetStatsFileName(const char* kind) const {
    return KZFormat("stats\\%s %s", mLeaderboardName.GetUtf8Ptr(), kind);
}

// Uploading the same score again changes nothing but the attachment.
void GameLeaderboards::OnFileShared(const KZString& fileName, u64 handle) {
    // Upload messages also arrive for other files, such as the last statistics. Once a mission
    // with another leaderboard has begun, the name differs and a late message is ignored, so the
    // handle cannot end up on the wrong record.
    if (!mIsHighScore || fileName != GetStatsFileName("highstats"))
        return;
    mUploadRecord.mCustomDataHandle = handle;
    GetLeaderboards()->QueueUpload(mLeaderboardName, mPlayerId, mUploadRecord);
    GetLeaderboards()->MarkRequestsPending();
}

void GameLeaderboards::UploadWinLoss(bool won) const {
    const KZString name = GetWinLossName(won);
    // The leaderboard's score is the running count itself: an own entry of 7 is replaced by 8, and
    // a player without an entry starts at 1.
    GetLeaderboards()->QueueUpload(name, mPlayerId, {.mScore = GetOwnScore(name) + 1});
}

void GameLeaderboards::UploadDeviceConfig() const {
    constexpr u32 cVersion = 1;
    KZLeaderboardUploadData upload;
    if (WriteDetails(&upload, [&](KZStream* stream) {
            // The version precedes the configuration, so that a reader can tell the layout before
            // reading on.
            return stream->Write(&cVersion, sizeof cVersion) && KZWriteDeviceConfig(stream);
        }))
        GetLeaderboards()->QueueUpload(cDeviceLeaderboard, mPlayerId, upload);
}

void GameLeaderboards::RegisterMessages() {
    // LeaderboardDataReady is handled below but not subscribed to here; the mission's listener is
    // created with this object's handle instead.
    Subscribe(MessageType::CloudUploadSuccess);
    Subscribe(MessageType::CustomLeaderboardData);
}

void GameLeaderboards::HandleMessage(KZMessage* message) {
    // KZRead gives null for a message of another type, so at most one of the branches runs.
    if (const auto* file = KZRead<MessageType::CloudUploadSuccess>(message)) {
        OnFileShared(std::get<KZString>(*file), std::get<u64>(*file));
    } else if (const auto* data = KZRead<MessageType::LeaderboardDataReady>(message)) {
        LogLeaderboardData(std::get<0>(*data), static_cast<LeaderboardListenerStatus>(std::get<2>(*data)));
    } else if (const u64* handle = KZRead<MessageType::CustomLeaderboardData>(message)) {
        KZLogPrintf(cLog, KZLogLevel::Verbose,
                    "  Received leaderboard customDataHandle = %" PRIu64 ", 0x%" PRIx64, *handle, *handle);
    }
    if (!message->IsHandled())
        KZMessageTarget::HandleMessage(message);
}
