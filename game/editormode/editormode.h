#pragma once

// The level editor. So far it only loads the settings and owns a world; it has no tools yet.

#include "engine/assets/kzassetmanager.h"
#include "engine/core/kzglobalsettings.h"
#include "game/core/world/gameworldmode.h"

class EditorMode : public GameWorldMode {
public:
    void Activate() override {
        GameWorldMode::Activate();
        mSettings = AddRequiredAsset(gGlobalSettingsPath);
    }
    void Deactivate() override {
        GameWorldMode::Deactivate();
        if (const KZAsset* settings = std::exchange(mSettings, nullptr))
            gpAssetManager->ReleaseAsset(settings->GetRadId());
    }

private:
    KZAsset* mSettings = nullptr;

    KZ_CLASS(EditorMode, GameWorldMode)
};
