#pragma once

// Stores the statistics of every player in the running game. A statistic is a single value or a list of
// values, and has either a fixed id or a name that the game builds ("TowersBuilt:gun"). The store has no
// lock, so only one thread may use it at a time.
//     gpStatsManager->IncrementStatValue(playerId, KZStat::TowersBuilt, 1.0f);
// Reading a missing statistic returns cMissingStat or an empty result, and does not create it.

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

// The result of reading a missing value. It is also the default upper bound of increments.
constexpr f32 cMissingStat = 100000000.0f;

// These flags say where a statistic is saved. The flags 1 and 4 are stored but have no effect.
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

    // Returns every statistic that has an id, sorted by id.
    static std::span<const KZStatInfo> GetStatInfos();
    static bool GetStatIdByName(const char* name, KZStat* out);
    static const char* GetStatName(KZStat stat);
    static u32 GetStatSaveOptions(KZStat stat);

    bool HasStat(u32 playerId, KZStat stat) const;
    f32 GetStatValue(u32 playerId, KZStat stat) const;
    void SetStatValue(u32 playerId, KZStat stat, f32 value);
    // The bounds apply only to an existing value. Incrementing a missing value sets it to the amount, and
    // decrementing one does nothing.
    void IncrementStatValue(u32 playerId, KZStat stat, f32 amount, f32 max = cMissingStat);
    void DecrementStatValue(u32 playerId, KZStat stat, f32 amount, f32 min = 0.0f);

    bool HasNamedStat(u32 playerId, const KZString& name) const;
    f32 GetNamedStatValue(u32 playerId, const KZString& name) const;
    void SetNamedStatValue(u32 playerId, const KZString& name, f32 value);
    void IncrementNamedStatValue(u32 playerId, const KZString& name, f32 amount, f32 max = cMissingStat);
    // Sets the player's named values that match the wildcard pattern. An empty pattern matches all of them.
    void SetNamedStatsMatching(u32 playerId, const KZString& pattern, f32 value);
    // Returns the player's named values sorted by name, or null if there are none.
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

    // Returns 1 for a name that has never been written.
    u32 GetNamedStatSaveOptions(const KZString& name) const;
    void SetNamedStatSaveOptions(const KZString& name, u32 saveOptions);

    // Writes or reads the statistics that the mask selects, as a block within the caller's stream. Reading
    // applies the whole block, or nothing if it is damaged.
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
    bool mStatsEnabled = true; // while false, calls that set or append single values do nothing

    KZ_CLASS(KZStatsManager, KZSerializable)
};

extern KZStatsManager* gpStatsManager;
