#pragma once

// Distributes the player's input. In each frame, every press and release is offered to the layers from the
// top down ("Debug", "FullScreen", "Overlay", "System", "SystemBackground", "UIOverlay", "UITooltip", "UI",
// "HUD", "Tooltip", "Game") until one consumes it. Use it only in the Update job.

#include "engine/core/kzmanager.h"
#include "engine/deviceio/kzinputlayer.h"
#include "engine/deviceio/kzinputtable.h"

#include <array>
#include <memory>

class KZInputLayerManager : public KZManager {
public:
    KZInputLayerManager();

    // The user interface attaches a screen when its movie has loaded, and removes it before deleting it. An
    // unknown layer name is ignored.
    void AddListener(KZUISceneScaleform* scene, const KZString& layerName);
    void RemoveListener(KZUISceneScaleform* scene);
    // Finds the screen of a movie file and the name of its layer. If there is none, it returns null and
    // clears the name.
    KZUISceneScaleform* FindListener(const KZString& filePath, KZString* layerName) const;

    bool AnyLayerIsBlocking() const;
    // Returns the menu that keeps all input from the game, or null. Game code that polls the devices must check this.
    const KZUISceneScaleform* FindFrontMenu() const;
    // Checks only the layer "UI", because only its screens keep a player's input from the game.
    bool AnyLayerHasListenerForPlayer(u32 player) const;
    // A double press may open or close a menu with its first press. The second one is not meant for what lies there then, and
    // is dropped. The UI manager asks for clicks, which it passes on by itself.
    bool IsMeantForLastMenu(const KZInputEvent& press) const;

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;

private:
    struct Press {
        KZInputEvent mInput = {};
        const KZUISceneScaleform* mMenu = nullptr; // the one in front, which is only compared and may be gone
        f32 mAge = 0.0f;
        i32 mMouseTravel = 0; // since then, in pixels
    };

    KZInputLayer* FindLayer(const KZString& name) const;
    void Dispatch(const KZInputEvent& input, bool isPressed);
    bool DispatchTap(const KZVector2& location);

    KZArray<std::unique_ptr<KZInputLayer>> mLayers;
    std::array<Press, 3> mLastPresses; // of each player, and first that of devices that nobody has

    KZ_CLASS(KZInputLayerManager, KZManager)
};

extern KZInputLayerManager* gpInputLayerManager;
