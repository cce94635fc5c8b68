#pragma once

// A scrolling ribbon along the route from a spawn block to a housing, and a second one along the other player's
// copy of that route. It follows the path system by itself. Update and submit it in the Update job.

#include "engine/assets/kzassetreference.h"
#include "engine/graphics/primitives/kzdrawablelinelist.h"

#include <span>

class GameWorld;
class KZTextureAsset;

class MobPathDrawable : public KZDrawable {
public:
    MobPathDrawable();
    ~MobPathDrawable() override;

    void SetGameWorld(GameWorld* world);
    // Both names are those of the first player's side.
    void SetPathNames(const KZString& spawnName, const KZString& housingName);

    // Returns points five units apart that trail behind the waypoints, which rounds the corners.
    static KZArray<KZVector4> SmoothPath(std::span<const KZVector3> waypoints);

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    bool Submit() override;

private:
    void Rebuild();
    void BuildPath(const KZString& prefix, bool isQuery, KZDrawableLineList* line) const;

    KZAssetReference<KZTextureAsset> mTexture;
    KZSafePtr<GameWorld> mGameWorld;
    KZDrawableLineList mOwnLine;
    KZDrawableLineList mOtherLine;
    KZString mSpawnName;
    KZString mHousingName;
    bool mShowsQueryPath = false;
    bool mIsDirty = false;

    KZ_CLASS(MobPathDrawable, KZDrawable)
};
