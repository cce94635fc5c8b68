#pragma once

// What the tests of whole missions share. They all play Landfall, and change its description where they need
// another kind of mission.

#include "engine/assets/kzassetmanager.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzstatsmanager.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kzpost.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/world/gameworld.h"
#include "game/gameplaymode/gameplaymode.h"
#include "game/ui/gameui.h"
#include "tests/play/planplayer.h"
#include "tests/playerfolder.h"

#include <gmock/gmock.h>

inline const MissionChoice cLandfall = {.mAssetName = "Beta/Landfall.mission"};

// Each test plays as a new player.
inline void Play(const std::function<GameScript()>& script, std::vector<std::string> arguments = {}) {
    const TemporaryPlayerFolder folder;
    arguments.push_back("-noflythrough");
    EXPECT_EQ(RunGame({.mArguments = arguments}, script), 0);
}

// Fails the test if the condition does not come true within the seconds of play. Frames in which assets are
// loading do not count, because their number depends on the machine.
inline Until Within(f32 seconds, const char* what, std::function<bool()> condition) {
    return Until([=]() mutable {
        if (condition())
            return true;
        seconds -= gpAssetManager->IsIdle() ? cFrameTime : 0.0f;
        EXPECT_GE(seconds, 0.0f) << "Waited in vain for " << what;
        return seconds < 0.0f;
    });
}

inline MissionDescription& GetLandfall() {
    return *const_cast<MissionDescription*>(gpGameUI->FindMissionDescription("Landfall"));
}

inline f32 GetStat(KZStat stat, u32 playerId = 1) {
    return gpStatsManager->GetStatValue(playerId, stat);
}

inline Plan GetWinningPlan(const std::string& name = "landfall") {
    const std::string folder = TEST_FOLDER;
    std::vector<std::string> errors;
    return ReadPlan(folder.substr(0, folder.rfind("/tests/")) + "/tests/play/plans/" + name + ".json",
                    &errors)
        .value();
}

// The pads of the winning plan, which have the road in range.
inline KZVector2 GetGoodPlace(u32 index) {
    std::vector<PlanAction> builds = GetWinningPlan().mActions;
    std::erase_if(builds, [](const PlanAction& action) { return action.mKind != PlanAction::Kind::Build; });
    return builds.at(index).mPlace;
}

inline void Build(const char* tower, u32 placeIndex) {
    EXPECT_TRUE(TryAction({.mPlace = GetGoodPlace(placeIndex), .mName = tower}));
}

inline void SpawnMob(const char* name, f32 healthScale) {
    KZMessageData_MobSpawn spawn;
    spawn.mMobName = name;
    spawn.mHealthScale = healthScale;
    spawn.mRespawnAllowed = true;
    spawn.mEntrySpawnName = "entry";
    spawn.mExitSpawnName = "exit";
    KZPost<MessageType::MobSpawn>(cNoHandle, cSubscribers, spawn);
}

// Collects the log's lines while it lives.
class LogLines {
public:
    LogLines() {
        gpLog->AddListener("test", [this](KZLogCategory, KZLogLevel, const char* text) {
            const std::scoped_lock lock(mLock);
            mText += std::string(text) + "\n";
        });
    }
    ~LogLines() { gpLog->RemoveListener("test"); }

    std::string Take() {
        const std::scoped_lock lock(mLock);
        return std::exchange(mText, {});
    }

private:
    std::mutex mLock;
    std::string mText;
};
