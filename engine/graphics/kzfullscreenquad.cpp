#include "engine/graphics/kzfullscreenquad.h"

void KZFullScreenQuad::Initialize() {
    static constexpr f32 cVertices[4][5] = {
        {-1, -1, 0, 0, 1}, {1, -1, 0, 1, 1}, {1, 1, 0, 1, 0}, {-1, 1, 0, 0, 0}};
    static constexpr u16 cIndices[] = {0, 2, 1, 0, 3, 2};
    mMesh.Initialize(std::size(cIndices), cIndices, std::size(cVertices), sizeof cVertices[0], cVertices);
}

void KZFullScreenQuad::Draw(KZGraphicsDeviceContext* context, KZEffect* effect, i32 technique) const {
    DrawPasses(context, effect, effect->BeginTechnique(context, technique));
    effect->EndTechnique(context);
}

void KZFullScreenQuad::DrawPasses(KZGraphicsDeviceContext* context, KZEffect* effect, u32 passCount) const {
    mMesh.Bind(context);
    for (u32 pass = 0; pass < passCount; ++pass) {
        effect->BeginPass(context, pass);
        mMesh.Draw(context);
        effect->EndPass(context);
    }
}
