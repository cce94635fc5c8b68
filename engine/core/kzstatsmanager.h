#pragma once

// The statistics of every player of the running game: single values and lists of values, each known by a
// fixed id or by a name that the game makes up ("TowersBuilt:gun"). A plain store without a lock: callers see
// to it that only one thread uses it at a time.
//     gpStatsManager->IncrementStatValue(playerId, KZStat::TowersBuilt, 1.0f);
// Reading what is not there gives cMissingStat or nothing, and creates nothing.

#include "engine/allocator/kzcontainers.h"
#include "engine/fileio/kzserializable.h"
#include "engine/utilities/kzstring.h"

#include <span>

enum class KZStat : i32 {
#define KZ_STAT(id, name, saveOptions) name = id,
#include "engine/core/kzstats.inc"
};
constexpr const char* KZGetEnumerators(KZStat) {
#define KZ_STAT(id, name, saveOptions) #name " = " #id ", "
    return
#include "engine/core/kzstats.inc"
        ;
}

// What a read of a missing value gives, and the upper bound of increments that have none.
constexpr f32 cMissingStat = 100000000.0f;

// Which statistics leave the manager, and where to. Bits 1 and 4 are carried along but select nothing.
enum KZStatSaveOptions : u32 {
    cStatSaveOption_Profile = 2,
    cStatSaveOption_Online = 8,
};

struct KZStatInfo {
    KZStat mStat;
    const char* mName;
    u32 mSaveOptions;
};

class KZStatsManager : public KZSerializable {
public:
    template <class Key, class Value>
    using PlayerStats = KZMap<u32, KZMap<Key, Value>>;
    using NamedStats = KZMap<KZString, f32>;

    // Every statistic that has an id, in the order of the ids.
    static std::span<const KZStatInfo> GetStatInfos();
    static bool GetStatIdByName(const char* name, KZStat* out);
    static const char* GetStatName(KZStat stat);
    static u32 GetStatSaveOptions(KZStat stat);

    bool HasStat(u32 playerId, KZStat stat) const;
    f32 GetStatValue(u32 playerId, KZStat stat) const;
    void SetStatValue(u32 playerId, KZStat stat, f32 value);
    // The bounds hold for a value that is there; a missing one starts as the amount, or stays missing.
    void IncrementStatValue(u32 playerId, KZStat stat, f32 amount, f32 max = cMissingStat);
    void DecrementStatValue(u32 playerId, KZStat stat, f32 amount, f32 min = 0.0f);

    bool HasNamedStat(u32 playerId, const KZString& name) const;
    f32 GetNamedStatValue(u32 playerId, const KZString& name) const;
    void SetNamedStatValue(u32 playerId, const KZString& name, f32 value);
    void IncrementNamedStatValue(u32 playerId, const KZString& name, f32 amount, f32 max = cMissingStat);
    // The player's named values whose names match, all of them for an empty pattern.
    void SetNamedStatsMatching(u32 playerId, const KZString& pattern, f32 value);
    // In the order of the names; null for a player without any.
    const NamedStats* GetNamedStats(u32 playerId) const;

    KZArray<f32> GetStatArray(u32 playerId, KZStat stat) const;
    void AppendStatArrayValue(u32 playerId, KZStat stat, f32 value);
    void SetStatArray(u32 playerId, KZStat stat, const KZArray<f32>& values);
    void ClearStatArray(u32 playerId, KZStat stat);

    bool HasNamedStatArray(u32 playerId, const KZString& name) const;
    i32 GetNamedStatArraySize(u32 playerId, const KZString& name) const;
    KZArray<f32> GetNamedStatArray(u32 playerId, const KZString& name) const;
    void AppendNamedStatArrayValue(u32 playerId, const KZString& name, f32 value);
    void SetNamedStatArray(u32 playerId, const KZString& name, const KZArray<f32>& values);
    void ClearNamedStatArray(u32 playerId, const KZString& name);

    void SetAllStatValues(f32 value);
    void ClearStats();
    void ClearArrayStats(u32 saveMask);
    void ClearAllArrayStats() { ClearArrayStats(0xFFFFFFFF); }

    // 1 for a name never written.
    u32 GetNamedStatSaveOptions(const KZString& name) const;
    void SetNamedStatSaveOptions(const KZString& name, u32 saveOptions);

    // A block in the middle of the caller's stream with the statistics that the mask selects. Reading takes
    // over all that the block holds, or nothing when it is damaged.
    virtual bool SerializeStats(KZSerializeContext* context, KZStream* stream, bool isWriting, u32 saveMask);

    // Logs the statistics of the players whose ids share a bit with the mask.
    void DumpStats(u32 playerMask) const;

private:
    bool ReadStats(KZSerializeContext* context, KZStream* stream, u32 saveMask);
    u32 GetSaveOptions(KZStat stat) const { return GetStatSaveOptions(stat); }
    u32 GetSaveOptions(const KZString& name) const { return GetNamedStatSaveOptions(name); }

    PlayerStats<KZStat, f32> mPlayerStats;
    PlayerStats<KZStat, KZArray<f32>> mPlayerStatArrays;
    PlayerStats<KZString, f32> mPlayerNamedStats;
    PlayerStats<KZString, KZArray<f32>> mPlayerNamedStatArrays;
    KZMap<KZString, u32> mNamedStatSaveOptions;
    bool mStatsEnabled = true; // while false, values are neither set nor appended one by one

    KZ_CLASS(KZStatsManager, KZSerializable)
};

extern KZStatsManager* gpStatsManager;
