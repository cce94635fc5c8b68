#pragma once

// Assets that live on the graphics device. Their file is parsed on a job thread, and the device objects are
// created on the render thread.

#include "engine/assets/kzasset.h"
#include "engine/graphics/device/kztexture.h"
#include "engine/graphics/effectsframework/kzeffect.h"

class KZGraphicsAsset : public KZAsset {
public:
    void Load(bool* loadComplete) override;

protected:
    // Runs on the render thread.
    virtual bool CreateGraphicsResource() = 0;

    KZ_CLASS(KZGraphicsAsset, KZAsset)
};

class KZEffectAsset : public KZGraphicsAsset {
public:
    KZEffect* GetEffect() const { return mEffect; }

protected:
    bool CreateGraphicsResource() override;

private:
    KZRef<KZEffect> mEffect;

    KZ_CLASS(KZEffectAsset, KZGraphicsAsset)
};

class KZTextureAsset : public KZGraphicsAsset {
public:
    // Returns true if the name is that of a texture of this type.
    static bool Exists(const KZString& fileName, KZTextureType type);

    // Returns null until the asset is loaded. During a reload, it returns the old texture.
    KZTexture* GetTexture() const { return HasData() ? mTexture.Get() : nullptr; }
    virtual KZTextureType GetTextureType() const { return KZTextureType::Flat; }
    bool OnLoadFailed() override;

protected:
    bool CreateGraphicsResource() override;

private:
    KZRef<KZTexture> mTexture;

    KZ_CLASS(KZTextureAsset, KZGraphicsAsset)
};

class KZTextureArrayAsset : public KZTextureAsset {
    KZ_CLASS(KZTextureArrayAsset, KZTextureAsset)
};

class KZCubeTextureAsset : public KZTextureAsset {
public:
    KZTextureType GetTextureType() const override { return KZTextureType::Cube; }

    KZ_CLASS(KZCubeTextureAsset, KZTextureAsset)
};

class KZVolumeTextureAsset : public KZTextureAsset {
public:
    KZTextureType GetTextureType() const override { return KZTextureType::Volume; }

    KZ_CLASS(KZVolumeTextureAsset, KZTextureAsset)
};
