#include "engine/graphics/primitives/kzquadmesh.h"

#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/graphics/effectsframework/kzeffect.h"

void KZQuadMesh::SetCorners(const KZVector3& a, const KZVector3& b, const KZVector3& c, const KZVector3& d) {
    Vertex* vertex = mQuad.mVertices;
    for (const KZVector3& corner : {a, b, c, d})
        std::copy_n(&corner.x, 3, (vertex++)->mPosition);
}

void KZQuadMesh::SetUVs(const KZVector2& a, const KZVector2& b, const KZVector2& c, const KZVector2& d) {
    Vertex* vertex = mQuad.mVertices;
    for (const KZVector2& uv : {a, b, c, d})
        std::copy_n(&uv.x, 2, (vertex++)->mUV);
}

void KZQuadMesh::SetColor(const KZColor& color) {
    for (Vertex& vertex : mQuad.mVertices)
        vertex.mColor = color;
}

u32 KZQuadMesh::Submit() {
    mSubmitted.Update() = mQuad;
    return 0xA0000000 | (mQuad.mTexture ? 1 : 0) | (mQuad.mDepthTest ? 2 : 0) |
           static_cast<u32>(mQuad.mSpace) << 2 | static_cast<u32>(mQuad.mBlendMode) << 3;
}

u32 KZQuadMesh::BeginRender(KZGraphicsDeviceContext* context, KZEffect* effect) const {
    static constexpr const char* cBlendModes[] = {"Opaque", "AlphaBlended", "AdditiveNoAlpha"};
    const Quad& quad = mSubmitted.Render();
    const KZString name =
        KZFormat("Render%s%sSpace%s%s", quad.mTexture ? "Texture" : "Color",
                 quad.mSpace == KZQuadSpace::World ? "World" : "Screen",
                 cBlendModes[static_cast<u32>(quad.mBlendMode)], quad.mDepthTest ? "" : "NoDepthTest");
    return effect->BeginTechnique(context, effect->FindTechnique(name.GetUtf8Ptr(), true));
}

void KZQuadMesh::Render(KZGraphicsDeviceContext* context, KZEffect* effect, u32 passCount) {
    const Quad& quad = mSubmitted.Render();
    if (quad.mTexture)
        effect->SetTexture(context, effect->FindShaderParameter("gSamplerBase"), quad.mTexture);
    // A triangle strip needs the last two corners swapped.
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
