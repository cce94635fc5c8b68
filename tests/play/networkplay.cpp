/*
 * Plays a plan for two in two processes and checks that both end up with the same match. Each
 * process runs the same script, which keeps only its own player's orders, repeats the current one
 * until a message shows that it was granted, and then moves on to the next. The client reaches the
 * host through a relay, whose byte count gives the traffic of each wave. At the end both publish a
 * description of the match in shared memory and compare them until they are equal or time runs
 * out. Two meetings keep these reports from being replaced too early.
 */
#include "tests/play/networkplay.h"

#include "engine/core/kzstatsmanager.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "engine/networking/kzplayers.h"
#include "game/core/descriptions/towerdescription.h"
#include "game/core/towers/boosttower.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"
#include "tests/play/planplayer.h"

#include <atomic>
#include <set>
#include <thread>

namespace {

using enum MessageType;

// 20 minutes of play at 0.03 s a step. A match that lasts longer counts as unfinished.
constexpr u32 cMaxSteps = 40000;
// 0.9 s of play between two tries of the same order.
constexpr u32 cRetrySteps = 30;
// 12 s of play after the start of a wave.
constexpr u32 cPictureDelay = 400;
constexpr f32 cPadReach = 30.0f;

std::atomic<u32> sNumAssertions = 0;

// A client learns from the host's broadcast, some frames later, that its request was granted.
bool Grants(const KZMessage* message, const PlanAction& action) {
    using Kind = PlanAction::Kind;
    // The place must be less than 30 units off along both axes: an order at x = 100 is met by a
    // tower at 120, but not by one at 130. A special weapon is matched by its player instead.
    const auto isHere = [&](const auto* payload) {
        return payload && std::abs(payload->mBuildPos.x - action.mPlace.x) < cPadReach &&
               std::abs(payload->mBuildPos.y - action.mPlace.y) < cPadReach;
    };
    const auto* shot = KZRead<FireSpecialWeapon>(message);
    return (action.mKind == Kind::Build && isHere(KZRead<TowerSpawn>(message))) ||
           (action.mKind == Kind::Upgrade && isHere(KZRead<TowerUpgrade>(message))) ||
           (action.mKind == Kind::Sell && isHere(KZRead<TowerSell>(message))) ||
           (action.mKind == Kind::BoostAura && isHere(KZRead<BoostAuraSelect>(message))) ||
           (action.mKind == Kind::SpecialWeapon && shot && shot->mPlayerId == action.mPlayerId);
}

// The plan, the machines and the flag are held by reference and must outlive the script. The flag
// is written only near the end, so it keeps its old value if the script is cut short.
GameScript PlayOwnPart(const Plan& plan, std::filesystem::path pictureFolder, Machines& machines,
                       bool* isGood) {
    const u32 playerId = machines.GetIndex() + 1;
    std::vector<PlanAction> actions = plan.mActions;
    std::erase_if(actions, [&](const PlanAction& action) { return action.mPlayerId != playerId; });
    // If the mission is not running after ten minutes, the loop below is skipped and the result is
    // "unfinished".
    co_await UntilInRealTime(600.0f, &IsPlaying);

    // nextAction is the first order that has not been granted, and nextTry the earliest step at
    // which it may be given.
    u32 step = 0, nextAction = 0, nextTry = 0, wave = 0, waveStep = 0;
    u64 waveBytes = 0;
    f64 busiest = 0.0;
    std::optional<u32> winners;
    // Closes the wave that was running and opens the next. The first call finds wave 0 and only
    // starts the measurement. 60,000 bytes over 1000 steps, or 30 s of play, give 2000 bytes a
    // second.
    const auto endWave = [&] {
        const f64 rate =
            static_cast<f64>(machines.GetRelayedBytes() - waveBytes) / ((step - waveStep) * cFrameTime);
        // Only the host reports, since the relay counts what the host sends. The last condition
        // also keeps out the rate of a wave without any steps, which would divide by zero.
        if (playerId == 1 && wave > 0 && step > waveStep) {
            busiest = std::max(busiest, rate);
            std::printf("wave %u: %.0f bytes a second, cores lost %.0f and %.0f\n", wave, rate,
                        gpStatsManager->GetStatValue(1, KZStat::NumPowerCoresLost),
                        gpStatsManager->GetStatValue(2, KZStat::NumPowerCoresLost));
        }
        waveBytes = machines.GetRelayedBytes();
        waveStep = step;
        ++wave;
    };
    const MessageListener listener(
        {MobWave, MissionEnded, TowerSpawn, TowerUpgrade, TowerSell, BoostAuraSelect, FireSpecialWeapon},
        [&](const KZMessage* message) {
            if (const KZMessageData_MissionEnded* end = KZRead<MissionEnded>(message))
                winners = end->mWinningPlayers;
            if (message->mType == MobWave || message->mType == MissionEnded) {
                endWave();
            } else if (nextAction < actions.size() && Grants(message, actions[nextAction])) {
                ++nextAction;
                // The next order is given in the following step at the earliest.
                nextTry = step + 1;
            }
        });

    std::optional<GameScript> picture;
    for (; !winners && IsPlaying() && step < cMaxSteps; ++step) {
        // An order for 2.0 s is due from step 67, which is at 2.01 s, while step 66 is only at
        // 1.98 s.
        if (nextAction < actions.size() && step >= nextTry &&
            static_cast<f32>(step) * cFrameTime >= actions[nextAction].mTime) {
            // Set before the try: if the grant arrives during the call, the listener's earlier
            // step must not be overwritten.
            nextTry = step + cRetrySteps;
            TryAction(actions[nextAction]);
        }
        // The step grows by one each time, so this is true once for a wave. Waves shorter than the
        // delay get no picture.
        if (!pictureFolder.empty() && wave != 0 && step == waveStep + cPictureDelay)
            picture.emplace(
                SavePicture(pictureFolder / KZFormat("wave%02u-%u.png", wave, playerId).GetView()));
        // Stepped by hand once a frame, because waiting for it with co_await would stop the orders
        // and the pacing until it is done.
        if (picture && picture->Step())
            picture.reset();
        machines.KeepPace(step);
        // At full speed, the relay's delay would last for minutes of play, and the match could end before the last order
        // arrives. Orders are therefore given at the speed of a real game.
        if (plan.mHasBadNetwork)
            std::this_thread::sleep_for(std::chrono::milliseconds(nextAction < actions.size() ? 16 : 4));
        co_await Frames(1);
    }
    // After the end of the match this reports the greatest step, so that the other machine, which
    // may still be playing, is not held back by one that no longer advances.
    machines.KeepPace(winners ? cMaxSteps : step);
    if (picture)
        co_await *picture;

    // Bit 0 stands for player 1. Both machines judge by that player, so their texts can be equal.
    const std::string result = !winners ? "unfinished" : *winners & 1 ? "won" : "lost";
    const auto describe = [&] { return "player 1 has " + result + "\n" + DescribeMatch(); };
    bool isSame = false;
    // Publishes this machine's view anew at each test, since late messages can still change it.
    // isSame keeps the last outcome, which also tells whether the wait below succeeded or gave up.
    const auto compare = [&] {
        machines.SetReport(describe());
        return isSame = machines.GetReport(0) == machines.GetReport(1);
    };
    co_await Frames(5);
    // Published before the meeting, so that the other machine finds a report when it begins to
    // compare.
    compare();
    co_await machines.Meet();
    // The last orders and snapshots may still be on their way.
    co_await UntilInRealTime(60.0f, compare);
    std::printf("Player %u sees, with %zu actions left:\n%s", playerId, actions.size() - nextAction,
                describe().c_str());
    *isGood = isSame && result == plan.mExpectedResult && nextAction == actions.size();
    // The other machine may still be comparing. The report can be replaced by the traffic figure
    // only when it has finished, or it would compare its description with a number.
    co_await machines.Meet();
    machines.SetReport(std::to_string(busiest));
}

} // namespace

GameOptions GetDirectOptions(GameOptions options, u32 index, u16 port) {
    options.mArguments.insert(options.mArguments.end(), {"-port", std::to_string(port)});
    if (index == 0)
        options.mArguments.push_back("-host");
    else
        options.mArguments.insert(options.mArguments.end(), {"-joinhost", "127.0.0.1"});
    return options;
}

// The texts are compared as a whole, so anything that may differ between machines must be kept out
// or brought into a fixed form.
std::string DescribeMatch() {
    std::string text;
    for (const u32 playerId : {1u, 2u}) {
        const auto get = [&](KZStat stat) {
            // The mapping lets both machines list the same player under the same number.
            return gpStatsManager->GetStatValue(MapPlayerIdToLocal(playerId), stat);
        };
        text +=
            KZFormat("player %u: score %.9g, resources %.9g, cores %.0f, housed %.0f, lost %.0f\n", playerId,
                     get(KZStat::Score), get(KZStat::Resources), get(KZStat::NumPowerCoresStarting),
                     get(KZStat::NumPowerCoresInHousing), get(KZStat::NumPowerCoresLost))
                .GetView();
    }
    // Sorts the lines, so the order in which a machine holds its towers does not matter. Equal
    // lines are all kept, so a different number of them still shows.
    std::multiset<std::string> lines;
    const auto add = [&](const KZString& name, const KZGameObject3D& tower) {
        const KZVector3& position = tower.GetWorldPlacement().mPosition;
        lines.emplace(KZFormat("%s of player %u at %.0f %.0f\n", name.GetUtf8Ptr(), tower.mPlayerId,
                               position.x, position.y)
                          .GetView());
    };
    for (const Tower* tower : gTowerSystem->GetTowers()) {
        if (const TowerDescription* description = tower ? tower->GetTowerDescription() : nullptr)
            add(KZFormat("%s %d", description->mTowerTypeName.GetUtf8Ptr(), description->mUpgrade), *tower);
    }
    for (const BoostTower* tower : gTowerSystem->GetBoostTowers()) {
        if (tower)
            add(KZString("boost ") + tower->GetBoostAuraName(), *tower);
    }
    for (const std::string& line : lines)
        text += line;
    return text;
}

NetworkResult PlayOnTwoMachines(const Plan& plan, const GameOptions& options,
                                const std::filesystem::path& pictureFolder) {
    Machines machines;
    const u16 port = Machines::FindFreePort();
    // Used for a good network too, because it also counts the bytes. Only the client is given its
    // port, while the host listens on the real one.
    const u16 relayPort = machines.StartRelay(port, plan.mHasBadNetwork);
    for (const u32 index : {0u, 1u}) {
        machines.Start(index, [&] {
            KZSetAssertObserver([](const char*, const char*, u32) { ++sNumAssertions; });
            GameOptions own = GetDirectOptions(options, index, index == 0 ? port : relayPort);
            own.mArguments.insert(own.mArguments.end(),
                                  {"-mpmissionid", std::filesystem::path(plan.mMission.mAssetName).stem()});
            // Stays false if the game ends before the script has made its comparison, so such a
            // run fails.
            bool isGood = false;
            return RunGame(own, [&] { return PlayOwnPart(plan, pictureFolder, machines, &isGood); }) == 0 &&
                   isGood && sNumAssertions == 0;
        });
    }
    const bool isHostGood = machines.Wait(0);
    // Wait comes first in the condition, so that machine 1 is collected even when the host has
    // failed. The host has ended by now, so its last report, the busiest rate, is final.
    return {machines.Wait(1) && isHostGood, std::atof(machines.GetReport(0).c_str())};
}
