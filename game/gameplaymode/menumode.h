#pragma once

// The mode of the front end. It has no world: it plays the menu music and opens the main menu. In kiosk mode it
// starts the mission of the option "mission" instead.

#include "engine/assets/kzasset.h"
#include "engine/core/kzapplicationmode.h"

class MenuMode : public KZApplicationMode {
public:
    void Activate() override;
    void Deactivate() override;
    void Update(f32 deltaTime) override;

private:
    bool StartKioskMission();

    bool mOpenMenuPending = false;
    KZSafePtr<KZAsset> mSettingsAsset; // holds a reference

    KZ_CLASS(MenuMode, KZApplicationMode)
};
