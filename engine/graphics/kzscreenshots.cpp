// Screenshots, which save either the image on the screen or the same frame drawn again at any size.

#include "engine/fileio/kzfile.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <algorithm>

void KZGraphicsManager::TakeScreenshot(const KZString& prefix) {
    if (!gpCommandLineArgs->IsSpecified(KZOption::HiRes) ||
        gpCommandLineArgs->IsSpecified(KZOption::SimpleRenderer)) { // it can draw only into the window
        gpGraphicsDevice->TakeScreenshot(prefix);
        return;
    }
    const i32 width = gpCommandLineArgs->GetInt(KZOption::HiRes, 0);
    const i32 height = gpCommandLineArgs->GetInt(KZOption::HiRes, 1);
    if (width > 0 && height > 0)
        TakeLargeScreenshot(prefix, static_cast<u32>(width), static_cast<u32>(height));
    else
        KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Error,
                    "The option hires needs a width and a height.");
}

// Draws the whole image at the size of one tile, and then each tile if there is more than one.
void KZGraphicsManager::TakeLargeScreenshot(const KZString& prefix, u32 width, u32 height) {
    constexpr u32 cLargestTile = 4096;
    constexpr u32 cStep = 64;
    const u32 count = (std::max(width, height) + cLargestTile - 1) / cLargestTile; // tiles per side
    const auto getTileSize = [&](u32 size) {
        const u32 step = cStep * count;
        return static_cast<u16>(count == 1 ? size : (size + step - 1) / step * cStep);
    };
    if (!mSegments[0].GetCamera())
        return;
    const KZFileName folder = KZFile::MakeUniqueFileName(prefix);
    KZFile::CreateDirectories(folder);

    KZRenderContext context;
    context.mWidth = getTileSize(width);
    context.mHeight = getTileSize(height);
    context.mRendersToBackBuffer = false;
    context.mIsFullScreen = false;
    context.mIsHighResolution = true;
    CreateScreenRenderTargets(&context);
    for (KZRenderPass* pass : context.mRenderPasses)
        pass->SetBucketSource(mSegments[0].mpRenderContext->GetPass(pass->GetId()));
    KZScreenSegment segment(0);
    segment.SetViewport({});
    segment.mpRenderContext = &context;
    const f32 aspectRatio = static_cast<f32>(context.mWidth) / static_cast<f32>(context.mHeight);

    const auto drawTile = [&](const KZTile& tile, const KZString& name) {
        segment.ShowTile(mSegments[0], tile, aspectRatio);
        KZTexture* picture = nullptr;
        for (KZRenderPass* pass : context.mRenderPasses) {
            // The tiles reuse the whole image's shadow map.
            if (!mIsDrawingTiles || pass->GetId() != KZPass::ObjectShadows)
                pass->Render(mImmediateContext, &segment);
            if (KZTexture* texture = pass->GetColorTexture())
                picture = texture;
        }
        if (KZ_ASSERT(picture, "No Render Target Found"))
            gpGraphicsDevice->SaveTextureToFile(picture,
                                                KZFormat("%s/%s", folder.GetUtf8Ptr(), name.GetUtf8Ptr()));
    };
    drawTile({}, "screenshot");
    mIsDrawingTiles = true;
    const f32 size = 2.0f / static_cast<f32>(count);
    for (u32 row = 0; row < count && count > 1; ++row)
        for (u32 column = 0; column < count; ++column)
            drawTile({static_cast<f32>(column) * size - 1, 1 - static_cast<f32>(row) * size, size, size},
                     KZFormat("%i_%i", column, row));
    mIsDrawingTiles = false;
    DestroyScreenRenderTargets(&context);
}
