#pragma once

// Turns the buttons and taps of a mission into actions. The camera reads its own keys.

#include "engine/utilities/kzsafeptr.h"
#include "engine/utilities/kzstring.h"

class BuildableBlock;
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
    void ForgetOrders() { mOrders.clear(); }

    // What lay under the reticle of the user who last pressed a button.
    KZGameObject3D* GetTarget() const;
    bool ShowsHealthBars() const { return mShowHealthBars; }
    bool ShowsGridPartition() const { return mShowGridPartition; }

private:
    // What the keys have ordered for a pad on the ground, in the order of building. It waits while a sold tower leaves, and
    // while a boost tower rises. A client asks its host again from time to time, because the host's answer takes a while,
    // and because a sold tower may leave the host's pad a little later.
    struct PadOrder {
        KZSafePtr<BuildableBlock> mPad;
        KZArray<KZString> mTowers;
        u32 mNumRequests = 0;
        f64 mNextRequest = 0.0;
    };

    bool IsAsked(KZBindingId binding) const;
    const char* GetAskedTower() const; // null for any other button
    void HandleKeysOutsideKiosk();
    void HandleDisplayKeys();
    void HandleOfflineKeys();
    void RefuseOfflineKeys() const;

    void Order(const KZString& towerName);
    void BuildOrders();
    bool BuildNext(PadOrder* order);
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
    KZArray<PadOrder> mOrders;
    bool mShowHealthBars = false;
    bool mShowGridPartition = false;
    f32 mTimeSinceCheckpointBack = 1e9f; // without the time in which the level is covered
    f64 mNextExplanation = -1e9;
};
