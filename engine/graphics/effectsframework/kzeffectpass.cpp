/*
 * Reads an effect's techniques and their passes, and sets up a device context to draw with a pass.
 * Reading resolves shader indices and a vertex declaration name, collects the render states, and
 * merges the shaders' masks of the constant buffers and texture parameters they use. Apply walks
 * those masks, applies the context's own copies of these objects, then sets the shaders, vertex
 * declaration and render states. Vertex declarations are created on first use and kept by the
 * pass, under a lock shared with the constant buffers. Values must be set before Apply, which is
 * what uploads them.
 */
#include "engine/fileio/kzstream.h"
#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/graphics/effectsframework/kzeffect.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <bit>

bool KZEffectTechnique::Read(KZEffect* effect, KZStream* stream, bool swap) {
    constexpr u16 cFirstVersionWithVariants = 10;
    mpEffect = effect;
    u16 count = 0;
    // The variant format is in the file only from version 10 on. Trying to read it from an older
    // file would consume the pass count that follows.
    if (!stream->ReadString(&mName, swap) ||
        (effect->GetVersion() >= cFirstVersionWithVariants && !stream->ReadString(&mVariantFormat, swap)) ||
        !stream->ReadU16(&count, swap))
        return false;
    KZ_ASSERT(count, "We should have at least one pass in a technique!");
    bool isUsable = true;
    for (u32 i = 0; i < count; ++i) {
        auto pass = std::make_unique<KZEffectPass>();
        // The next technique begins after the last pass, so every pass must be read even if one is unusable.
        isUsable &= pass->Read(this, stream, swap);
        mPasses.push_back(std::move(pass));
    }
    return isUsable;
}

// The pass owns one reference to each declaration that GetVertexDeclaration created. The array
// holds plain atomic pointers, so they must be released by hand.
KZEffectPass::~KZEffectPass() {
    for (KZVertexDeclaration* declaration : mVertexDeclarations)
        KZSafeRelease(declaration);
}

// The result indexes both the standard declarations and the pass's own mVertexDeclarations. It is
// -1 for an unknown name.
i32 KZEffectPass::GetVertexDeclarationIndex(const KZString& name) {
    for (u32 i = 0; i < cStandardVertexDeclarationCount; ++i)
        if (name == cStandardVertexDeclarations[i].mName)
            return static_cast<i32>(i);
    return -1;
}

// Everything is read from the stream before the pass is judged, so a pass refused for its
// declaration or shaders still leaves the stream at the start of the next one.
bool KZEffectPass::Read(KZEffectTechnique* technique, KZStream* stream, bool swap) {
    constexpr u16 cNoShader = 255; // this index and all higher ones mean no shader
    mpTechnique = technique;
    const KZEffect* effect = technique->GetEffect();
    u16 shaders[3];
    KZString declaration;
    u16 stateCount = 0;
    if (!stream->ReadString(&mName, swap) || !stream->ReadU16(&shaders[0], swap) ||
        !stream->ReadU16(&shaders[1], swap) || !stream->ReadU16(&shaders[2], swap) ||
        !stream->ReadString(&declaration, swap) || !stream->ReadU16(&stateCount, swap))
        return false;
    mRenderStateSet = KZRef<KZRenderStateSet>::Adopt(new KZRenderStateSet);
    for (u32 i = 0; i < stateCount; ++i) {
        u8 state, value;
        if (!stream->ReadU8(&state) || !stream->ReadU8(&value))
            return false;
        mRenderStateSet->Set(state, value);
    }
    for (u32 type = 0; type < 3; ++type)
        mShaders[type] = effect->GetShader(static_cast<KZShaderType>(type), shaders[type]);

    const char* techniqueName = technique->GetName().GetUtf8Ptr();
    mVertexDeclarationIndex = GetVertexDeclarationIndex(declaration);
    if (!KZ_ASSERT(mVertexDeclarationIndex >= 0, "Failed to find a vertex declaration named %s in %s (%s)!",
                   declaration.GetUtf8Ptr(), techniqueName, effect->GetName().GetUtf8Ptr()))
        return false;
    // A null shader is accepted if the file asked for none. Index 255 passes, but index 12 with no
    // shader found makes the pass unusable. Geometry shaders aren't checked here.
    for (const KZShaderType type : {KZShaderType::Vertex, KZShaderType::Pixel}) {
        const u32 index = static_cast<u32>(type);
        if (mShaders[index] || shaders[index] >= cNoShader)
            continue;
        KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Warning,
                    "Ignoring %s (%s) because it doesn't have a valid vertex and/or pixel shader",
                    techniqueName, effect->GetName().GetUtf8Ptr());
        return false;
    }
    // Done only for a pass that is accepted, and after all its states have been set.
    gpGraphicsDevice->RegisterRenderStateSet(mRenderStateSet);
    for (const KZRef<KZShader>& shader : mShaders) {
        if (!shader)
            continue;
        // If the vertex shader has mask 0011 and the pixel shader 0110, the pass gets 0111, so a
        // buffer used by both is applied once.
        mConstantBufferMask |= shader->GetConstantBufferMask();
        mTextureParameterMask |= shader->GetTextureParameterMask();
    }
    return true;
}

void KZEffectPass::Apply(KZGraphicsDeviceContext* context) {
    const KZEffect& effect = *mpTechnique->GetEffect();
    // Each step clears the lowest set bit, so mask 1010 visits index 1, then 3. Indices only rise,
    // so the first one out of range ends the loop.
    for (u32 mask = mConstantBufferMask; mask; mask &= mask - 1) {
        const u32 i = static_cast<u32>(std::countr_zero(mask));
        if (i >= effect.mConstantBuffers.size())
            break;
        // The context's copy is applied, not the shared buffer, so each context uploads its own
        // values.
        const auto& [buffer, registryIndex] = effect.mConstantBuffers[i];
        context->GetConstantBufferCopy(registryIndex, buffer)->Apply(context);
    }
    for (u32 mask = mTextureParameterMask; mask; mask &= mask - 1) {
        const u32 i = static_cast<u32>(std::countr_zero(mask));
        if (i >= effect.mTextureParameters.size())
            break;
        const auto& [parameter, registryIndex] = effect.mTextureParameters[i];
        context->GetTextureParameterCopy(registryIndex, parameter)->Apply(context);
    }
    context->SetVertexShader(mShaders[0]);
    context->SetPixelShader(mShaders[1]);
    context->SetGeometryShader(mShaders[2]);
    const i32 override = context->GetVertexDeclarationOverride();
    // A negative override means the pass's own declaration. If that is -1 because the name was
    // unknown, the cast makes it 4294967295, which fails the range check. Without a declaration,
    // the context's current one is left alone.
    if (KZVertexDeclaration* declaration =
            GetVertexDeclaration(static_cast<u32>(override >= 0 ? override : mVertexDeclarationIndex)))
        context->SetVertexDeclaration(declaration);
    context->SetRenderStateSet(mRenderStateSet);
}

// Leaves the three shaders set on the context. A pass without a vertex shader has nothing to link
// and counts as a success.
bool KZEffectPass::LinkShaders(KZGraphicsDeviceContext* context) const {
    context->SetVertexShader(mShaders[0]);
    context->SetPixelShader(mShaders[1]);
    context->SetGeometryShader(mShaders[2]);
    return !mShaders[0] || context->LinkShaders();
}

// Returns a pointer that the pass still owns, or null if the index is invalid or there is no
// vertex shader to build the input layout from. An override can make one pass hold several
// declarations, one for each index used.
KZVertexDeclaration* KZEffectPass::GetVertexDeclaration(u32 index) {
    if (!KZ_ASSERT(index < cStandardVertexDeclarationCount, "Invalid vertex declaration: %d", index) ||
        !mShaders[0])
        return nullptr;
    std::atomic<KZVertexDeclaration*>& kept = mVertexDeclarations[index];
    // Once the declaration exists, draws take this path and avoid the lock.
    if (KZVertexDeclaration* declaration = kept)
        return declaration;
    KZScopedLock lock(KZEffectConstantBuffer::sLock);
    // Another thread may have created it while this one waited for the lock.
    if (KZVertexDeclaration* declaration = kept)
        return declaration;
    const KZStandardVertexDeclaration& standard = cStandardVertexDeclarations[index];
    const KZString& techniqueName = mpTechnique->GetName();
    KZVertexDeclaration* declaration = gpGraphicsDevice->CreateVertexDeclaration();
    declaration->Create(standard.mElements, standard.mName);
    if (gpCommandLineArgs->IsSpecified(KZOption::DebugDX))
        KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Info, "Creating input layout for %s",
                    techniqueName.GetUtf8Ptr());
    declaration->CreateInputLayout(mShaders[0]->GetHostShader(), techniqueName);
    // Stored last, because other threads read the pointer without the lock and must not see a
    // declaration that has no input layout yet.
    return kept = declaration;
}
