#pragma once

// Up to four colour textures and a depth-stencil texture that a render pass draws into. Create sets on the
// render thread. A texture may belong to several sets.

#include "engine/graphics/device/kztexture.h"

#include <span>

constexpr u32 cMaxColorTargets = 4;
// Selects the usual format for a depth target, which has 24 bits of depth and 8 of stencil.
constexpr KZTextureFormat cDefaultDepthFormat = static_cast<KZTextureFormat>(0xFFFFFFFF);

class KZRenderTargetSet : public KZRefCounted {
public:
    void SetSize(u32 width, u32 height);
    u32 GetWidth() const { return mWidth; }
    u32 GetHeight() const { return mHeight; }

    // Only textures of the type RenderTarget can be drawn into.
    void SetColorTarget(u32 index, KZTexture* texture);
    void SetDepthTarget(KZTexture* texture);
    // These create a texture of the set's size and use it as the target.
    void CreateColorTarget(u32 index, KZTextureFormat format, u32 sRGBMode);
    void CreateDepthTarget(KZTextureFormat format, u32 sRGBMode);

    // Returns one more than the highest colour index that has been set.
    u32 GetColorTargetCount() const { return mColorTargetCount; }
    KZTexture* GetColorTarget(u32 index) const {
        return index < cMaxColorTargets ? mColorTargets[index] : nullptr;
    }
    KZTexture* GetDepthTarget() const { return mDepthTarget; }

    // Creates a set that shares the same memory, but views each colour target with the given sRGB mode.
    KZRenderTargetSet* Clone(const u32 (&sRGBModes)[cMaxColorTargets]) const;

    std::span<const host::graphics::TextureViewRef> GetColorViews() const { return mColorViews; }
    const host::graphics::TextureViewRef& GetDepthView() const { return mDepthView; }

private:
    u32 mWidth = 0;
    u32 mHeight = 0;
    u32 mColorTargetCount = 0;
    KZRef<KZTexture> mColorTargets[cMaxColorTargets];
    KZRef<KZTexture> mDepthTarget;
    host::graphics::TextureViewRef mColorViews[cMaxColorTargets];
    host::graphics::TextureViewRef mDepthView;
};
