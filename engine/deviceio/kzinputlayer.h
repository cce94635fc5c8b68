#pragma once

// One input layer. The player's input is offered to the layers from the top down until one consumes it. A
// layer first offers it to its screens, in order. The user interface attaches those screens.
//
// Players are 1 and 2 here. Player 0 stands for an unassigned device, whose input no screen receives.
// Navigation directions are 0 up, 1 down, 2 left, 3 right and 4 select. Mouse buttons are 0 left, 1 right and
// 2 middle.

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
    Passive,  // its screens receive no buttons
    Open,     // input that its screens do not consume is passed on
    Blocking, // like Open, but the screens get the mouse instead of the game
    Modal,    // like Blocking, and no button is passed on
};

class KZInputLayer {
public:
    KZInputLayer(const char* name, KZInputLayerKind kind) : mName(name), mKind(kind) {}
    virtual ~KZInputLayer() = default;
    const KZString& GetName() const { return mName; }

    // The layer does not own its screens.
    void AddListener(KZUISceneScaleform* scene) { mListeners.push_back(scene); }
    void RemoveListener(KZUISceneScaleform* scene) { std::erase(mListeners, scene); }
    // Finds a screen by the file of its movie. Returns null if there is none.
    KZUISceneScaleform* FindListener(const KZString& filePath) const;
    // Returns the newest visible screen of a modal layer. No input reaches the layers below it.
    const KZUISceneScaleform* FindMenu() const;
    // Hidden screens count too.
    bool HasListenerForPlayer(u32 player) const;

    // Each event handler returns true if the event was consumed.
    bool HandleNavigation(u32 player, u32 direction, bool isPressed);
    bool HandleClick(u32 button, bool isPressed);
    virtual bool HandleButton(u32 player, u32 inputCode, bool isPressed);
    virtual bool HandleGesture(const KZGestureEvent& /*gesture*/) { return false; }

    // These run once per frame after the events. NotifyListeners is called for all layers, and then
    // UpdateContinuousInput from the top down until one returns true.
    void NotifyListeners(f32 deltaTime);
    virtual bool UpdateContinuousInput();

    // While any layer is blocking, clicks are offered to screens and the game ignores the mouse.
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

// The top layer, which handles the developers' keys.
class DebugInputLayer : public KZInputLayer {
public:
    DebugInputLayer() : KZInputLayer("Debug", KZInputLayerKind::Open) {}
    bool HandleButton(u32 player, u32 inputCode, bool isPressed) override;
    bool IsBlocking() const override;
};

// The bottom layer, which passes input to the current application mode.
class GameInputLayer : public KZInputLayer {
public:
    GameInputLayer() : KZInputLayer("Game", KZInputLayerKind::Open) {}
    bool HandleButton(u32 player, u32 inputCode, bool isPressed) override;
    bool HandleGesture(const KZGestureEvent& gesture) override;
    bool UpdateContinuousInput() override;
};
