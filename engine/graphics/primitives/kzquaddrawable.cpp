#include "engine/graphics/primitives/kzquaddrawable.h"

#include "engine/graphics/kzgraphicsmanager.h"

void KZQuadDrawable::SetCorners(const KZVector3& a, const KZVector3& b, const KZVector3& c,
                                const KZVector3& d) {
    Vertex* vertex = mQuad.mVertices;
    for (const KZVector3& corner : {a, b, c, d})
        std::copy_n(&corner.x, 3, (vertex++)->mPosition);
}

void KZQuadDrawable::SetRect(const KZVector2& first, const KZVector2& second, f32 depth) {
    SetCorners({first.x, first.y, depth}, {first.x, second.y, depth}, {second.x, second.y, depth},
               {second.x, first.y, depth});
}

void KZQuadDrawable::SetUVs(const KZVector2& a, const KZVector2& b, const KZVector2& c, const KZVector2& d) {
    Vertex* vertex = mQuad.mVertices;
    for (const KZVector2& uv : {a, b, c, d})
        std::copy_n(&uv.x, 2, (vertex++)->mUV);
}

void KZQuadDrawable::SetColor(const KZColor& color) {
    for (Vertex& vertex : mQuad.mVertices)
        vertex.mColor = color;
}

bool KZQuadDrawable::Submit() {
    KZEffect* effect = gpGraphicsManager->GetEffect(KZStandardEffect::Quad);
    if (!KZDrawable::Submit() || !effect)
        return false;
    mSubmitted.Update() = mQuad;
    mParameters.Set<KZShaderParameterMatrix>(effect, "gWorldMatrix", mTransform);

    // Quads that look alike share a technique.
    const u32 technique = (mQuad.mTexture ? 1 : 0) | (mQuad.mDepthTest ? 2 : 0) |
                          static_cast<u32>(mQuad.mSpace) << 2 | static_cast<u32>(mQuad.mBlendMode) << 3;
    KZBucketRenderableInfo info;
    info.mSortKey = 0xA0000000 | technique;
    info.mSortValues[0] = info.mSortValues[1] = mSortDepth;
    info.mDrawable = this;
    info.mEffect = effect;
    info.mItemParameters = &mParameters;
    gpGraphicsManager->AddBucketRenderable(mRenderPass, info);
    return true;
}

u32 KZQuadDrawable::BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/,
                                   KZBucketRenderable* item) {
    static constexpr const char* cBlendModes[] = {"Opaque", "AlphaBlended", "AdditiveNoAlpha"};
    const Quad& quad = mSubmitted.Render();
    const KZString name =
        KZFormat("Render%s%sSpace%s%s", quad.mTexture ? "Texture" : "Color",
                 quad.mSpace == KZQuadSpace::World ? "World" : "Screen",
                 cBlendModes[static_cast<u32>(quad.mBlendMode)], quad.mDepthTest ? "" : "NoDepthTest");
    return item->GetEffect()->BeginTechnique(context,
                                             item->GetEffect()->FindTechnique(name.GetUtf8Ptr(), true));
}

void KZQuadDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/, u32 passCount,
                            KZBucketRenderable* item) {
    const Quad& quad = mSubmitted.Render();
    KZEffect* effect = item->GetEffect();
    if (quad.mTexture)
        effect->SetTexture(context, effect->FindShaderParameter("gSamplerBase"), quad.mTexture);
    // A strip takes the last two corners the other way round.
    const Vertex strip[] = {quad.mVertices[0], quad.mVertices[1], quad.mVertices[3], quad.mVertices[2]};
    if (!mBuffer) {
        mBuffer = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
        mBuffer->Initialize(KZGraphicsBufferKind::Vertex, sizeof strip, sizeof strip[0], nullptr, "QuadVB");
    }
    mBuffer->Fill(context, strip, sizeof strip);
    context->SetVertexBuffer(mBuffer, 0);
    context->SetPrimitiveType(KZPrimitiveType::TriangleStrip);
    for (u32 i = 0; i < passCount; ++i) {
        effect->BeginPass(context, i);
        context->Draw(std::size(strip), 0);
        effect->EndPass(context);
    }
}
