#pragma once

// One of the layers that are offered the player's input, from the top down until one takes it. Its screens,
// which the user interface attaches, are asked first, in their order.
//
// A player is 1 or 2 here, or 0 for a device that belongs to nobody; no screen hears of that one. Navigation
// is 0 up, 1 down, 2 left, 3 right, 4 select. A click is that of the left (0), right (1) or middle button
// (2).

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"
#include "engine/utilities/kzstring.h"

class KZUISceneScaleform;

struct KZGestureEvent {
    u16 mKind = 0; // 1 for a tap
    KZVector2 mLocation;
};

// What a layer does while one of its screens is visible.
enum class KZInputLayerKind {
    Passive,  // its screens take no buttons
    Open,     // what they do not take goes on
    Blocking, // the same, but the mouse is theirs and not the game's
    Modal,    // the same, and no button gets past them
};

class KZInputLayer {
public:
    KZInputLayer(const char* name, KZInputLayerKind kind) : mName(name), mKind(kind) {}
    virtual ~KZInputLayer() = default;
    const KZString& GetName() const { return mName; }

    // Not owned.
    void AddListener(KZUISceneScaleform* scene) { mListeners.push_back(scene); }
    void RemoveListener(KZUISceneScaleform* scene) { std::erase(mListeners, scene); }
    // By its movie's file; null for none.
    KZUISceneScaleform* FindListener(const KZString& filePath) const;
    // Hidden ones count.
    bool HasListenerForPlayer(u32 player) const;

    // Events; each gives whether somebody has taken it.
    bool HandleNavigation(u32 player, u32 direction, bool isPressed);
    bool HandleClick(u32 button, bool isPressed);
    virtual bool HandleButton(u32 player, u32 inputCode, bool isPressed);
    virtual bool HandleGesture(const KZGestureEvent& /*gesture*/) { return false; }

    // Once a frame after the events: first for all layers, then from the top down until one returns true.
    void NotifyListeners(f32 deltaTime);
    virtual bool UpdateContinuousInput();

    // While any layer is, clicks are offered to screens, and the game does not follow the mouse.
    virtual bool IsBlocking() const;

    KZ_MEMORY(DeviceIO);

protected:
    bool HasVisibleListener() const;

    KZArray<KZUISceneScaleform*> mListeners;

private:
    template <class Take>
    bool Offer(u32 player, Take&& take);

    KZString mName;
    KZInputLayerKind mKind;
};

// On top, with keys for developers.
class DebugInputLayer : public KZInputLayer {
public:
    DebugInputLayer() : KZInputLayer("Debug", KZInputLayerKind::Open) {}
    bool HandleButton(u32 player, u32 inputCode, bool isPressed) override;
    bool IsBlocking() const override;
};

// At the bottom: the current application mode.
class GameInputLayer : public KZInputLayer {
public:
    GameInputLayer() : KZInputLayer("Game", KZInputLayerKind::Open) {}
    bool HandleButton(u32 player, u32 inputCode, bool isPressed) override;
    bool HandleGesture(const KZGestureEvent& gesture) override;
    bool UpdateContinuousInput() override;
};
