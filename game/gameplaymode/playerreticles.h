#pragma once

// The reticles with which the players point at the level. The first belongs to this machine's player. The second
// exists in games for two, and belongs to the other user at this machine or shows the remote player.
//
// Each frame a reticle moves, stays on the screen, finds the block under it and takes the look that tells what
// can be done there. The special weapons aim at it.

#include "engine/core/kzruntimehandle.h"
#include "engine/math/kzvector.h"
#include "engine/utilities/kzsafeptr.h"

class GameplayView;
class GameWorld;
class KZGameObject3D;
struct KZMessageData_PlayerState;
class ReticleObject;

class PlayerReticles {
public:
    explicit PlayerReticles(GameplayView& view);
    ~PlayerReticles();

    // The user is 1 or 2. Null for a reticle that does not exist.
    ReticleObject* Get(u32 user) const { return user == 1 || user == 2 ? mReticles[user - 1] : nullptr; }
    KZGameObject3D* GetTarget(u32 user) const;
    void CreateSecondReticle();
    // Gives each local user a player, input devices and a reticle at the centre of the view.
    void SetUpLocalPlayers();
    void SetVisible(bool visible);

    // Lets the user's reticle read its devices, once a frame.
    void ReadInput(u32 user);
    void Update(GameWorld* world, f32 deltaTime);
    // Reports the first reticle to the other machine, and lets the second glide to where it was last reported.
    void SyncRemotePlayer(const GameWorld& world, f32 deltaTime, RuntimeHandle sender);
    void OnPlayerState(const KZMessageData_PlayerState& state);

    // What a ray from the main camera points at, or null.
    KZGameObject3D* Pick(const GameWorld& world, const KZVector3& direction) const;

private:
    void GiveDevices(u32 index, u32 devices);
    void ReplaceLostPads();
    KZVector3 KeepOnScreen(const KZVector3& point) const;
    KZVector3 Move(const ReticleObject& reticle, const ReticleObject* other, f32 deltaTime) const;
    void UpdateReticle(GameWorld* world, ReticleObject* reticle, const ReticleObject* other, f32 deltaTime);
    void UpdateSpecialWeaponTargeting(GameWorld* world, ReticleObject* reticle);

    GameplayView& mView;
    ReticleObject* mReticles[2] = {};
    bool mIsShown = false;
    const ReticleObject* mTargetingReticle = nullptr; // hidden while its player aims a special weapon

    KZVector3 mRemoteCursorTarget;
    f32 mRemoteCursorTime = 0.0f; // seconds left to reach the target
    f32 mPlayerStateTimer = 0.0f;
};
