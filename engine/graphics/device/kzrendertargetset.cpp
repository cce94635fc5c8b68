/*
 * Pairs each target texture with the host view that is used to draw into it. The setters replace
 * texture and view together, and the Create methods make a texture of the stored size and pass it
 * to the setters. Clone builds a second set over the same textures' memory.
 */
#include "engine/graphics/device/kzrendertargetset.h"

#include "engine/graphics/device/kzgraphicsdevice.h"

using namespace host::graphics;

// Existing targets are not resized, so call this before the Create methods.
void KZRenderTargetSet::SetSize(u32 width, u32 height) {
    mWidth = width;
    mHeight = height;
}

// Asserts and returns null if the texture cannot be drawn into.
static TextureViewRef CreateTargetView(const KZTexture* texture, Format format) {
    Device* device = KZGraphicsDevice::GetHostDevice();
    if (!texture || !device ||
        !KZ_ASSERT(texture->GetType() == KZTextureType::RenderTarget,
                   "You must use render target textures as render targets!") ||
        !KZ_ASSERT(texture->GetHostTexture() &&
                       texture->GetHostTexture()->GetDescription().kind == TextureKind::Flat,
                   "We need to have a 2D texture for render targets!"))
        return nullptr;
    const TextureViewRef view = device->CreateView(texture->GetHostTexture(), format, 1);
    KZ_ASSERT(view, "Failed to create a render target view: %s", texture->GetName().GetUtf8Ptr());
    return view;
}

void KZRenderTargetSet::SetColorTarget(u32 index, KZTexture* texture) {
    if (!KZ_ASSERT(index < cMaxColorTargets, "Invalid render target index: %d", index))
        return;
    // The count never shrinks, not even for a null texture. Setting index 2 in an empty set gives
    // 3, with slots 0 and 1 null.
    mColorTargetCount = std::max(mColorTargetCount, index + 1);
    mColorTargets[index] = texture;
    // The old view is dropped first so that a null or rejected texture cannot leave a view of the
    // previous one.
    mColorViews[index] = nullptr;
    if (!texture)
        return;
    const Format format = KZTexture::GetDeviceFormat(texture->GetFormat());
    mColorViews[index] = CreateTargetView(
        texture, texture->GetSRGBMode() & cRenderSRGB ? KZTexture::GetSRGBFormat(format) : format);
}

void KZRenderTargetSet::SetDepthTarget(KZTexture* texture) {
    mDepthTarget = texture;
    mDepthView = nullptr;
    // The format comes from the host texture because KZTexture::Create may substitute another one
    // for depth targets.
    if (texture && texture->GetHostTexture())
        mDepthView = CreateTargetView(texture, texture->GetHostTexture()->GetDescription().format);
}

static KZRef<KZTexture> CreateTarget(u32 width, u32 height, KZTextureFormat format, u32 sRGBMode,
                                     const char* name) {
    // Adopt takes over the creator's reference. Constructing a KZRef from the pointer would add a
    // second one and leak the texture.
    auto texture = KZRef<KZTexture>::Adopt(gpGraphicsDevice->CreateTexture(KZTextureType::RenderTarget));
    texture->Create2D(width, height, format, sRGBMode, 1, name);
    return texture;
}

void KZRenderTargetSet::CreateColorTarget(u32 index, KZTextureFormat format, u32 sRGBMode) {
    static constexpr const char* cNames[] = {"RenderTarget0", "RenderTarget1", "RenderTarget2",
                                             "RenderTarget3"};
    if (KZ_ASSERT(index < cMaxColorTargets, "Invalid index (%d of %d)", index, cMaxColorTargets))
        SetColorTarget(index, CreateTarget(mWidth, mHeight, format, sRGBMode, cNames[index]));
}

void KZRenderTargetSet::CreateDepthTarget(KZTextureFormat format, u32 sRGBMode) {
    // The default is a marker outside the format tables, so it must be replaced before a texture
    // is created.
    if (format == cDefaultDepthFormat)
        format = KZTextureFormat::Depth24Stencil8;
    SetDepthTarget(CreateTarget(mWidth, mHeight, format, sRGBMode, "RenderTargetDepthStencil"));
}

KZRenderTargetSet* KZRenderTargetSet::Clone(const u32 (&sRGBModes)[cMaxColorTargets]) const {
    KZRenderTargetSet* clone = gpGraphicsDevice->CreateRenderTargetSet();
    clone->SetSize(mWidth, mHeight);
    for (u32 i = 0; i < mColorTargetCount; ++i)
        if (mColorTargets[i])
            clone->SetColorTarget(i, KZRef<KZTexture>::Adopt(mColorTargets[i]->CreateView(sRGBModes[i])));
    // The loop skips null slots, so a trailing null target would otherwise leave the clone's count
    // too low.
    clone->mColorTargetCount = mColorTargetCount;
    clone->mDepthTarget = mDepthTarget;
    clone->mDepthView = mDepthView;
    return clone;
}
