/*
 * Uploads the vertices of one emitter at a time and draws them as billboards, instanced squares or
 * a ribbon strip. BeginTechnique has to come first: it prepares the buffers, looks up the
 * parameters when the effect changes, stores the camera's axes and starts the technique that suits
 * the batch. Draw then relies on that state, sends the batch's parameters and vertices, and
 * repeats the draw call for each pass. Batches drawn under one technique can differ in texture,
 * tint and other parameters, but must agree on what GetTechniqueName reads.
 */
#include "engine/graphics/particleeffects/kzparticlerenderer.h"

#include "engine/graphics/effectsframework/kzeffectvalues.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"

namespace {

template <KZParticleRenderFlags Flag>
f32 HasFlag(const KZParticleBatch& batch) {
    return KZHasAny(batch.mRenderFlags, Flag) ? 1.0f : 0.0f;
}

// FindParameters and SetShaderParameters both walk this table in order, so an entry's index is
// also its index in mNumbers. A new number needs only a new entry here.
constexpr struct {
    const char* mName;
    f32 (*mGet)(const KZParticleBatch& batch);
} cNumbers[] = {
    {"gTintStrength", [](const KZParticleBatch& batch) { return batch.mTintStrength; }},
    {"gDisableDepthTesting", [](const KZParticleBatch& batch) { return batch.mIgnoresDepth ? 1.0f : 0.0f; }},
    {"gInverseNumFrames", [](const KZParticleBatch& batch) { return batch.mFrameStep; }},
    {"gColorEnabled", HasFlag<KZParticleRenderFlags::Particles>},
    {"gDistortionEnabled", HasFlag<KZParticleRenderFlags::Distortion>},
    {"gGlowEnabled", HasFlag<KZParticleRenderFlags::Glow>},
    {"gDistanceFadeOutNear", [](const KZParticleBatch& batch) { return batch.mFadeStart; }},
    {"gInverseFadeOutRange", [](const KZParticleBatch& batch) { return batch.mInverseFadeRange; }},
    {"gDepthBlendMultiplier", [](const KZParticleBatch& batch) { return batch.mDepthBlend; }},
};

// A null data pointer is for buffers that Draw fills later.
KZRef<KZGraphicsBuffer> CreateBuffer(KZGraphicsBufferKind kind, u32 itemCount, u32 itemSize, const void* data,
                                     const char* name) {
    auto buffer = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
    KZ_ASSERT(buffer->Initialize(kind, itemCount * itemSize, itemSize, data, name),
              "Failed to create vertex buffers for particles!");
    return buffer;
}

// The name must match a technique in the effect exactly, including the order of the suffixes. An
// intense ribbon that ignores depth gives "ParticleColor_Intense_NoDepthTest_Simple" under forward
// shading. The distortion pass is tested first, so debug rendering does not change its technique.
KZString GetTechniqueName(KZPass pass, const KZParticleBatch& batch, bool isDebugRendering) {
    const KZString name = batch.mForm == KZParticleForm::Instances ? "InstancedParticle" : "Particle";
    if (pass == KZPass::ParticleEffectsDistortion)
        return name + "Distortion";
    if (isDebugRendering)
        return name + "Debug";
    // Forward shading has no scene depth texture, which soft particles need.
    const bool isSimple = gpGraphicsManager->GetRenderMode() == KZRenderMode::ForwardShading;
    return name + "Color" + (batch.mIsIntense ? "_Intense" : "") +
           (batch.mIgnoresDepth ? "_NoDepthTest" : "") + (isSimple ? "_Simple" : "");
}

} // namespace

void KZParticleRenderer::CreateRenderResources() {
    using enum KZGraphicsBufferKind;
    KZArray<u16> indices;
    // Quad 1 gets the indices 4, 5, 6, 6, 5, 7. The highest index is 4 * 511 + 3 = 2047, which
    // fits in 16 bits. Instanced squares use only the first six.
    for (u32 quad = 0; quad < cMaxEmitterParticles; ++quad)
        for (const u32 corner : {0, 1, 2, 2, 1, 3})
            indices.push_back(static_cast<u16>(4 * quad + corner));
    mIndexBuffer = CreateBuffer(Index, 6 * cMaxEmitterParticles, sizeof(u16), indices.data(), "ParticleIB");

    // Bit 0 of flips mirrors the texture vertically and bit 1 horizontally, which is how Draw
    // picks the buffer.
    for (u32 flips = 0; flips < 4; ++flips) {
        KZVector4 corners[4]; // texture coordinates, then the position in the square
        for (u32 i = 0; i < 4; ++i) {
            const bool isRight = i & 1, isTop = i & 2;
            // Without flips, the lower left corner gets the texture coordinates (0, 1) and the
            // upper right (1, 0), the same as in WriteBillboard.
            corners[i] = KZVector4(isRight != (flips >= 2), isTop == (flips % 2 == 1), isRight ? 1.0f : -1.0f,
                                   isTop ? 1.0f : -1.0f);
        }
        mCornerBuffers[flips] = CreateBuffer(Vertex, 4, sizeof(KZVector4), corners, "ParticleInstance");
    }
    // Billboards need four vertices for each particle and ribbons at most two, so this size serves
    // both.
    mVertexBuffer =
        CreateBuffer(Vertex, 4 * cMaxEmitterParticles, sizeof(KZParticleVertex), nullptr, "ParticleVB");
    mInstanceBuffer =
        CreateBuffer(Vertex, cMaxEmitterParticles, sizeof(KZParticleInstanceRecord), nullptr, "ParticleVB");
}

void KZParticleRenderer::FindParameters(KZEffect* effect) {
    mEffect = effect;
    // The old pointers belong to the previous effect's lookup, so the bundle is cleared and each
    // pointer is fetched again.
    mBundle.Clear();
    // The order must follow the members of Parameters. The empty last entry makes mNumbers start
    // from nothing before the loop fills it.
    mParameters = {mBundle.GetOrAddParameter<KZShaderParameterTexture>(effect, "gSamplerParticle"),
                   mBundle.GetOrAddParameter<KZShaderParameterColor>(effect, "gTintColor"),
                   mBundle.GetOrAddParameter<KZShaderParameterBool>(effect, "gAlignToMotion"),
                   mBundle.GetOrAddParameter<KZShaderParameterVector3>(effect, "gParticleRight"),
                   mBundle.GetOrAddParameter<KZShaderParameterVector3>(effect, "gParticleUp"),
                   {}};
    for (const auto& number : cNumbers)
        mParameters.mNumbers.push_back(
            mBundle.GetOrAddParameter<KZShaderParameterFloat>(effect, number.mName));
}

u32 KZParticleRenderer::BeginTechnique(KZGraphicsDeviceContext* context, const KZRenderPass& pass,
                                       KZEffect* effect, const KZParticleBatch& batch,
                                       bool isDebugRendering) {
    if (!mIndexBuffer)
        CreateRenderResources();
    if (mEffect != effect)
        FindParameters(effect);
    const KZSegmentFrameValues& camera = pass.GetScreenSegment().GetValues();
    // The axes are kept for SetShaderParameters, which has no access to the render pass.
    mCameraRight = camera.mCameraRight;
    mCameraUp = camera.mCameraUp;
    const KZEffectValues values(context, effect);
    values.Set("gCameraDir", mCameraUp.Cross(mCameraRight));
    values.Set("gSpecularPower", gpGraphicsManager->GetSettings().mSpecularPower);
    values.Set("gDistortionScale", gpGraphicsManager->GetSettings().mDistortionScale);
    values.Set("gAspectRatio", gpGraphicsManager->GetAspectRatio());
    values.Set("gSamplerDepth", context->GetDepthNormalTexture());
    const i32 technique =
        effect->FindTechnique(GetTechniqueName(pass.GetId(), batch, isDebugRendering).GetUtf8Ptr(), true);
    // A missing technique counts as 0 passes, so the loop in Draw then draws nothing.
    return technique < 0 ? 0 : effect->BeginTechnique(context, technique);
}

void KZParticleRenderer::SetShaderParameters(KZGraphicsDeviceContext* context, const KZParticleBatch& batch) {
    const auto set = [](auto* parameter, const auto& value) {
        if (parameter)
            parameter->mValue = value;
    };
    if (mParameters.mpTexture)
        mParameters.mpTexture->SetTexture(batch.mTexture);
    set(mParameters.mpTint, batch.mTint);
    set(mParameters.mpAlignToMotion, batch.mAlignsToMotion);
    set(mParameters.mpRight, batch.mFacesCamera ? mCameraRight : KZVector3::cUnitX);
    set(mParameters.mpUp, batch.mFacesCamera ? mCameraUp : KZVector3::cUnitY);
    for (std::size_t i = 0; i < std::size(cNumbers); ++i)
        set(mParameters.mNumbers[i], cNumbers[i].mGet(batch));
    // The values set above are only stored in the parameters, so this must come last.
    mBundle.Apply(context, mEffect);
}

// The vertices must already point at this batch's data, since mFirstByte is not added here. The
// batch must fit the buffers, which hold cMaxEmitterParticles particles.
void KZParticleRenderer::Draw(KZGraphicsDeviceContext* context, u32 passCount, const KZParticleBatch& batch,
                              const std::byte* vertices) {
    SetShaderParameters(context, batch);
    const bool isInstanced = batch.mForm == KZParticleForm::Instances;
    const bool isRibbon = batch.mForm == KZParticleForm::Ribbon;
    (isInstanced ? mInstanceBuffer : mVertexBuffer)->Fill(context, vertices, batch.mByteCount);
    // Instanced drawing reads the shared corners from slot 0 and one record for each particle from
    // slot 1. The other forms read complete vertices from slot 0 alone.
    context->SetVertexBuffer(isInstanced ? mCornerBuffers[batch.mFlipY + 2 * batch.mFlipX] : mVertexBuffer,
                             0);
    context->SetVertexBuffer(isInstanced ? mInstanceBuffer.Get() : nullptr, 1);
    context->SetIndexBuffer(mIndexBuffer);
    context->SetPrimitiveType(isRibbon ? KZPrimitiveType::TriangleStrip : KZPrimitiveType::TriangleList);
    for (u32 pass = 0; pass < passCount; ++pass) {
        mEffect->BeginPass(context, pass);
        // An instanced batch repeats one square of six indices. A ribbon uses no indices: 5 pairs
        // are 10 vertices, which make 8 triangles.
        if (isInstanced)
            context->DrawIndexedInstanced(6, batch.mCount, 0);
        else if (isRibbon)
            context->Draw(2 * batch.mCount, 0);
        else
            context->DrawIndexed(6 * batch.mCount, 0);
        mEffect->EndPass(context);
    }
    // Clears slot 1 so that the instance records do not stay bound for later draws.
    context->SetVertexBuffer(nullptr, 1);
}
