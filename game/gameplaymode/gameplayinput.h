#pragma once

// Turns the buttons and taps of a mission into actions. The camera reads its own keys.

#include "engine/utilities/kzsafeptr.h"
#include "engine/utilities/kzstring.h"

class GameplayMode;
class KZGameObject3D;
enum class KZBindingId : u32;
struct KZGestureEvent;

class GameplayInput {
public:
    explicit GameplayInput(GameplayMode& mode) : mMode(mode) {}

    // The user is 1 or 2. Returns true when the event must not reach anybody else.
    bool OnButtonEvent(u32 user, u32 inputCode, bool pressed);
    void OnGestureEvent(const KZGestureEvent& gesture);
    // Call this once a frame.
    void Update(f32 deltaTime);

    // What lay under the reticle of the user who last pressed a button.
    KZGameObject3D* GetTarget() const;
    bool ShowsHealthBars() const { return mShowHealthBars; }
    bool ShowsGridPartition() const { return mShowGridPartition; }

private:
    bool IsAsked(KZBindingId binding) const;
    void HandleKeysOutsideKiosk();
    void HandleDisplayKeys();
    void HandleOfflineKeys();
    void RefuseOfflineKeys() const;

    void BuildByKey(const KZString& towerName) const;
    void Select(u32 user, KZGameObject3D* target);
    void ExplainPads();
    void ShowMobInfo(u32 user) const;
    void SpawnTestMob() const;
    void Pause() const;
    void GoBackToCheckpoint();

    GameplayMode& mMode;
    u32 mInputCode = 0; // the code of the event that is being handled
    u32 mPressedInFlight = 0;
    KZSafePtr<KZGameObject3D> mTarget;
    bool mShowHealthBars = false;
    bool mShowGridPartition = false;
    f32 mTimeSinceCheckpointBack = 1e9f; // without the time in which the level is covered
    f64 mNextExplanation = -1e9;
    f64 mNextSelections[2] = {}; // the earliest time for each user
};
