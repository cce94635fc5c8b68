#pragma once

// The one list of what the frame needs and nobody has built yet. Each class here has its name, its place in
// the order of start, frame and end, and the operations by which the engine's core reaches it; it does
// nothing. Whoever builds the real one deletes it here and includes its header where the compiler misses it.
// The file goes with the last of them.

#include "engine/assets/kzassetmanager.h"
#include "engine/core/kzapplicationmode.h"
#include "engine/core/kzgameobject3d.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/core/kzmanager.h"
#include "engine/deviceio/kzusermanager.h"
#include "engine/graphics/kzdrawable.h"
#include "engine/math/kzshapes.h"

// Managers. All of them have loaded as soon as they are started.

class KZPlaceholderManager : public KZManager {
public:
    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override {
        const u32 result = KZManager::Initialize(params);
        StartLoad();
        return result;
    }
};

// Application modes, for game/.

// Needs what every mode needs: the global settings.
class KZPlaceholderMode : public KZApplicationMode {
public:
    void Activate() override {
        KZApplicationMode::Activate();
        mSettings = AddRequiredAsset(gGlobalSettingsPath);
        StartLoad();
    }
    void Deactivate() override {
        KZApplicationMode::Deactivate();
        if (const KZAsset* settings = std::exchange(mSettings, nullptr))
            gpAssetManager->ReleaseAsset(settings->GetRadId());
    }

private:
    KZAsset* mSettings = nullptr;
};

class AssetViewMode : public KZPlaceholderMode {
    KZ_CLASS(AssetViewMode, KZApplicationMode)
};
class ExampleMode : public KZPlaceholderMode {
    KZ_CLASS(ExampleMode, KZApplicationMode)
};
