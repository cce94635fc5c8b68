#pragma once

// Distributes the player's input. In each frame, every press and release is offered to the layers from the
// top down ("Debug", "FullScreen", "Overlay", "System", "SystemBackground", "UIOverlay", "UITooltip", "UI",
// "HUD", "Tooltip", "Game") until one consumes it. Use it only in the Update job.

#include "engine/core/kzmanager.h"
#include "engine/deviceio/kzinputlayer.h"

#include <memory>

struct KZInputEvent;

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
    // Whether a screen keeps all input from the game. Game code that polls the devices must check this.
    bool AnyLayerIsModal() const;
    // Checks only the layer "UI", because only its screens keep a player's input from the game.
    bool AnyLayerHasListenerForPlayer(u32 player) const;

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;

private:
    KZInputLayer* FindLayer(const KZString& name) const;
    void Dispatch(const KZInputEvent& input, bool isPressed);
    bool DispatchTap(const KZVector2& location);

    KZArray<std::unique_ptr<KZInputLayer>> mLayers;

    KZ_CLASS(KZInputLayerManager, KZManager)
};

extern KZInputLayerManager* gpInputLayerManager;
