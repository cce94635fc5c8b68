/*
 * Plays a plan against the running game as a coroutine that does one round of work per frame.
 * PlayPlan starts the mission, hands the actions that are due to TryAction, and learns of waves,
 * medals and the end from messages. Apart from going back and leaving, an action counts as granted
 * if one of the listed messages arrives before TryAction returns. A refused action holds up those
 * behind it and is tried again later, while aimed shots run beside them. DescribeGameState writes
 * the state as text, whose digest makes two runs comparable.
 */
#include "tests/play/planplayer.h"

#include "engine/core/kzstatsmanager.h"
#include "engine/math/kzdigest.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "engine/networking/kzplayers.h"
#include "engine/threads/kzframeclock.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/descriptions/towerdescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/towers/boosttower.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"
#include "game/core/weapons/projectile.h"
#include "game/core/weapons/specialweapon.h"
#include "game/core/world/gameworld.h"
#include "game/gameplaymode/gameplaymode.h"
#include "game/gameplaymode/towerrequests.h"
#include "tests/play/aimedshots.h"

#include <cmath>
#include <cstdio>

namespace {

using Kind = PlanAction::Kind;
using enum MessageType;

constexpr u32 cMaxSteps = 120000;  // one hour
// At one hour for 120000 steps a step is 0.03 s, so this is 0.3 s, and the delay below is 12 s.
constexpr u32 cRetrySteps = 10;    // between two tries of an action that was refused
constexpr u32 cPictureDelay = 400; // in steps, from the start of a wave
// Measured along each axis alone: a pad at x 100 answers to places with x between 70 and 130, the
// ends excluded.
constexpr f32 cPadReach = 30.0f;

// A null description counts as affordable, which leaves the decision to the game.
bool CanAfford(u32 playerId, const TowerDescription* tower) {
    return !tower || gpStatsManager->GetStatValue(MapPlayerIdToLocal(playerId), KZStat::Resources) >=
                         static_cast<f32>(tower->mCost);
}

void RequestSpecialWeapon(const PlanAction& action) {
    SpecialWeapon* weapon = gTowerSystem->GetActiveSpecialWeapon();
    // Returning without a request leaves the action ungranted, so PlayPlan tries it again later.
    if (!weapon || !weapon->IsLoaded() || weapon->GetState() != SpecialWeaponState::Ready)
        return;
    auto* request = KZCreate<KZMessageData_FireSpecialWeapon>();
    request->mPlayerId = action.mPlayerId;
    request->mSpecialName = "SpecialWeapon"; // All kinds answer to this name.
    request->mTargetPos = {action.mPlace.x, action.mPlace.y, 0.0f};
    KZPost<RequestFireSpecialWeapon>(cNoHandle, cSubscribers, request);
}

void RequestMasterKey(const PlanAction& action) {
    auto* request = KZCreate<KZMessageData_MasterKeyEventActivation>();
    request->mPlayerId = action.mPlayerId;
    request->mMasterKeyEventIndex = static_cast<u32>(action.mNumber);
    KZPost<RequestMasterKeyEventActivation>(cNoHandle, cSubscribers, request);
}

// Like the HUD's panels, this offers only what the mission allows and the player can pay for.
void RequestOnPad(const PlanAction& action, BuildableBlock* pad) {
    const TowerRequest request{cNoHandle, action.mPlayerId, pad};
    const KZString name = action.mName.c_str();
    const Tower* tower = pad->GetOccupantTower();
    if (action.mKind == Kind::Build) {
        // If either test fails, nothing is posted and the action is tried again later. The preview
        // pad must be set before the spawn, and it counts players from 0.
        if (GetSessionMissionSystem()->IsTowerAvailable(name) &&
            CanAfford(action.mPlayerId, gTowerSystem->GetTowerDescription(name, 0))) {
            // The mode asks the path system about the pad that the player points at.
            gPathSystem->SetPreviewBlock(pad->GetHandle(), action.mPlayerId - 1);
            request.Spawn(name, 0);
        }
    } else if (action.mKind == Kind::Sell) {
        request.Sell(action.mSellAll);
    } else if (tower && tower->IsDeployed() && action.mKind == Kind::BoostAura) {
        request.SelectBoostAura(name);
    } else if (tower && tower->IsDeployed()) {
        // Only an upgrade gets this far. A change of aura on a tower that is not deployed fails
        // the test above as well, and nothing is posted.
        const TowerDescription* present = tower->GetTowerDescription();
        const u16 level = static_cast<u16>(present->mUpgrade + 1);
        if (CanAfford(action.mPlayerId, gTowerSystem->GetTowerDescription(present->mTowerTypeName, level)))
            request.Upgrade(present->mTowerTypeName, level);
    }
}

// Returns why the game can never grant the action, or an empty text if the reason is another.
KZString DescribeRefusal(const PlanAction& action) {
    // Relies on the order of the kinds: Build, Upgrade, Sell and BoostAura come first. FindPad
    // below needs a world, so without one no reason is given.
    const bool needsPad = action.mKind <= Kind::BoostAura;
    if (!needsPad || !GetSessionWorld())
        return "";
    if (!FindPad(action.mPlace))
        return KZFormat(" There is no pad at [%g, %g].", action.mPlace.x, action.mPlace.y);
    KZArray<KZString> towers;
    GetSessionMissionSystem()->GetAvailableTowers(&towers);
    if (action.mKind == Kind::Build && !std::ranges::count(towers, action.mName.c_str()))
        return KZFormat(" The mission offers no tower \"%s\".", action.mName.c_str());
    return "";
}

f32 GetStat(KZStat stat, u32 playerId = 1) {
    return gpStatsManager->GetStatValue(playerId, stat);
}

std::string GetDigest(const std::string& text) {
    u8 digest[cDigestSize];
    ComputeSHA1(text.data(), text.size(), digest);
    std::string digits;
    for (const u8 byte : digest)
        digits += KZFormat("%02x", byte).GetView();
    return digits;
}

// The score is rounded down because %.0f alone would show 99.7 as 100. Only the first eight digits
// of the digest are printed.
void ReportWave(u32 wave, u32 step) {
    std::printf(
        "wave %u at %.0f s: resources %.0f, score %.0f, cores at home %.0f, cores lost %.0f, digest %.8s\n",
        wave, static_cast<f32>(step) * cFrameTime, GetStat(KZStat::Resources),
        std::floor(GetStat(KZStat::Score)), GetStat(KZStat::NumPowerCoresInHousing),
        GetStat(KZStat::NumPowerCoresLost), GetDigest(DescribeGameState()).c_str());
}

void ReportTheft(const KZMessageData_CoreCapture& capture, u32 step) {
    const auto* thief = dynamic_cast<const Mob*>(gpObjectManager->GetObjectByHandle(capture.mHandle));
    if (thief && capture.mCoreState == CoreCaptureState::FromHousing)
        std::printf("A %s took a core at %.0f s.\n", thief->GetMobNetworkObject().mMobName.GetUtf8Ptr(),
                    static_cast<f32>(step) * cFrameTime);
}

// Tells what the mission still waits for.
void ReportWait() {
    const MissionSystem* mission = GetSessionMissionSystem();
    if (!mission || !GetSessionWorld())
        return;
    if (const u32 missing = mission->CountMissingTowers())
        std::printf(
            "The script still waits for towers: %u. Pads in the level: %zu. The player's resources: %.0f.\n",
            missing, GetSessionWorld()->mBuildableBlocks.size(), GetStat(KZStat::Resources));
    else if (mission->IsScriptComplete())
        std::printf("The script has ended, but drifters are still there: %zu.\n",
                    gMobSystem->GetMobs().size());
    else
        std::printf("The script has not ended. Its next event is mScriptEvents[%u].\n",
                    mission->GetNextEventIndex());
}

} // namespace

// Needs a loaded world. The first pad in the list within reach is taken, not the nearest.
BuildableBlock* FindPad(const KZVector2& place) {
    for (BuildableBlock* pad : GetSessionWorld()->mBuildableBlocks) {
        const KZVector3 position = pad ? pad->GetBuildPosition() : KZVector3();
        if (!pad || std::abs(position.x - place.x) >= cPadReach ||
            std::abs(position.y - place.y) >= cPadReach)
            continue;
        // A boost tower can bring a pad of its own, so with two stacked on the pad this climbs
        // twice. The place was compared with the pad from the list, not with the one on top.
        while (pad->GetOccupantBoostTower() && pad->GetOccupantBoostTower()->GetBoostBlock())
            pad = pad->GetOccupantBoostTower()->GetBoostBlock();
        return pad;
    }
    return nullptr;
}

bool TryAction(const PlanAction& action) {
    bool isGranted = false;
    // Set by any of these messages, not just by the one that fits this action, and only while this
    // function runs. A grant that came later would be missed, and the action repeated.
    const MessageListener listener(
        {TowerSpawn, TowerUpgrade, TowerSell, BoostAuraSelect, SpecialWeaponFired, ActivateMasterKeyEvent},
        [&](const KZMessage*) { isGranted = true; });
    // No message in the list above stands for going back or leaving, so both count as granted as
    // soon as they are posted and are not retried.
    if (action.mKind == Kind::CheckpointBack) {
        KZPost<CheckpointBack>(cNoHandle, cSubscribers, action.mNumber, false);
        return true;
    }
    if (action.mKind == Kind::Leave) {
        KZPost<ResumeSave>(cNoHandle, GetGameplayMode().GetHandle());
        return true;
    }
    if (action.mKind == Kind::SpecialWeapon)
        RequestSpecialWeapon(action);
    else if (action.mKind == Kind::MasterKey)
        RequestMasterKey(action);
    else if (BuildableBlock* pad = FindPad(action.mPlace))
        RequestOnPad(action, pad);
    return isGranted;
}

std::string DescribeGameState() {
    std::string text;
    const auto describe = [&](const KZString& name, const KZGameObject3D& object, f32 value) {
        const KZVector3& position = object.GetWorldPlacement().mPosition;
        // Nine significant digits tell any two f32 values apart, so even the smallest difference
        // in a printed f32 changes the text and its digest.
        text += KZFormat("%s %.9g at %.9g %.9g %.9g\n", name.GetUtf8Ptr(), value, position.x, position.y,
                         position.z)
                    .GetView();
    };
    if (const MissionSystem* mission = GetSessionMissionSystem())
        text += KZFormat("script %u wave %u time %.9g\n", mission->GetNextEventIndex(),
                         mission->GetWaveNumber(), mission->GetElapsedTime())
                    .GetView();
    for (const u32 playerId : {1u, 2u})
        text += KZFormat("player %u resources %.9g score %.9g lost %u\n", playerId,
                         GetStat(KZStat::Resources, playerId), GetStat(KZStat::Score, playerId),
                         gPowerCoreSystem->GetNumCoresExited(playerId))
                    .GetView();
    // Objects are listed in the order in which their systems hold them, so a different order
    // changes the digest as well.
    for (const Tower* tower : gTowerSystem->GetTowers()) {
        if (const TowerDescription* description = tower ? tower->GetTowerDescription() : nullptr)
            describe(KZString("tower ") + description->mTowerTypeName, *tower, description->mUpgrade);
    }
    for (const BoostTower* tower : gTowerSystem->GetBoostTowers()) {
        if (tower)
            describe(KZString("boost ") + tower->GetBoostAuraName(), *tower,
                     static_cast<f32>(tower->mPlayerId));
    }
    for (const Mob* mob : gMobSystem->GetMobs()) {
        if (mob && !mob->IsDespawned())
            describe(KZFormat("mob %s carrying %zu health", mob->GetMobNetworkObject().mMobName.GetUtf8Ptr(),
                              mob->GetCarriedCores().size()),
                     *mob, mob->GetBaseHealth());
    }
    // The label is the same for both: the value is 1 for a housed core and 0 for a loose one.
    for (const PowerCore* core : gPowerCoreSystem->GetCores()) {
        // A carried core swings with its carrier's animation, and counts in the carrier's line.
        if (core && (core->IsInHousing() || core->IsLoose()))
            describe("core housed", *core, core->IsInHousing());
    }
    for (const Projectile* projectile : gTowerSystem->GetProjectiles()) {
        if (projectile && projectile->IsInFlight())
            describe("projectile", *projectile, static_cast<f32>(projectile->mPlayerId));
    }
    return text;
}

// plan and result are references that the coroutine keeps using across frames, so both must
// outlive it.
GameScript PlayPlan(const Plan& plan, std::filesystem::path pictureFolder, PlayResult* result) {
    co_await StartMission(plan.mMission);
    // Leaves the result at its defaults, so mResult stays "not started".
    if (!IsPlaying())
        co_return;

    // A reference, so that the owner of the result can follow the count while the play goes on, as
    // TakePictures does.
    u32& step = result->mSteps;
    std::string outcome;
    u32 pictureWave = 0, pictureStep = 0;
    const MessageListener listener({MobWave, MissionEnded, MissionWon}, [&](const KZMessage* message) {
        if (const u32* wave = KZRead<MobWave>(message)) {
            ReportWave(*wave, step);
            // A wave that starts within the delay takes the place of the one before, which then
            // gets no picture.
            pictureWave = *wave;
            pictureStep = step + cPictureDelay;
        } else if (const KZString* medal = KZRead<MissionWon>(message)) {
            result->mMedal = medal->GetView();
        } else if (const KZMessageData_MissionEnded* end = KZRead<MissionEnded>(message)) {
            // Bit 0 alone decides: 1 and 3 mean "won", 2 means "lost".
            outcome = end->mWinningPlayers & 1 ? "won" : "lost";
        }
    });

    const MessageListener theftListener({MobCapturedPowerCore}, [&](const KZMessage* message) {
        ReportTheft(*KZRead<MobCapturedPowerCore>(message), step);
    });

    std::optional<GameScript> picture;
    AimedShots shots(plan.mAimedShots);
    auto action = plan.mActions.begin();
    // The count stands still while the game is not playing, so the times in a plan are seconds of
    // play. It moves on by the speed: 0, 3, 6 at a speed of 3.
    for (u32 nextTry = 0; outcome.empty() && step < cMaxSteps; step += IsPlaying() ? plan.mSpeed : 0) {
        if (gTimeScale == 1.0f) // at the start, and after going back to a checkpoint
            gTimeScale = static_cast<f32>(plan.mSpeed);
        // Several due actions can go through in one frame, in the order of the list. A refusal at
        // step 100 ends the round, and nothing is tried before step 110.
        while (outcome.empty() && IsPlaying() && action != plan.mActions.end() && step >= nextTry &&
               static_cast<f32>(step) * cFrameTime >= action->mTime) {
            if (!TryAction(*action)) {
                nextTry = step + cRetrySteps;
                break;
            }
            const Kind kind = action++->mKind;
            if (kind == Kind::Leave)
                outcome = "left";
            if (kind == Kind::CheckpointBack)
                nextTry = step + 1; // The count stands still until the checkpoint has loaded.
        }
        // Lets one step in about ten through at a speed of 1 or 3: of the steps 9, 12, 15, 18 and
        // 21, only 12 and 21 pass.
        if (outcome.empty() && IsPlaying() && step % cRetrySteps < plan.mSpeed)
            shots.TryNext(static_cast<f32>(step) * cFrameTime);
        // Before the picture is due, the unsigned difference wraps to a huge number and fails.
        // With a speed of 3 and a wave at step 102 it is due at 502: 501 wraps, 504 gives 2 and
        // passes, 507 gives 5 and fails.
        if (!pictureFolder.empty() && pictureWave != 0 && step - pictureStep < plan.mSpeed)
            picture.emplace(SavePicture(pictureFolder / KZFormat("wave%02u.png", pictureWave).GetView()));
        if (picture && picture->Step())
            picture.reset();
        co_await Frames(1);
        // A checkpoint that could not be read makes the mission load again.
        if (!GetSessionWorld())
            co_await PassLoadingScreen();
        if (GetGameplayMode().GetLoader().HasFailed())
            break;
    }

    // No outcome means that the steps ran out or that loading failed.
    result->mResult = outcome.empty() ? "unfinished" : outcome;
    if (outcome.empty())
        ReportWait();
    result->mScore = std::floor(GetStat(KZStat::Score)); // as the leaderboards show it
    result->mCores =
        static_cast<u32>(GetStat(KZStat::NumPowerCoresStarting) - GetStat(KZStat::NumPowerCoresLost));
    result->mDigest = GetDigest(DescribeGameState());
    result->mHits = shots.GetNumHits();
    result->mMisses = shots.GetNumMisses();
    result->mSkippedActions = static_cast<u32>(plan.mActions.end() - action);
    // The iterator still points at the first action that was not granted; with three skipped, two
    // stood behind it.
    if (action != plan.mActions.end())
        std::printf("The action in line %u was never granted, and %u more stood behind it.%s\n",
                    action->mLine, result->mSkippedActions - 1, DescribeRefusal(*action).GetUtf8Ptr());
    if (picture)
        co_await *picture;
}
