#pragma once

// The names of the game's named statistics, and access to statistics that treats a missing one as 0. A name is
// its parts joined by colons: MakeStatString(cTowerTypeBuiltString, "gun", 1) is "tb:gun:1". Profiles and
// achievements hold these names, so they must not change.

#include "engine/core/kzstatsmanager.h"

#include <algorithm>

// Prefixes.
constexpr const char* cTotalString = "total"; // over the player's lifetime
constexpr const char* cNumString = "num";
constexpr const char* cCountedString = "counted"; // what the totals already have of a mission that goes on
constexpr const char* cLostString = "lost"; // lost:<saved game>, the play time credited until the loss, or 0

// Single values.
constexpr const char* cMissionCompletionLevelString = "mcl"; // total:mcl:<mission>, the best level
constexpr const char* cTowerItemAppliedString = "tia";       // tia:<tower>, how many of them carry items
constexpr const char* cItemString = "item";                  // item:<id>, 1 if it is active
constexpr const char* cMobWaveString = "mw";                 // mw:<wave>, the mission time of its start

// Lists of mission times.
constexpr const char* cCoreExitedString = "pce";         // pce:<mob>
constexpr const char* cCoreReturnedString = "pcr";       // pcr
constexpr const char* cCoreStolenString = "pcs";         // pcs:<mob>
constexpr const char* cMobBossDeathString = "mbd";       // mbd:<mob>
constexpr const char* cTowerTypeBuiltString = "tb";      // tb:<tower>:<level>
constexpr const char* cTowerTypeSoldString = "ts";       // ts:<tower>:<level>
constexpr const char* cBoostUpgradeAppliedString = "bu"; // bu:<tower>:<level>:<aura file>
constexpr const char* cSpecialWeaponFiredString = "swf"; // swf:<weapon>
constexpr const char* cCheckpointPreLoadString = "cpl";  // cpl:<checkpoint>
constexpr const char* cHeatMapOnString = "hmOn";
constexpr const char* cHeatMapOffString = "hmOff";
constexpr const char* cPathVisibilityOnString = "pvOn";
constexpr const char* cPathVisibilityOffString = "pvOff";
constexpr const char* cPIPVisibilityOnString = "pipOn";
constexpr const char* cPIPVisibilityOffString = "pipOff";
constexpr const char* cPIPMinsizeOnString = "pipMinSizeOn";
constexpr const char* cPIPMinSizeOffString = "pipMinSizeOff";
constexpr const char* cCameraZoomInString = "cz+";
constexpr const char* cCameraZoomOutString = "cz-";
constexpr const char* cCameraRotateCWString = "crCW";
constexpr const char* cCameraRotateCCWString = "crCCW";

// Other lists.
constexpr const char* cSpecialWeaponKillsString = "swk"; // swk:<weapon>, the kills of each shot
constexpr const char* cGameSpeedString = "gs";           // the game's speed in each second of the mission

template <class... Parts>
KZString MakeStatString(const char* first, const Parts&... parts) {
    KZString name = first;
    [[maybe_unused]] const auto append = [&]<class Part>(const Part& part) {
        if constexpr (std::is_integral_v<Part>)
            name += KZFormat(":%d", static_cast<int>(part));
        else
            name.Append(':').Append(std::string_view(part));
    };
    (append(parts), ...);
    return name;
}

inline f32 GetStat(u32 player, KZStat stat) {
    return gpStatsManager->HasStat(player, stat) ? gpStatsManager->GetStatValue(player, stat) : 0.0f;
}

inline f32 GetStat(u32 player, const KZString& name) {
    return gpStatsManager->HasNamedStat(player, name) ? gpStatsManager->GetNamedStatValue(player, name)
                                                      : 0.0f;
}

inline void AddToStat(u32 player, KZStat stat, f32 amount) {
    gpStatsManager->SetStatValue(player, stat, std::min(GetStat(player, stat) + amount, cMissingStat));
}

inline void AddToStat(u32 player, const KZString& name, f32 amount) {
    gpStatsManager->SetNamedStatValue(player, name, std::min(GetStat(player, name) + amount, cMissingStat));
}
