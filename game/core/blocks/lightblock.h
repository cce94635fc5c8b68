#pragma once

// A block that carries a point light, which follows it when it moves.

#include "engine/math/kzcolor.h"
#include "game/core/blocks/block.h"

class KZPointLightObject;

class LightBlock : public Block {
public:
    LightBlock();
    ~LightBlock() override;

    // Changes take effect with CreateLight.
    LightType mLightType = LightType::Point;
    KZColor mLightColor{1.0f, 1.0f, 1.0f, 1.0f};
    f32 mLightIntensity = 2.0f;
    f32 mFalloffRadius = 150.0f;
    f32 mFalloffStrength = 12.0f;

    // Creates the light object if there is none, and gives it the settings.
    void CreateLight();
    void UpdateLightPlacement();
    KZPointLightObject* GetLight() const;

    bool InitializeBlock(BlockDescription* description) override;
    BlockEditorProperties* CreateEditorProperties(const KZVector3Int<i32>& gridCoordinates) const override;
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    KZSafePtr<KZPointLightObject> mLight; // owned

    KZ_CLASS(LightBlock, Block)
};
