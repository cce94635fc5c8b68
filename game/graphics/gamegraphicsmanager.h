#pragma once

#include "engine/graphics/kzgraphicsmanager.h"

class KZRenderPassShadows;

// Defines the game's render passes, their order and their render targets.
class GameGraphicsManager : public KZGraphicsManager {
public:
    GameGraphicsManager();
    ~GameGraphicsManager() override;

    bool SupportsScreenSegmentCount(u32 count) const override { return count == 1 || count == 2; }

protected:
    void CreateScreenRenderTargets(KZRenderContext* renderContext) override;
    void DestroyScreenRenderTargets(KZRenderContext* renderContext) override;
    KZRenderMode GetDefaultRenderMode() const override;

private:
    void CreateRenderPasses(KZRenderContext* renderContext);
    void CreateSimpleRenderPasses(KZRenderContext* renderContext);

    std::unique_ptr<KZRenderPassShadows> mShadowPass; // one for all render contexts

    KZ_CLASS(GameGraphicsManager, KZGraphicsManager)
};
