/*
 * Keeps four maps from player id to statistics: single values and arrays of values, each keyed
 * either by KZStat or by name. Lookups go through Find, which never inserts, while the setters use
 * operator[] and so create the player and the entry on demand. Save options come from the static
 * table for a KZStat and from mNamedStatSaveOptions for a name; a mask over them selects what
 * SerializeStats writes and what ClearArrayStats empties. ReadStats loads into a temporary manager
 * and then merges that into this one.
 */
#include "engine/core/kzstatsmanager.h"

#include "engine/fileio/kzserialize.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzwildcard.h"

#include <algorithm>
#include <utility>

KZStatsManager* gpStatsManager = nullptr;

namespace {

// The include turns each KZ_STAT entry into one row and makes the name string from the identifier.
// The rows must be in ascending order of their KZStat value, because FindInfo does a binary
// search.
constexpr KZStatInfo cStatInfos[] = {
#define KZ_STAT(id, name, saveOptions) {KZStat::name, #name, saveOptions},
#include "engine/core/kzstats.inc"
};

// SerializeStats writes this number first. ReadStats also accepts 1, so a change of layout needs a
// new number and its own branch there.
constexpr u32 cBlockVersion = 2;
// The options of a name for which none were set. A save mask of 1 or 3 selects such a statistic, a
// mask of 2 does not.
constexpr u32 cUnwrittenSaveOptions = 1;
constexpr size_t cMostValuesInList = 65536; // one a second for 18 hours

// The search yields the first row that is not below the stat, so the row must still be compared.
// With rows 1 and 3, asking for 2 lands on 3 and returns null.
const KZStatInfo* FindInfo(KZStat stat) {
    const auto found = std::lower_bound(std::begin(cStatInfos), std::end(cStatInfos), stat,
                                        [](const KZStatInfo& info, KZStat id) { return info.mStat < id; });
    return found != std::end(cStatInfos) && found->mStat == stat ? found : nullptr;
}

// Returns the player's statistic, or null.
template <class Players, class Key>
auto* Find(Players& players, u32 playerId, const Key& key) {
    const auto player = players.find(playerId);
    // Both returns must have the same type for auto* to be deduced. The cast therefore gives null
    // the type of a pointer to the value, which is const if the map is. Nothing inside decltype is
    // evaluated, so the end iterator is not dereferenced.
    if (player == players.end())
        return static_cast<decltype(&player->second.find(key)->second)>(nullptr);
    const auto stat = player->second.find(key);
    return stat == player->second.end() ? nullptr : &stat->second;
}

// Raises an existing value up to the limit: 8 plus 5 with a max of 10 gives 10. A missing
// statistic is created and starts at the amount.
template <class Players, class Key>
void Increment(Players& players, u32 playerId, const Key& key, f32 amount, f32 max) {
    if (f32* value = Find(players, playerId, key)) {
        *value = std::min(*value + amount, max);
        return;
    }
    // A player without an entry in this map is new, so the first increment inserts silently. Only
    // a known player who lacks this statistic causes the warning.
    if (players.contains(playerId))
        KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning,
                    "Trying to increment stat value before it exists - Inserting for you.");
    players[playerId][key] = amount;
}

// A full array keeps its oldest values, and later ones are dropped without a message.
void Append(KZArray<f32>* values, f32 value) {
    if (values->size() < cMostValuesInList)
        values->push_back(value);
}

// The function gets a reference to the stored value and may change it in place, but it must not
// add or remove entries while the loops walk the maps.
template <class Players, class Change>
void ForAll(Players& players, Change&& change) {
    for (auto& [playerId, stats] : players)
        for (auto& [key, value] : stats)
            change(key, value);
}

// The line is passed as an argument and not as the format, so a percent sign in a statistic's name
// does no harm.
void Print(const KZString& line) {
    KZLogPrintf(KZLogCategory::Stats, KZLogLevel::Verbose, "%s", line.GetUtf8Ptr());
}

// Describe and PrintStat are overloaded on key and value type, which lets the one generic lambda
// in DumpStats print all four maps.
KZString Describe(KZStat stat, u32 saveOptions) {
    return KZFormat("Type: %d Save Options: 0x%x Name: ( %s ) ", static_cast<i32>(stat), saveOptions,
                    KZStatsManager::GetStatName(stat));
}

KZString Describe(const KZString& name, u32 saveOptions) {
    return KZFormat("Save Options: 0x%x Name: ( %s ) ", saveOptions, name.GetUtf8Ptr());
}

void PrintStat(const KZString& stat, f32 value) {
    Print(stat + KZFormat("Value: %.2f", static_cast<f64>(value)));
}

void PrintStat(const KZString& stat, const KZArray<f32>& values) {
    Print(stat + KZFormat("ValueCount: %zu", values.size()));
    for (size_t i = 0; i < values.size(); ++i)
        Print(KZFormat("  Value %zu = %.2f", i, static_cast<f64>(values[i])));
}

} // namespace

std::span<const KZStatInfo> KZStatsManager::GetStatInfos() {
    return cStatInfos;
}

// The table is ordered by id and not by name, hence the linear search. The output is left
// unchanged if the name is not found.
bool KZStatsManager::GetStatIdByName(const char* name, KZStat* out) {
    const auto found =
        std::find_if(std::begin(cStatInfos), std::end(cStatInfos),
                     [name](const KZStatInfo& info) { return KZStrCmp(info.mName, name) == 0; });
    if (found == std::end(cStatInfos))
        return false;
    *out = found->mStat;
    return true;
}

const char* KZStatsManager::GetStatName(KZStat stat) {
    const KZStatInfo* info = FindInfo(stat);
    return KZ_ASSERT(info, "Stat names index out of bounds.") ? info->mName : "";
}

// An unknown statistic gets 0 if execution continues after the assert, and no save mask selects
// that.
u32 KZStatsManager::GetStatSaveOptions(KZStat stat) {
    const KZStatInfo* info = FindInfo(stat);
    return KZ_ASSERT(info, "Save options index out of bounds.") ? info->mSaveOptions : 0;
}

bool KZStatsManager::HasStat(u32 playerId, KZStat stat) const {
    return Find(mPlayerStats, playerId, stat) != nullptr;
}

// A stored value may equal cMissingStat, so use HasStat to tell whether the statistic exists.
f32 KZStatsManager::GetStatValue(u32 playerId, KZStat stat) const {
    const f32* value = Find(mPlayerStats, playerId, stat);
    return value ? *value : cMissingStat;
}

void KZStatsManager::SetStatValue(u32 playerId, KZStat stat, f32 value) {
    if (mStatsEnabled)
        mPlayerStats[playerId][stat] = value;
}

void KZStatsManager::IncrementStatValue(u32 playerId, KZStat stat, f32 amount, f32 max) {
    if (mStatsEnabled)
        Increment(mPlayerStats, playerId, stat, amount, max);
}

// Unlike an increment, this never creates an entry. An unknown player is ignored silently, and a
// missing statistic of a known player is only logged. The result stops at the minimum: 3 less 5
// with a min of 0 gives 0.
void KZStatsManager::DecrementStatValue(u32 playerId, KZStat stat, f32 amount, f32 min) {
    if (!mStatsEnabled || !mPlayerStats.contains(playerId))
        return;
    if (f32* value = Find(mPlayerStats, playerId, stat))
        *value = std::max(*value - amount, min);
    else
        KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning,
                    "Trying to decrement stat value before it exists!");
}

bool KZStatsManager::HasNamedStat(u32 playerId, const KZString& name) const {
    return Find(mPlayerNamedStats, playerId, name) != nullptr;
}

f32 KZStatsManager::GetNamedStatValue(u32 playerId, const KZString& name) const {
    const f32* value = Find(mPlayerNamedStats, playerId, name);
    return value ? *value : cMissingStat;
}

void KZStatsManager::SetNamedStatValue(u32 playerId, const KZString& name, f32 value) {
    if (mStatsEnabled)
        mPlayerNamedStats[playerId][name] = value;
}

void KZStatsManager::IncrementNamedStatValue(u32 playerId, const KZString& name, f32 amount, f32 max) {
    if (mStatsEnabled)
        Increment(mPlayerNamedStats, playerId, name, amount, max);
}

// Changes only entries that exist, and does so even while statistics are disabled. An empty
// pattern selects every name that is not empty.
void KZStatsManager::SetNamedStatsMatching(u32 playerId, const KZString& pattern, f32 value) {
    const auto player = mPlayerNamedStats.find(playerId);
    if (player == mPlayerNamedStats.end())
        return;
    for (auto& [name, stat] : player->second)
        if (!name.IsEmpty() &&
            (pattern.IsEmpty() || WildcardMatch(name.GetUtf8Ptr(), pattern.GetUtf8Ptr(), false)))
            stat = value;
}

// The pointer leads into the live map, so do not keep it across a call of ClearStats.
const KZStatsManager::NamedStats* KZStatsManager::GetNamedStats(u32 playerId) const {
    const auto player = mPlayerNamedStats.find(playerId);
    return player == mPlayerNamedStats.end() ? nullptr : &player->second;
}

// Returns a copy. A missing array and an empty one look the same to the caller.
KZArray<f32> KZStatsManager::GetStatArray(u32 playerId, KZStat stat) const {
    const KZArray<f32>* values = Find(mPlayerStatArrays, playerId, stat);
    return values ? *values : KZArray<f32>();
}

void KZStatsManager::AppendStatArrayValue(u32 playerId, KZStat stat, f32 value) {
    if (mStatsEnabled)
        Append(&mPlayerStatArrays[playerId][stat], value);
}

// Replaces the whole array, even while statistics are disabled. The length limit is applied only
// when single values are appended.
void KZStatsManager::SetStatArray(u32 playerId, KZStat stat, const KZArray<f32>& values) {
    mPlayerStatArrays[playerId][stat] = values;
}

void KZStatsManager::ClearStatArray(u32 playerId, KZStat stat) {
    if (KZArray<f32>* values = Find(mPlayerStatArrays, playerId, stat))
        values->clear();
}

bool KZStatsManager::HasNamedStatArray(u32 playerId, const KZString& name) const {
    return Find(mPlayerNamedStatArrays, playerId, name) != nullptr;
}

i32 KZStatsManager::GetNamedStatArraySize(u32 playerId, const KZString& name) const {
    const KZArray<f32>* values = Find(mPlayerNamedStatArrays, playerId, name);
    return values ? static_cast<i32>(values->size()) : 0;
}

KZArray<f32> KZStatsManager::GetNamedStatArray(u32 playerId, const KZString& name) const {
    const KZArray<f32>* values = Find(mPlayerNamedStatArrays, playerId, name);
    return values ? *values : KZArray<f32>();
}

void KZStatsManager::AppendNamedStatArrayValue(u32 playerId, const KZString& name, f32 value) {
    if (mStatsEnabled)
        Append(&mPlayerNamedStatArrays[playerId][name], value);
}

void KZStatsManager::SetNamedStatArray(u32 playerId, const KZString& name, const KZArray<f32>& values) {
    mPlayerNamedStatArrays[playerId][name] = values;
}

// The entry itself stays, so HasNamedStatArray still returns true afterwards.
void KZStatsManager::ClearNamedStatArray(u32 playerId, const KZString& name) {
    if (KZArray<f32>* values = Find(mPlayerNamedStatArrays, playerId, name))
        values->clear();
}

void KZStatsManager::SetAllStatValues(f32 value) {
    const auto set = [value](const auto&, f32& stat) { stat = value; };
    ForAll(mPlayerStats, set);
    ForAll(mPlayerNamedStats, set);
}

// Removes the single values together with their player entries. Arrays and save options are kept;
// ClearArrayStats empties the arrays.
void KZStatsManager::ClearStats() {
    mPlayerStats.clear();
    mPlayerNamedStats.clear();
}

// One shared bit is enough: options of 6 match a mask of 2 but not a mask of 1. The entries
// remain, with no values in them.
void KZStatsManager::ClearArrayStats(u32 saveMask) {
    const auto clear = [this, saveMask](const auto& key, KZArray<f32>& values) {
        if (GetSaveOptions(key) & saveMask)
            values.clear();
    };
    ForAll(mPlayerStatArrays, clear);
    ForAll(mPlayerNamedStatArrays, clear);
}

u32 KZStatsManager::GetNamedStatSaveOptions(const KZString& name) const {
    const auto found = mNamedStatSaveOptions.find(name);
    return found == mNamedStatSaveOptions.end() ? cUnwrittenSaveOptions : found->second;
}

void KZStatsManager::SetNamedStatSaveOptions(const KZString& name, u32 saveOptions) {
    mNamedStatSaveOptions[name] = saveOptions;
}

// The block holds the version, the enabled flag and then the four maps. Each map is a player count
// followed, for each player, by the id, the entry count and the pairs of key and value. A player
// with no selected entry is still written, with a count of 0, because the player count covers
// everyone.
bool KZStatsManager::SerializeStats(KZSerializeContext* context, KZStream* stream, bool isWriting,
                                    u32 saveMask) {
    if (!isWriting)
        return ReadStats(context, stream, saveMask);

    const auto write = [&](auto value) { return KZSerialize(context, stream, true, &value); };
    const auto writePlayers = [&](const auto& players) {
        bool ok = write(static_cast<u32>(players.size()));
        for (const auto& [playerId, stats] : players) {
            const auto isSelected = [&](const auto& entry) {
                return (GetSaveOptions(entry.first) & saveMask) != 0;
            };
            // The count uses the same test as the loop below. If the two differed, the reader
            // would take the following data for the wrong fields.
            ok = ok && write(playerId) &&
                 write(static_cast<u32>(std::count_if(stats.begin(), stats.end(), isSelected)));
            for (const auto& entry : stats)
                if (ok && isSelected(entry))
                    ok = write(entry.first) && write(entry.second);
        }
        return ok;
    };
    // ReadStats must read in this same order. The named maps come last, which makes a version 1
    // block the same layout without its tail. The first failed write ends the chain.
    return write(cBlockVersion) && write(mStatsEnabled) && writePlayers(mPlayerStats) &&
           writePlayers(mPlayerStatArrays) && writePlayers(mPlayerNamedStats) &&
           writePlayers(mPlayerNamedStatArrays);
}

bool KZStatsManager::ReadStats(KZSerializeContext* context, KZStream* stream, u32 saveMask) {
    const auto read = [&](auto& value) { return KZSerialize(context, stream, false, &value); };
    const auto readPlayers = [&]<class Players>(Players& players) {
        u32 playerCount = 0;
        if (!read(playerCount))
            return false;
        for (u32 player = 0; player < playerCount; ++player) {
            u32 playerId = 0, entryCount = 0;
            if (!read(playerId) || !read(entryCount))
                return false;
            auto& stats = players[playerId];
            for (u32 entry = 0; entry < entryCount; ++entry) {
                typename Players::mapped_type::key_type key{};
                typename Players::mapped_type::mapped_type value{};
                if (!read(key) || !read(value))
                    return false;
                stats[key] = std::move(value);
            }
        }
        return true;
    };

    // Read the whole block first, so that a damaged one leaves the statistics unchanged.
    u32 version = 0;
    KZStatsManager block;
    if (!read(version))
        return false;
    if (version == 1 || version == 2) {
        if (!read(block.mStatsEnabled) || !readPlayers(block.mPlayerStats) ||
            !readPlayers(block.mPlayerStatArrays))
            return false;
        // A version 1 block has no named maps, so those of the temporary manager stay empty and
        // the merge below adds nothing from them.
        if (version == 2 &&
            (!readPlayers(block.mPlayerNamedStats) || !readPlayers(block.mPlayerNamedStatArrays)))
            return false;
        mStatsEnabled = block.mStatsEnabled;
    }

    // An array that the mask selects but the block lacks thus ends up empty instead of keeping old
    // values. Single values are not cleared, so those absent from the block survive the read.
    ClearArrayStats(saveMask);
    // Merges entry by entry: a key in the block replaces the current value, and other keys are
    // left alone.
    const auto take = [](auto& players, auto& from) {
        for (auto& [playerId, stats] : from)
            for (auto& [key, value] : stats)
                players[playerId][key] = std::move(value);
    };
    // For versions 1 and 2 this flag has just come from the block. If it was saved as false, the
    // single values read are discarded, but the arrays are still taken.
    if (mStatsEnabled) {
        take(mPlayerStats, block.mPlayerStats);
        take(mPlayerNamedStats, block.mPlayerNamedStats);
    }
    take(mPlayerStatArrays, block.mPlayerStatArrays);
    take(mPlayerNamedStatArrays, block.mPlayerNamedStatArrays);
    return true;
}

// The mask is tested against the bits of the player id. A mask of 6 prints players 2, 3 and 4 but
// not 1, and a player with id 0 is never printed.
void KZStatsManager::DumpStats(u32 playerMask) const {
    Print("KZStatsManager::DumpStats():");
    const auto dump = [&](const auto& players, const char* kind) {
        for (const auto& [playerId, stats] : players) {
            if (!(playerId & playerMask))
                continue;
            Print(KZFormat("Player %s for playerId %u", kind, playerId));
            // Counts the entries within one player, so the printed number is a position in the map
            // and not the KZStat value.
            u32 position = 0;
            for (const auto& [key, value] : stats)
                PrintStat(KZFormat("Stat: %u ", position++) + Describe(key, GetSaveOptions(key)), value);
        }
    };
    dump(mPlayerStats, "KZStat stat map");
    dump(mPlayerNamedStats, "KZString stat map");
    dump(mPlayerStatArrays, "KZStat stat map array");
    dump(mPlayerNamedStatArrays, "KZString stat map");
}
