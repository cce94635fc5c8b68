#pragma once

// How the simulation, missions, drawables and screens reach the game in progress without including the
// gameplay mode. Everything here belongs to the Update job; parallel slices may call the getters.
//     if (GameWorld* world = GetSessionWorld())
//         housing = world->FindPowerCoreHousing(name);
//
// Every function has a default, so a test overrides only what it needs and sets gpGameSession.

#include "engine/core/kzruntimehandle.h"
#include "engine/math/kzvector.h"
#include "engine/utilities/kzstring.h"

#include <optional>

class GameWorld;
class KZGameCamera;
class KZGameObject3D;
class KZSerializeContext;
class MissionSystem;
class PowerCoreHousingBlock;
class ScoreSystem;
enum class MultiplayerMode : u8;
struct DifficultyDescription;
struct FollowCurveEvent;
struct MissionDescription;

class GameSession {
public:
    virtual ~GameSession() = default;

    // Each of these is null until loading has reached it.
    virtual GameWorld* GetWorld() const { return nullptr; }
    virtual MissionSystem* GetMissionSystem() const { return nullptr; }
    virtual const MissionDescription* GetMissionDescription() const { return nullptr; }
    virtual ScoreSystem* GetScoreSystem() const { return nullptr; }
    virtual KZGameCamera* GetCamera() const { return nullptr; }
    // The object under the reticle of the player who last pressed a button.
    virtual KZGameObject3D* GetTargetBlock() const { return nullptr; }

    virtual PowerCoreHousingBlock* FindPowerCoreHousing(const KZString& /*name*/) const { return nullptr; }
    virtual PowerCoreHousingBlock* FindNearestPowerCoreHousing(const KZVector3& /*position*/) const {
        return nullptr;
    }

    // The mission's clock in seconds, which stands still while the script waits for towers.
    virtual f32 GetMissionTime() const { return 0.0f; }
    virtual bool IsWaitingForTowers() const { return false; }
    MultiplayerMode GetMultiplayerMode() const;
    // Whether each of two players defends a copy of the level.
    bool IsDuplicatedLevel() const;

    // The players who have won, with one bit for each. There is no value until the end has been announced.
    virtual std::optional<u32> GetWinners() const { return std::nullopt; }
    // Ends a match at once if it is decided, and its end has not been announced yet. Call this when the rival has left.
    virtual void EndDecidedMatch() {}

    // A client's score system arrives over the network and registers itself.
    virtual void SetScoreSystem(ScoreSystem* /*scoreSystem*/) {}
    virtual void StartFollowCurve(const FollowCurveEvent& /*event*/) {}

    // What a local player (1 or 2) asks for. cNoHandle stands for the target block. A request that cannot be
    // granted is dropped silently.
    virtual void RequestTowerSpawn(u32 /*player*/, const KZString& /*towerName*/, u16 /*level*/,
                                   RuntimeHandle /*pad*/) {}
    virtual void RequestTowerUpgrade(u32 /*player*/, const KZString& /*towerName*/, u16 /*level*/,
                                     RuntimeHandle /*pad*/) {}
    virtual void RequestTowerSell(u32 /*player*/, RuntimeHandle /*pad*/, bool /*sellAll*/) {}
    virtual void RequestBoostAuraSelect(u32 /*player*/, const KZString& /*auraName*/, RuntimeHandle /*pad*/) {
    }

    // Shows the text for some seconds.
    virtual void ShowRefusal(const KZString& /*reason*/) {}
};

// Set exactly while the gameplay mode is the current application mode.
extern GameSession* gpGameSession;

// These are null, or 0, without a session.
GameWorld* GetSessionWorld();
MissionSystem* GetSessionMissionSystem();
f32 GetMissionTime();

// Whether the mission is a match between rivals. It remains one when the other player has left.
bool IsMatch();

// The player (1 or 2) for whom a local user acts: the user's own number when two share this machine, and
// this machine's player otherwise.
u32 GetInputPlayerId(u32 user);

// Tells the player by a sound and a text why a button does nothing.
void RefuseInput(const KZString& reason);

// What the menus know, for the layers below them. The game's user interface implements it.
class GameMenus {
public:
    virtual ~GameMenus() = default;

    virtual KZArray<const MissionDescription*> GetMissionDescriptions() const { return {}; }
    virtual const DifficultyDescription* FindDifficultyDescription(const KZString& /*id*/) const {
        return nullptr;
    }

    // The player's choices for the next mission.
    virtual KZString GetSelectedGameType() const { return {}; }
    virtual KZString GetSelectedDifficulty() const { return {}; }
    virtual KZString GetSelectedCommander() const { return {}; }
    virtual KZArray<u32> GetSelectedLoadoutItems() const { return {}; }
    // Writes or reads the choices as a block of the user's profile.
    virtual bool SerializeProfileData(KZSerializeContext* /*context*/, KZStream* /*stream*/,
                                      bool /*isWriting*/) {
        return true;
    }
};

// Returns null while the game has no user interface.
extern GameMenus* gpGameMenus;

// Whether the menu mode opens the main menu the next time it is activated. Each activation clears it, except
// in kiosk mode, so whoever leaves a mission for the menu sets it first.
extern bool gOpenMainMenuOnMenuStart;
