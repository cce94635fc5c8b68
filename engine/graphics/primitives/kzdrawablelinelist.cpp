/*
 * Draws a line of points as a textured triangle strip and rebuilds its geometry only when the line
 * has changed. The setters edit mLine and raise its version, Submit copies the line to the render
 * side if the versions differ, and Render makes a new vertex buffer if its own version is out of
 * date. Width, intensity and texture offset are effect parameters instead, so they can change
 * every frame without a rebuild.
 */
#include "engine/graphics/primitives/kzdrawablelinelist.h"

#include "engine/graphics/kzgraphicsmanager.h"

#include <algorithm>

void KZDrawableLineList::SetPoints(const KZArray<KZVector4>& points) {
    constexpr f32 cSame = 0.001f;
    const auto isSame = [](const KZVector4& a, const KZVector4& b) {
        return std::abs(a.x - b.x) <= cSame && std::abs(a.y - b.y) <= cSame && std::abs(a.z - b.z) <= cSame;
    };
    // The comparison is with the last accepted points, so slow drift is not lost. At 0.0004 per
    // call, the third call differs by 0.0012 and is taken over. A change in w alone is ignored.
    if (std::ranges::equal(points, mLine.mPoints, isSame))
        return;
    mLine.mPoints = points;
    ++mLine.mVersion;
}

void KZDrawableLineList::SetTextureMode(KZLineTextureMode mode) {
    if (std::exchange(mLine.mTextureMode, mode) != mode)
        ++mLine.mVersion;
}

void KZDrawableLineList::SetTextureLength(f32 length) {
    // MakeVertices divides by this length, so it must stay above zero.
    length = std::max(length, 0.00001f);
    if (std::exchange(mLine.mTextureLength, length) != length)
        ++mLine.mVersion;
}

bool KZDrawableLineList::Submit() {
    KZEffect* effect = GetEffectToSubmit(KZStandardEffect::LineList);
    // MakeVertices needs at least one segment, since its count - 2 would wrap around for a single
    // point.
    if (!effect || mLine.mPoints.size() < 2)
        return false;
    // Each side remembers the version it last copied, so every side catches up at its own next
    // Submit after a change.
    if (Line& submitted = mSubmitted.Update(); submitted.mVersion != mLine.mVersion)
        submitted = mLine;
    mParameters.Set<KZShaderParameterFloat>(effect, "gWidth", mWidth);
    mParameters.Set<KZShaderParameterFloat>(effect, "gIntensity", mIntensity);
    mParameters.Set<KZShaderParameterFloat>(effect, "gVOffset", mTextureOffset);
    SetTextureParameter(effect, "gSamplerDiffuse", mTexture);
    gpGraphicsManager->AddBucketRenderable(KZPass::TranslucentGeometry,
                                           MakeRenderable(effect, effect->FindTechnique("LineList", true)));
    return true;
}

void KZDrawableLineList::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/, u32 passCount,
                                KZBucketRenderable* item) {
    const Line& line = mSubmitted.Render();
    if (!mVertices || mDrawnVersion != line.mVersion) {
        const KZArray<Vertex> vertices = MakeVertices(line);
        mVertices = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
        mVertices->Initialize(KZGraphicsBufferKind::Vertex,
                              static_cast<u32>(vertices.size() * sizeof(Vertex)), sizeof(Vertex),
                              vertices.data(), "DrawableLineList");
        mDrawnVersion = line.mVersion;
    }
    context->SetVertexBuffer(mVertices, 0);
    context->SetPrimitiveType(KZPrimitiveType::TriangleStrip);
    for (u32 i = 0; i < passCount; ++i) {
        item->GetEffect()->BeginPass(context, i);
        context->Draw(mVertices->GetItemCount(), 0);
        item->GetEffect()->EndPass(context);
    }
}

// Each point gets two vertices, one for each side of the ribbon.
KZArray<KZDrawableLineList::Vertex> KZDrawableLineList::MakeVertices(const Line& line) {
    const std::size_t count = line.mPoints.size();
    KZArray<KZVector3> directions; // one for each segment
    KZArray<f32> distances = {0};  // each point's distance along the line
    // Points spaced 3 and 4 apart get the distances 0, 3 and 7.
    for (std::size_t i = 0; i + 1 < count; ++i) {
        const KZVector3 segment = (line.mPoints[i + 1] - line.mPoints[i]).GetXYZ();
        directions.push_back(segment.GetNormalized());
        distances.push_back(distances.back() + segment.Length());
    }
    // This keeps the divisions below valid when all points coincide.
    const f32 length = std::max(distances.back(), 0.00001f);
    const f32 repeats = length / line.mTextureLength;
    f32 scale = 0;
    // `scale` turns distance into the texture coordinate along the line. For a length of 7 and a
    // texture length of 2, Repeated ends at 3.5, while RepeatedWhole rounds this to 4 and ends
    // there.
    switch (line.mTextureMode) {
        case KZLineTextureMode::Constant:
            break;
        case KZLineTextureMode::Stretched:
            scale = 1 / length;
            break;
        case KZLineTextureMode::Repeated:
            scale = 1 / line.mTextureLength;
            break;
        case KZLineTextureMode::RepeatedWhole:
            scale = std::floor(repeats + 0.5f) / length;
            break;
    }
    KZArray<Vertex> vertices;
    for (std::size_t i = 0; i < count; ++i) {
        // An inner point takes the average direction of its two segments, which gives a smooth
        // bend. At either end both indices select the same segment.
        const KZVector3& before = directions[i == 0 ? 0 : i - 1];
        const KZVector3& after = directions[std::min(i, count - 2)];
        const KZVector3 tangent = (before + after).GetNormalized();
        const KZVector4& point = line.mPoints[i];
        // Both vertices have the same position and differ only in `side`, so the buffer does not
        // depend on the width or the camera.
        for (const f32 side : {0.0f, 1.0f})
            vertices.push_back({{point.x, point.y, point.z},
                                {side, distances[i] * scale},
                                {tangent.x, tangent.y, tangent.z}});
    }
    return vertices;
}
