#pragma once

// Describes the mob that a player has picked. The movie asks for the figures as often as it likes.

#include "game/ui/hud/playerpanel.h"

class Mob;

class MobInfoPanel : public PlayerPanel {
public:
    void SetMob(Mob* mob);

    void RegisterCallbacks(const KZSceneParams& params) override;

private:
    void Update(bool isNewMob) const { Invoke("Update", isNewMob); }
    KZFlashValue GetMobDetails() const;

    KZSafePtr<Mob> mMob;

    KZ_CLASS(MobInfoPanel, VLUISceneScaleform)
};
