/*
 * Plays the game as a coroutine that is stepped once a frame. Before each step the player reads
 * the scenes on the screen and works out its situation; the script then picks between noise, the
 * controls of a scene and the mission, and acts mostly through simulated devices. A message
 * listener tallies what the game reports as done, apart from what the player attempts. The
 * player's choices and its devices draw from one seeded stream, so an added, dropped or moved draw
 * changes the rest of a run with the same seed.
 */
#include "tests/play/random/randomplayer.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzstatsmanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kznetworkgame.h"
#include "engine/networking/kzplayers.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/descriptions/towerdescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/towers/towersystem.h"
#include "game/core/world/gameworld.h"
#include "game/gameplaymode/gameplaymode.h"
#include "game/gameplaymode/gameplayview.h"
#include "game/gameplaymode/playerreticles.h"
#include "game/graphics/reticleobject.h"
#include "game/ui/gameui.h"
#include "tests/play/machines.h"
#include "tests/play/planplayer.h"
#include "tests/play/random/hands.h"
#include "tests/play/random/screenreader.h"

#include <algorithm>
#include <cstdio>
#include <set>
#include <thread>

namespace {

using Command = Hands::Command;
using Device = Hands::Device;
using enum MessageType;

constexpr u32 cMostFruitlessActions = 1500;
constexpr u32 cDrawnSpell = 20; // in frames
constexpr f32 cGift = 3000.0f;

// These are tallied by name as "actions". The lookup throws for a missing type, so a type that the
// listener in Play asks for needs either an entry here or a branch of its own in Count.
const std::map<MessageType, const char*> cCountedMessages = {
    {TowerSpawn, "build"},     {TowerUpgrade, "upgrade"},      {TowerSell, "sale"},
    {BoostAuraSelect, "aura"}, {SpecialWeaponFired, "weapon"}, {ActivateMasterKeyEvent, "masterkey"},
    {ChatMsg, "chat"},
};

// Finishes all loading within this frame, so that the speed of the disk cannot change the game.
void FinishLoading() {
    // Asset updates are normally spread over frames; here they are repeated until nothing is
    // pending, with short sleeps that leave time to the loading threads.
    while (!gpAssetManager->IsIdle()) {
        gpAssetManager->AsyncUpdate(0.0f);
        std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
}

// Gives "none" without a mission, so that a tally key made from it still has its second word.
std::string GetMissionName() {
    const MissionDescription* mission = gpGameSession ? gpGameSession->GetMissionDescription() : nullptr;
    return mission ? mission->mName.GetUtf8Ptr() : "none";
}

class RandomPlayer {
public:
    RandomPlayer(const RandomStyle& style, Tally* tally) : mStyle(style), mTally(*tally) {}

    // Once a frame, before the script's step.
    void Look();
    GameScript Play();

private:
    // Takes one number from the stream on each call. In a condition with && or ||, the order
    // therefore decides whether a number is used up at all.
    bool OneIn(u32 count) { return mRandom.Next() % count == 0; }
    u32 Between(i32 least, i32 most) { return static_cast<u32>(mRandom.NextRange(least, most)); }
    void Note(const std::string& action) const;
    void Count(const KZMessage* message);
    void OnPlayBegins();
    const ShownScene* FindFrontScene(bool isModal) const;
    f32 GetWeight(const ShownControl& control) const;
    BuildableBlock* ChoosePad(u32 user);

    GameScript Mash();
    GameScript UseScene(std::string name, u32 user);
    GameScript Browse(std::string name);
    GameScript SeekRival(std::string name);
    GameScript PlayMission();
    GameScript SteerTo(KZVector3 place, u32 user);
    GameScript UsePad(u32 user);
    GameScript FireSpecialWeapon(u32 user);
    void BuildInAHurry(u32 user);

    RandomStyle mStyle;
    Tally& mTally;
    // Members are initialised in the order of their declaration. The style has to come before the
    // generator that it seeds, and the generator before the hands, which keep a reference to it.
    KZRandom mRandom{mStyle.mSeed};
    Hands mHands{mRandom, !mStyle.mIsRepeatable};
    ScreenReader mReader;
    // Replaced as a whole on each frame. A pointer from FindFrontScene is therefore good only
    // until the next co_await, and the scripts take the names of scenes by value.
    std::vector<ShownScene> mScenes;
    u32 mFrame = 0;
    // The name of the front modal scene, or else one of the words that Look chooses. Scripts that
    // run over several frames compare it to notice that the screen has changed under them.
    std::string mSituation;
    u32 mActionsInSituation = 0;
    bool mIsDrawing = false;
    bool mIsInMission = false;
    bool mHasGoneBack = false; // to a checkpoint, which is still loading

    // These change with each mission.
    bool mIsPatient = false; // seldom interrupts the mission
    bool mIsRich = false;
};

void RandomPlayer::Note(const std::string& action) const {
    if (mStyle.mIsVerbose)
        std::printf("%u [%s] %s\n", mFrame, mSituation.c_str(), action.c_str());
}

void RandomPlayer::Count(const KZMessage* message) {
    if (const KZMessageData_MissionEnded* end = KZRead<MissionEnded>(message)) {
        // The winners are a mask of player bits, so the local player has won if its own bit is
        // among them.
        ++mTally["ends " + GetMissionName() + (end->mWinningPlayers & GetLocalPlayerId() ? ":won" : ":lost")];
    } else if (const u32* wave = KZRead<MobWave>(message)) {
        // Waves are grouped by five to keep the tally short: wave 13 gives 13 / 5 * 5 = 10 and
        // counts as "10+". The two digits keep the groups in numeric order in the sorted map.
        ++mTally[KZFormat("waves %s:%02u+", GetMissionName().c_str(), *wave / 5 * 5).GetUtf8Ptr()];
    } else if (message->mType == GameWorldNowPlaying) {
        OnPlayBegins();
    } else if (message->mType == CheckpointBack) {
        mHasGoneBack = true;
    } else {
        ++mTally[std::string("actions ") + cCountedMessages.at(message->mType)];
    }
}

void RandomPlayer::OnPlayBegins() {
    // Going back to a checkpoint continues the same mission, so it is not counted as a new one and
    // the player keeps its mood.
    if (std::exchange(mHasGoneBack, false)) {
        ++mTally["actions checkpoint"];
        return;
    }
    // If the last mission was never left, this is a restart. If it was, a clock that is already
    // past one second means that a saved mission goes on.
    if (std::exchange(mIsInMission, true))
        ++mTally["actions restart"];
    else if (GetMissionTime() > 1.0f)
        ++mTally["actions resume"];
    ++mTally["missions " + GetMissionName()];
    // Patient in two missions out of three. With a rival but not online, the player is not
    // patient, and thus soon interrupts the mission.
    mIsPatient = (IsOnline() || !mStyle.mHasRival) && !OneIn(3);
    mIsRich = OneIn(2);
}

const ShownScene* RandomPlayer::FindFrontScene(bool isModal) const {
    // Searches from the back, so the last match in the order of the movie's layers and children
    // wins. Without a match the result is null.
    const auto scene = std::find_if(mScenes.rbegin(), mScenes.rend(), [=](const ShownScene& each) {
        return isModal ? each.IsModal() : each.mLayer == "UI";
    });
    return scene != mScenes.rend() ? &*scene : nullptr;
}

void RandomPlayer::Look() {
    ++mFrame;
    const std::vector<ShownScene> before = std::exchange(mScenes, mReader.GetScenes());
    for (const ShownScene& scene : mScenes) {
        // A screen counts when its name was not there on the frame before, so one that stays open
        // is counted once.
        if (std::ranges::find(before, scene.mName, &ShownScene::mName) == before.end())
            ++mTally["screens " + scene.mName];
    }

    // The flag is cleared only when the session is gone, so each mission that is left counts as
    // one exit.
    if (!gpGameSession && std::exchange(mIsInMission, false))
        ++mTally["actions exit"];

    // Whatever the player does, either the screen changes or the mission goes on.
    const ShownScene* front = FindFrontScene(true);
    const std::string situation = front                             ? front->mName
                                  : !IsPlaying()                    ? "nothing"
                                  : gpGameManager->IsEnginePaused() ? "paused"
                                  : gTimeScale == 0.0f              ? "standing"
                                                                    : "playing";
    // The exchange stands first so that it runs on every frame. The count of actions starts again
    // when the situation changes, and on each frame of running play, so it grows only where
    // nothing moves on.
    if (std::exchange(mSituation, situation) != situation || situation == "playing")
        mActionsInSituation = 0;

    // Drawing takes no number from the player's stream, so it leaves the game as it is.
    if (mFrame % cDrawnSpell == 0) {
        // Spreads the drawn spells evenly: 37 and 100 have no common factor, so 100 spells in a
        // row give each remainder once. With seed 1 and 30 percent, frame 40 gives 2 * 37 + 1 = 75
        // and is not drawn, while frame 60 gives 112 % 100 = 12 and is.
        mIsDrawing = (mFrame / cDrawnSpell * 37 + mStyle.mSeed) % 100 < mStyle.mDrawnPercent;
        gpGraphicsManager->SetDrawingEnabled(mIsDrawing);
    }
    ++mTally[mIsDrawing ? "frames drawn" : "frames undrawn"];
}

GameScript RandomPlayer::Play() {
    // Lives in the coroutine's frame, so it listens for as long as the script exists.
    const MessageListener listener(
        {MissionEnded, MobWave, GameWorldNowPlaying, TowerSpawn, TowerUpgrade, TowerSell, BoostAuraSelect,
         SpecialWeaponFired, ActivateMasterKeyEvent, CheckpointBack, ChatMsg},
        [this](const KZMessage* message) { Count(message); });
    gpGameUI->OpenMainMenu(true);
    for (;;) {
        const ShownScene* modal = FindFrontScene(true);
        const ShownScene* panel = FindFrontScene(false);
        // Outside a session a player with a rival nearly always looks for the match. The continue
        // passes by the check for being stuck, since waiting for the other player can leave the
        // same screen up for long.
        if (mStyle.mHasRival && modal && !gpGameSession && !OneIn(20)) {
            co_await SeekRival(modal->mName);
            continue;
        }
        // Counts the action as well as checking it, so the first action in a new situation sees 1,
        // which is what lets Browse run on a screen that has just opened.
        KZ_ASSERT(++mActionsInSituation != cMostFruitlessActions, "The player is stuck: %s.",
                  mSituation.c_str());
        if (OneIn(!modal && mIsPatient ? 150 : 10))
            co_await Mash();
        else if (modal && mActionsInSituation == 1 && !OneIn(3))
            co_await Browse(modal->mName);
        else if (modal)
            co_await UseScene(modal->mName, IsOfflineMultiplayerMission() && OneIn(3) ? 2 : 1);
        else if (panel && !OneIn(6))
            co_await UseScene(panel->mName, panel->mName.ends_with("Flipped") ? 2 : 1);
        else if (IsPlaying())
            co_await PlayMission();
        // Often too short for a screen to have closed.
        co_await Frames(OneIn(2) ? Between(1, 3) : Between(4, 15));
    }
}

GameScript RandomPlayer::Mash() {
    Note("mashes");
    for (u32 frames = Between(1, 40); frames > 0; --frames) {
        for (u32 count = Between(0, 3); count > 0; --count)
            mHands.Fidget();
        co_await Frames(1);
    }
    // Fidget may leave buttons down, and they would otherwise disturb whatever the script does
    // next.
    mHands.LetGo();
}

// The ways forward are taken more often than the ways out.
f32 RandomPlayer::GetWeight(const ShownControl& control) const {
    const std::string& label = control.mLabel;
    if (label == "$MENU_LEAVE")
        return 0.3f;
    if (label == "$EXIT" || label == "$MENU_PLAY")
        return 8.0f;
    // Labels that are not text keys come from the reader as "-", so a default control gets the
    // higher weight only if it has a real key.
    return control.mIsDefault && label.starts_with("$") ? 6.0f : 1.0f;
}

GameScript RandomPlayer::UseScene(std::string name, u32 user) {
    if (!mHands.Take(user))
        co_return;
    // One random place across the width serves all controls of this reading. It stays between 0.02
    // and 0.98, away from the very edges, so that different parts of a wide control get clicked.
    const std::vector<ShownControl> controls =
        mReader.GetControls(name, 0.02f + 0.96f * mRandom.NextFraction());
    if (OneIn(12)) {
        Note("goes back from " + name);
        mHands.Tap(Command::Back);
        co_return;
    }
    if (mHands.GetDevice() == Device::Mouse && !controls.empty()) {
        f32 total = 0.0f;
        const ShownControl* chosen = nullptr;
        // Picks by weight in one pass: each control replaces the choice with the chance of its
        // weight over the total so far. For weights 1, 8 and 1 the second takes over with 8/9 and
        // the third with 1/10, which leaves 0.1, 0.8 and 0.1. The first is certain to be taken, so
        // the choice is not null.
        for (const ShownControl& control : controls) {
            total += GetWeight(control);
            if (mRandom.NextFraction() * total <= GetWeight(control))
                chosen = &control;
        }
        Note("clicks on " + chosen->mLabel + " in " + name);
        mHands.ClickAt(chosen->mPixel);
    } else {
        Note("navigates in " + name);
        // In one case of three there are no steps, and Select goes to whatever has the focus
        // already.
        for (u32 count = OneIn(3) ? 0 : Between(1, 5); count > 0; --count) {
            mHands.TapAnyDirection();
            co_await Frames(2);
        }
        mHands.Tap(Command::Select);
    }
    if (OneIn(6))
        mHands.Tap(Command::Select);
}

// Tries the choosers, tabs and rows of a screen that has just opened, so that the defaults do not always stand.
GameScript RandomPlayer::Browse(std::string name) {
    std::vector<ShownControl> controls = mReader.GetControls(name, 0.02f + 0.96f * mRandom.NextFraction());
    // Keeps the controls without a text key and drops the labelled ones, such as those that lead
    // to another screen.
    std::erase_if(controls, [](const ShownControl& control) { return control.mLabel != "-"; });
    Note("browses " + name);
    // The points were read once at the start, so the clicks stop as soon as another screen is in
    // front.
    for (u32 count = Between(1, 5); count > 0 && !controls.empty() && mSituation == name; --count) {
        mHands.ClickAt(controls[mRandom.Next() % controls.size()].mPixel);
        co_await Frames(3);
    }
}

// Two players who only clicked at random would hardly ever get into a match.
GameScript RandomPlayer::SeekRival(std::string name) {
    const std::set<std::string> waysOn = {OneIn(5) ? "$MP_MENU_FRIEND" : "$MP_MENU_QUEUE", "$MP_JOIN",
                                          "$ACCEPT", "$LAUNCH", "$CONTINUE"};
    const std::vector<ShownControl> controls = mReader.GetControls(name, 0.5f);
    const auto way =
        std::ranges::find_if(controls, [&](const auto& each) { return waysOn.contains(each.mLabel); });
    // Offline, the loadout is not confirmed, since that would start a mission without the rival.
    if (way != controls.end() && (IsOnline() || name != "MissionLoadout")) {
        Note("seeks a rival by " + way->mLabel);
        mHands.ClickAt(way->mPixel);
    } else if (KZGetNetworkGame()->GetStatus() == KZNetworkGame::Status::Offline) {
        co_await UseScene(name, 1);
    } else {
        // The next step depends on the other machine, so the wait is in real time. It ends early
        // when the screen changes, and after half a second the controls are read again.
        co_await UntilInRealTime(0.5f, [&] { return mSituation != name; });
    }
    co_await Frames(8);
}

GameScript RandomPlayer::PlayMission() {
    const u32 user = IsOfflineMultiplayerMission() ? Between(1, 2) : 1;
    if (!mHands.Take(user))
        co_return;
    // The chances apply in turn, each to what the ones before have left over. An impatient player
    // interrupts in one action of six, a patient one in a hundred.
    if (OneIn(mIsPatient ? 100 : 6)) {
        const bool pauses = !OneIn(3);
        Note(pauses ? "pauses" : "goes back to a checkpoint");
        for (u32 count = OneIn(4) ? 2 : 1; count > 0; --count) {
            mHands.Tap(pauses ? Command::Pause : Command::Checkpoint);
            co_await Frames(Between(0, 20));
        }
    } else if (OneIn(gTimeScale > 1.0f ? 30 : 2)) {
        // At normal speed this is taken half the time, but when fast only once in thirty, so the
        // missions run fast for the most part.
        Note("changes the speed");
        ++mTally["actions speed"];
        mHands.Tap(Command::FastForward);
    } else if (OneIn(8)) {
        co_await FireSpecialWeapon(user);
    } else if (mIsRich && OneIn(4)) {
        BuildInAHurry(user);
    } else if (OneIn(5)) {
        co_await Frames(Between(10, 100));
    } else {
        co_await UsePad(user);
    }
}

// Pads that are near the reticle are preferred.
BuildableBlock* RandomPlayer::ChoosePad(u32 user) {
    const auto& pads = GetSessionWorld()->mBuildableBlocks;
    const KZVector3 here = GetGameplayMode().GetReticles()->Get(user)->GetPosition();
    const auto getDistance = [&](BuildableBlock* pad) { return (pad->GetBuildPosition() - here).Length(); };
    BuildableBlock* chosen = nullptr;
    // The nearest of one to twelve random pads wins. A single draw may give a pad anywhere, while
    // twelve mostly give a close one. Empty entries are passed over, and the result is null if
    // nothing else was drawn.
    for (u32 count = Between(1, 12); count > 0 && !pads.empty(); --count) {
        BuildableBlock* pad = pads[mRandom.Next() % pads.size()];
        if (pad && (!chosen || getDistance(pad) < getDistance(chosen)))
            chosen = pad;
    }
    return chosen;
}

GameScript RandomPlayer::SteerTo(KZVector3 place, u32 user) {
    // Gives up after 60 frames, since the target may be out of reach, and at once when a panel
    // opens or the mission stops running.
    for (u32 frames = 0; frames < 60 && mSituation == "playing" && !FindFrontScene(false); ++frames) {
        const KZVector3 way = place - GetGameplayMode().GetReticles()->Get(user)->GetPosition();
        const KZVector3 right = GetGameplayMode().GetView()->GetCameraComponent()->GetRightAxis();
        // Z cross the camera's right axis points up the screen along the ground. With right at (1,
        // 0, 0) it is (0, 1, 0), so a way of (3, 4, 0) becomes (3, 4).
        const KZVector2 onScreen = {way.Dot(right), way.Dot(KZVector3::cUnitZ.Cross(right))};
        if (onScreen.Length() < 20.0f)
            break;
        mHands.Steer(onScreen);
        co_await Frames(1);
    }
    mHands.LetGo();
}

GameScript RandomPlayer::UsePad(u32 user) {
    const auto& blocks = GetSessionWorld()->mBlocks;
    std::vector<const Block*> switches;
    for (const Block* block : blocks) {
        if (block && block->HasPointerTargetFlag())
            switches.push_back(block);
    }
    Note("selects a block");
    // One time in six a block that can be pointed at is the target, if there are such blocks.
    // Otherwise it is a pad, except for one time in four, when the selection falls wherever the
    // reticle stands.
    if (!switches.empty() && OneIn(6))
        co_await SteerTo(switches[mRandom.Next() % switches.size()]->GetWorldPlacement().mPosition, user);
    else if (BuildableBlock* pad = OneIn(4) ? nullptr : ChoosePad(user))
        co_await SteerTo(pad->GetBuildPosition(), user);
    // The key that selects in the menus does not do so in the level.
    while (mHands.Take(user) && mHands.GetDevice() == Device::Keys) {
    }
    mHands.Tap(Command::Select);
}

GameScript RandomPlayer::FireSpecialWeapon(u32 user) {
    Note("aims at a mob");
    const auto& mobs = gMobSystem->GetMobs();
    // Without mobs there is no steering, and the command goes to the present place of the reticle.
    if (const Mob* mob = mobs.empty() ? nullptr : &*mobs[mRandom.Next() % mobs.size()])
        co_await SteerTo(mob->GetWorldPlacement().mPosition, user);
    const bool fires = OneIn(2);
    mHands.Hold(fires ? Command::SpecialWeapon : Command::Back, true); // The other shows what the mob is.
    co_await Frames(fires ? Between(1, 100) : 1);
    mHands.LetGo();
}

// By hand the player would seldom see the late waves. So it takes a gift, and posts the panels' requests itself.
void RandomPlayer::BuildInAHurry(u32 user) {
    Note("builds in a hurry");
    PlanAction action = {.mPlayerId = GetInputPlayerId(user)};
    // Only the machine with authority sets the resources, and it does so for both players. The
    // value replaces what they had and is not added to it.
    if (IsAuthority()) {
        for (const u32 playerId : {1u, 2u})
            gpStatsManager->SetStatValue(playerId, KZStat::Resources, cGift);
    }
    KZArray<TowerDescription*> towers;
    gTowerSystem->GetTowerDescriptionsForLevel(0, &towers);
    for (u32 count = 0; count < 12; ++count) {
        const auto& pads = GetSessionWorld()->mBuildableBlocks;
        BuildableBlock* pad = pads[mRandom.Next() % pads.size()];
        if (!pad)
            continue;
        // Twelve draws are made within one frame, and the same pad may come up again. One with a
        // tower asks for an upgrade, an empty one for a new tower.
        action.mKind = pad->GetOccupantTower() ? PlanAction::Kind::Upgrade : PlanAction::Kind::Build;
        action.mPlace = {pad->GetBuildPosition().x, pad->GetBuildPosition().y};
        action.mName = towers[mRandom.Next() % towers.size()]->mTowerTypeName.GetUtf8Ptr();
        TryAction(action);
    }
}

} // namespace

GameScript PlayAtRandom(RandomStyle style, Tally* tally, std::function<bool()> onFrame) {
    RandomPlayer player(style, tally);
    GameScript script = player.Play();
    // The quit is tested first, so onFrame is not called after it, and its caller can tell a quit
    // from the end of the frames.
    while (!gpGameManager->IsQuitRequested() && onFrame()) {
        if (style.mIsRepeatable)
            FinishLoading();
        else if (!gpAssetManager->IsIdle())
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        // Must come before the step, which decides by the scenes and the situation of this frame.
        player.Look();
        script.Step();
        co_await Frames(1);
    }
    // After a quit, it depends on the threads whether the game still comes to this line.
    if (!gpGameManager->IsQuitRequested() && IsPlaying())
        (*tally)["digest state"] = static_cast<u32>(std::hash<std::string>()(DescribeGameState()));
}
