#pragma once

// Hands the player's input out: every frame each input that went down or up is offered to the layers from the
// top ("Debug", "FullScreen", "Overlay", "System", "SystemBackground", "UIOverlay", "UITooltip", "UI", "HUD",
// "Tooltip", "Game") until one takes it. In the Update job only.

#include "engine/core/kzmanager.h"
#include "engine/deviceio/kzinputlayer.h"

#include <memory>

struct KZInputEvent;

class KZInputLayerManager : public KZManager {
public:
    KZInputLayerManager();

    // The user interface attaches a screen when its movie has loaded and removes it before it goes. A name
    // that no layer has attaches it nowhere.
    void AddListener(KZUISceneScaleform* scene, const KZString& layerName);
    void RemoveListener(KZUISceneScaleform* scene);
    // The screen of that movie file and its layer's name; null and an empty name for none.
    KZUISceneScaleform* FindListener(const KZString& filePath, KZString* layerName) const;

    bool AnyLayerIsBlocking() const;
    // Only screens of the layer "UI" keep a player from the game.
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
