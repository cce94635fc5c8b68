/*
 * Draws the movie player's newest draw list with the engine's device. TakeNewest picks the list,
 * and the next Render uploads its vertices and indices if they are not on the device yet, then
 * draws batch by batch with the texture that GetTexture finds. The buffers, the number of the
 * uploaded list and the image copies last from one Render to the next, so an unchanged list is
 * drawn again without a new upload.
 */
#include "engine/ui/kzuirenderer.h"

#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/graphics/effectsframework/kzeffect.h"
#include "engine/graphics/effectsframework/kzeffectvalues.h"

#include <algorithm>
#include <bit>

namespace {

// The vertex matches the standard layout "Particles".
struct Vertex {
    f32 mPosition[3];
    u32 mColor; // bytes blue, green, red, alpha
    f32 mUV[2];
};

// Replaces the buffer only when it is too small, and rounds the new size up to a power of two, so
// a slowly growing list does not need a new buffer each time. For example, 300 items reserve room
// for 512. A replaced buffer loses its contents, so the caller must fill it afterwards.
void Reserve(KZRef<KZGraphicsBuffer>* buffer, KZGraphicsBufferKind kind, std::size_t count, u32 itemSize) {
    if (*buffer && (*buffer)->GetItemCount() >= count)
        return;
    *buffer = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
    (*buffer)->Initialize(kind, static_cast<u32>(std::bit_ceil(count)) * itemSize, itemSize, nullptr, "UI");
}

} // namespace

bool KZUIRenderer::TakeNewest() {
    mList = mDisplay->GetNewest();
    return mList && mList->FillsOutput();
}

void KZUIRenderer::Render(KZGraphicsDeviceContext* context, KZEffect* effect) {
    // This comes before the early return, so textures of expired images are freed even when there
    // is nothing to draw.
    std::erase_if(mCopies, [](const Copy& copy) { return copy.mImage.expired(); });
    if (!effect || !mList || mList->indices.empty() || !Upload(context, *mList))
        return;
    const KZViewport wholeTarget;
    context->SetRenderTargetSet(nullptr);
    context->SetViewport(&wholeTarget);
    context->SetVertexBuffer(mVertices, 0);
    context->SetIndexBuffer(mIndices);
    context->SetPrimitiveType(KZPrimitiveType::TriangleList);
    if (effect->BeginTechnique(context, effect->FindTechnique("RenderUI", true)) > 0) {
        for (const host::movies::DrawBatch& batch : mList->batches) {
            const KZRef<KZTexture> texture = GetTexture(batch.image);
            KZEffectValues(context, effect).Set("gSamplerBase", texture.Get());
            effect->BeginPass(context, 0);
            context->DrawIndexed(batch.indexCount, batch.firstIndex);
            effect->EndPass(context);
        }
    }
    effect->EndTechnique(context);
}

bool KZUIRenderer::Upload(KZGraphicsDeviceContext* context, const host::movies::DrawList& list) {
    // The check of mVertices forces an upload after ReleaseDeviceObjects, even though the list's
    // number has not changed.
    if (mVertices && list.number == mUploadedList)
        return true;
    Reserve(&mVertices, KZGraphicsBufferKind::Vertex, list.vertices.size(), sizeof(Vertex));
    Reserve(&mIndices, KZGraphicsBufferKind::Index, list.indices.size(), sizeof(u32));
    auto* target = static_cast<Vertex*>(mVertices->Map(context));
    // The list's number is not stored on this path, so the next Render tries again.
    if (!target)
        return false;
    // Maps positions to clip space and turns the y axis over. With a width of 1920 and a height of
    // 1080, the point (960, 270) becomes (0, 0.5).
    const f32 scaleX = 2.0f / static_cast<f32>(list.width);
    const f32 scaleY = 2.0f / static_cast<f32>(list.height);
    for (const host::movies::Vertex& vertex : list.vertices) {
        // Swaps the lowest byte with the third and leaves the other two in place: 0x80112233 is
        // reversed to 0x33221180, then rotated to 0x80332211.
        const u32 color = std::rotr(__builtin_bswap32(vertex.color), 8);
        *target++ = {{vertex.x * scaleX - 1.0f, 1.0f - vertex.y * scaleY, 0.0f}, color, {vertex.u, vertex.v}};
    }
    mVertices->Unmap(context);
    mIndices->Fill(context, list.indices.data(), static_cast<u32>(list.indices.size() * sizeof(u32)));
    mUploadedList = list.number;
    return true;
}

KZRef<KZTexture> KZUIRenderer::GetTexture(const std::shared_ptr<const host::movies::Image>& image) {
    if (const std::shared_ptr<void> texture = image->GetTexture())
        return static_cast<KZTexture*>(texture.get());
    auto copy = std::ranges::find_if(mCopies, [&](const Copy& each) { return each.mImage.lock() == image; });
    if (copy == mCopies.end())
        copy = mCopies.insert(copy, {image, nullptr, KZArray<u32>(image->GetWidth() * image->GetHeight())});
    // The glyph atlas changes only when a character is shown for the first time.
    if (const host::movies::Image::Rows rows = image->GetChanges(copy->mVersion); !rows.pixels.empty()) {
        // Only the changed rows arrive, but the new texture is made from the whole image, so
        // mPixels must keep the rows from earlier changes. With a width of 256, a first row of 10
        // starts at pixel 2560.
        std::ranges::copy(rows.pixels, copy->mPixels.begin() + rows.first * image->GetWidth());
        copy->mTexture = KZRef<KZTexture>::Adopt(gpGraphicsDevice->CreateTexture(KZTextureType::Flat));
        copy->mTexture->Create2D(image->GetWidth(), image->GetHeight(), KZTextureFormat::RGBA8, 0, 1, "UI",
                                 copy->mPixels.data());
    }
    return copy->mTexture;
}

void KZUIRenderer::ReleaseDeviceObjects() {
    mVertices = nullptr;
    mIndices = nullptr;
    mCopies.clear();
}
