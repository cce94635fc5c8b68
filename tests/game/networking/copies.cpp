/*
 * Holds the steps that tests with two machines share: joining their networks, building a tower
 * each, and ending the match by time or by lost cores. The same script runs on both machines, and
 * Meet separates its stages. BuildAndCompare comes first, as the other steps need a running match.
 */
#include "tests/game/networking/copies.h"

#include "engine/core/devtools/kzcheatmanager.h"
#include "game/core/descriptions/gamesettings.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/towers/towersystem.h"
#include "tests/game/ui/screens.cpp" // Each folder of tests is a program of its own.

bool Copies::EnterSecondNetwork() const {
    // Only a program in the test's network can hand the cable's end over.
    FILE* helper = popen(("read go && ip link set far netns " + std::to_string(getpid())).c_str(), "w");
    // The helper must start before this, to stay behind in the test's network. It waits for a
    // line, and so moves the cable's end only when this process has its new network.
    const bool hasEntered = EnterOwnNetwork();
    fputs("go\n", helper);
    // pclose sends the buffered line and waits for the helper, so "far" has arrived before it gets
    // its address.
    return pclose(helper) == 0 && hasEntered &&
           system("ip address add 10.9.0.2/24 dev far && ip link set far up") == 0;
}

GameScript Copies::BuildAndCompare() {
    co_await Soon("the match", [] { return IsPlaying() && GetStat(KZStat::Resources) > 0.0f; });
    EXPECT_TRUE(IsOnline());
    // However slow the other machine is, the match must not be lost meanwhile.
    if (!gpCheatManager->IsCheatOn(KZCheat::UncapturableCores))
        gpCheatManager->ToggleCheat(KZCheat::UncapturableCores);
    EXPECT_TRUE(gTowerSystem->GetTowers().empty());
    co_await UntilGone("MissionLoad"); // The loading screen takes all keys while it fades out.
    co_await mMachines.Meet();
    const u32 playerId = GetLocalPlayerId();
    const PlanAction build = {
        .mPlayerId = playerId, .mPlace = {playerId == 1 ? -1230.0f : 510.0f, 210.0f}, .mName = "gun"};
    TryAction(build);
    co_await Soon("both towers", [] { return gTowerSystem->GetTowers().size() == 2; });
    EXPECT_EQ(GetStat(KZStat::NumPowerCoresInHousing), 12.0f);
    co_await mMachines.Meet();
}

GameScript Copies::FinishMatch() {
    f32& duration = const_cast<GameSettings&>(GetGameSettings()).mVLFighterMaxDuration;
    // Zero lets the match run out. The usual value returns once the summary is there, so that a
    // next match is not cut short.
    const f32 usualDuration = std::exchange(duration, 0.0f);
    co_await Soon("the summary", [] { return gpGameUI->GetMissionSummary() != nullptr; });
    duration = usualDuration;
    co_await Frames(5);
    mMachines.SetReport(DescribeMatch());
    co_await mMachines.Meet();
    // On the host this is its own index, on the client the other one: 1 ^ 1 = 0. It works for
    // machines 0 and 1 only.
    const u32 host = mMachines.GetIndex() ^ (IsAuthority() ? 0 : 1);
    co_await Soon("the host's figures", [&] { return DescribeMatch() == mMachines.GetReport(host); });
    co_await mMachines.Meet();
}

GameScript Copies::LoseAllCores(u32 players) {
    SpawnMob("drifter", 40.0f);
    const Mob* thief = gMobSystem->GetMobs().back();
    KZArray<KZSafePtr<PowerCore>> cores = gPowerCoreSystem->GetCores();
    // The players are bits: 1, 2, or 3 for both. Cores that share no bit with them stay where they
    // are.
    std::erase_if(cores, [&](const PowerCore* core) {
        return !(static_cast<u32>(core->mPlayerPermissions) & players);
    });
    for (PowerCore* core : cores) {
        core->ReleaseHousingSlot();
        core->SetHeldBy(thief);
    }
    co_await Frames(30);
    for (PowerCore* core : cores)
        core->ReachedExit();
    co_await Frames(10);
}
