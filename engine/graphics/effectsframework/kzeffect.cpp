/*
 * Reads a compiled effect from a stream, finds its techniques and parameters by name, and runs the
 * begin and end calls around drawing. Constant buffers and texture slots are also entered in two
 * lists shared by all effects, and an effect stores the list index beside its own reference. A
 * parameter id leads to an entry of the effect, whose stored index then selects the context's
 * copy. The current technique and pass are kept in the context rather than in the effect, so
 * BeginTechnique must come before BeginPass on the same context.
 */
#include "engine/graphics/effectsframework/kzeffect.h"

#include "engine/fileio/kzstream.h"
#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <algorithm>

// All distinct constant buffers and texture slots of the effects loaded so far. KZEffectConstantBuffer::sLock
// guards them. Device contexts identify their copies by the index in these lists.
static KZArray<KZRef<KZEffectConstantBuffer>, KZAllocationCategory::Default> sConstantBuffers;
// Holds identities only, since the parameter objects belong to the effects. Entries are appended
// and not removed one by one, so an index that an effect has stored stays correct until the lists
// are emptied.
static KZArray<std::pair<KZString, KZSamplerKey>, KZAllocationCategory::Default> sTextureParameters;

// The bit fields of a shader parameter id.
static constexpr u32 cTextureParameter = 0x08000000;
static constexpr u32 cIndexMask = 0xFFFF;
static constexpr u32 cBufferMask = 0x7FFF;
static constexpr u32 cBufferShift = 16;

void KZEffect::InitializeRegistries() {
    ShutdownRegistries();
}

// Effects that are still loaded keep their buffers alive through their own references, but the
// indices they stored no longer match the emptied lists.
void KZEffect::ShutdownRegistries() {
    KZScopedLock lock(KZEffectConstantBuffer::sLock);
    sConstantBuffers = {};
    sTextureParameters = {};
}

KZEffectConstantBuffer* KZEffect::FindUniformBuffer(const KZString& name, u32* registryIndex,
                                                    bool assertFound) {
    KZScopedLock lock(KZEffectConstantBuffer::sLock);
    // The search goes by name alone, while buffers are registered by name and slot. If a name has
    // several slots, the one registered first is returned.
    for (u32 i = 0; i < sConstantBuffers.size(); ++i) {
        if (sConstantBuffers[i]->GetName() != name)
            continue;
        // The caller's reference is added while the lock is held, so that emptying the registry
        // cannot release the buffer first.
        sConstantBuffers[i]->AddRef();
        *registryIndex = i;
        return sConstantBuffers[i];
    }
    if (assertFound)
        KZ_FAIL("There was no uniform buffer found with the name %s", name.GetUtf8Ptr());
    return nullptr;
}

KZEffect::~KZEffect() = default;

bool KZEffect::Read(const KZString& fileName, KZStream* stream) {
    constexpr u16 cOldestVersion = 9;
    constexpr u16 cVersion = 10;
    if (!KZ_ASSERT(stream, "We need a valid data stream!"))
        return false;
    mFileName = fileName;
    if (!stream->ReadU16(&mVersion))
        return false;
    // The version is read unswapped to detect the file's byte order. Version 10 written in the
    // other order arrives as 0x0A00, which is 2560 and so above 255. The result is passed to all
    // later reads.
    const bool swap = mVersion > 255;
    if (swap)
        KZEndianSwap(sizeof mVersion, &mVersion);
    KZ_ASSERT(mVersion >= cOldestVersion, "Invalid FX file version. Got %d but expected %d in %s", mVersion,
              cVersion, fileName.GetUtf8Ptr());
    // The sections are read in file order, and the chain stops at the first one that fails. What
    // was read before that stays in the effect.
    return stream->ReadString(&mName, swap) && ReadShaders(KZShaderType::Vertex, stream, swap) &&
           ReadShaders(KZShaderType::Pixel, stream, swap) &&
           ReadShaders(KZShaderType::Geometry, stream, swap) && ReadTechniques(stream, swap) &&
           ReadTextureParameters(stream, swap) && ReadConstantBuffers(stream, swap);
}

bool KZEffect::ReadShaders(KZShaderType type, KZStream* stream, bool swap) {
    u16 count = 0;
    if (!stream->ReadU16(&count, swap))
        return false;
    auto& shaders = mShaders[static_cast<u32>(type)];
    shaders.resize(count);
    for (KZRef<KZShader>& entry : shaders) {
        KZString name, source;
        u32 featureFlags, textureParameterMask, constantBufferMask, byteCount;
        if (!stream->ReadString(&name, swap) || !stream->ReadU32(&featureFlags, swap) ||
            !stream->ReadU32(&textureParameterMask, swap) || !stream->ReadU32(&constantBufferMask, swap) ||
            !stream->ReadU32(&byteCount, swap))
            return false;
        // The code is used in place in the stream's buffer. Its address must be taken before Skip
        // moves the position past it.
        const u8* code = stream->GetBuffer() + stream->GetPosition();
        if (!stream->Skip(byteCount) || !stream->ReadString(&source, swap))
            return false;
        // This check comes after the whole entry was read, so skipping a shader leaves the stream
        // at the next one. The null entry stays in the array and keeps the indices of the later
        // shaders unchanged.
        if (!gpGraphicsDevice->SupportsStructuredBuffers(name, featureFlags)) {
            KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Warning,
                        "%s uses features not supported on this device so it will not be created",
                        name.GetUtf8Ptr());
            continue;
        }
        entry = KZRef<KZShader>::Adopt(gpGraphicsDevice->CreateShader());
        if (!entry->Initialize(name, source, type, code, byteCount, featureFlags, textureParameterMask,
                               constantBufferMask))
            return false;
    }
    return true;
}

bool KZEffect::ReadTechniques(KZStream* stream, bool swap) {
    u16 count = 0;
    stream->ReadU16(&count, swap);
    if (!KZ_ASSERT(count, "We should have at least one technique in an effect!"))
        return true;
    mTechniques.resize(count);
    for (auto& entry : mTechniques) {
        auto technique = std::make_unique<KZEffectTechnique>();
        // A technique that fails to read leaves a null slot and does not fail the effect. The
        // other techniques keep their indices, and code that walks the list has to test for null.
        if (technique->Read(this, stream, swap))
            entry = std::move(technique);
    }
    return true;
}

bool KZEffect::ReadTextureParameters(KZStream* stream, bool swap) {
    u16 count = 0;
    if (!stream->ReadU16(&count, swap))
        return false;
    for (u32 i = 0; i < count; ++i) {
        auto parameter = KZRef<KZEffectTextureParameter>::Adopt(new KZEffectTextureParameter);
        if (!parameter->Read(stream, swap))
            return false;
        const std::pair identity(parameter->GetName(), parameter->GetSamplerKey());
        // The lock covers both the search and the append, so two effects loading at once cannot
        // register the same identity twice.
        KZScopedLock lock(KZEffectConstantBuffer::sLock);
        const auto found = std::ranges::find(sTextureParameters, identity);
        // For a new identity this is the list's size, which is the index that push_back then gives
        // it. It is computed before the append because that may invalidate the iterators.
        const auto index = static_cast<u32>(found - sTextureParameters.begin());
        if (found == sTextureParameters.end())
            sTextureParameters.push_back(identity);
        mTextureParameters.push_back({std::move(parameter), index});
    }
    return true;
}

bool KZEffect::ReadConstantBuffers(KZStream* stream, bool swap) {
    u16 count = 0;
    if (!stream->ReadU16(&count, swap))
        return false;
    for (u32 i = 0; i < count; ++i) {
        KZString name;
        u16 slot;
        if (!stream->ReadString(&name, swap) || !stream->ReadU16(&slot, swap))
            return false;
        KZScopedLock lock(KZEffectConstantBuffer::sLock);
        const auto found = std::ranges::find_if(sConstantBuffers, [&](const auto& buffer) {
            return buffer->GetName() == name && buffer->GetSlot() == slot;
        });
        const auto index = static_cast<u32>(found - sConstantBuffers.begin());
        // A buffer with the same name and slot is shared with the effects that already use it,
        // unlike texture parameters, where each effect keeps its own object.
        KZRef<KZEffectConstantBuffer> buffer =
            found == sConstantBuffers.end() ? KZRef<KZEffectConstantBuffer>::Adopt(new KZEffectConstantBuffer)
                                            : *found;
        // Read also runs for a shared buffer, because its data is in the stream either way. The
        // lock is still held, as other effects can reach that buffer.
        if (!buffer->Read(name, slot, stream, swap))
            return false;
        // A new buffer is registered only after it was read successfully, so a failed read leaves
        // no partial entry behind.
        if (found == sConstantBuffers.end())
            sConstantBuffers.push_back(buffer);
        mConstantBuffers.push_back({std::move(buffer), index});
    }
    return true;
}

// Null means either an index out of range or a shader that the device rejected. No reference is
// added for the caller.
KZShader* KZEffect::GetShader(KZShaderType type, u32 index) const {
    const auto& shaders = mShaders[static_cast<u32>(type)];
    return index < shaders.size() ? shaders[index] : nullptr;
}

bool KZEffect::LinkShaders(KZGraphicsDeviceContext* immediateContext) const {
    bool isLinked = true;
    for (const std::unique_ptr<KZEffectTechnique>& technique : mTechniques) {
        // The call stands before isLinked in the expression, so the remaining passes are still
        // linked after one has failed.
        for (u32 i = 0; technique && i < technique->GetPassCount(); ++i)
            isLinked = technique->GetPass(i)->LinkShaders(immediateContext) && isLinked;
    }
    return isLinked;
}

u32 KZEffect::BeginTechnique(KZGraphicsDeviceContext* context, i32 index) {
    const u32 count = GetTechniqueCount();
    KZ_ASSERT(static_cast<u32>(index) < count, "Invalid technique index (%d of %d)!", index, count);
    // The cast turns a negative index into a huge one. The -1 of a failed FindTechnique becomes
    // 4294967295 and is rejected by the same comparison. The caller then gets 0 passes, so its
    // loop does not run.
    KZEffectTechnique* technique = static_cast<u32>(index) < count ? mTechniques[index].get() : nullptr;
    KZ_ASSERT(!context->GetCurrentTechnique(), "Why is there already a technique (%p)?",
              static_cast<void*>(context->GetCurrentTechnique()));
    if (!KZ_ASSERT(technique, "The technique at index %d is null!", index))
        return 0;
    context->SetCurrentTechnique(technique);
    // Clears an override left from earlier drawing. One meant for this technique must therefore be
    // set after this call.
    context->SetVertexDeclarationOverride(-1);
    return technique->GetPassCount();
}

void KZEffect::BeginPass(KZGraphicsDeviceContext* context, u32 index) {
    KZEffectTechnique* technique = context->GetCurrentTechnique();
    if (!KZ_ASSERT(technique, "Why aren't we in a technique? Did you call BeginTechnique?"))
        return;
    KZEffectPass* pass = technique->GetPass(index);
    KZ_ASSERT(!context->GetCurrentPass(), "Why do we already have a pass (%p)?",
              static_cast<void*>(context->GetCurrentPass()));
    if (!KZ_ASSERT(pass, "Invalid pass index!"))
        return;
    context->SetCurrentPass(pass);
    pass->Apply(context);
}

void KZEffect::EndPass(KZGraphicsDeviceContext* context) {
    if (KZ_ASSERT(context->GetCurrentPass(), "Why don't we have a pass?"))
        context->SetCurrentPass(nullptr);
}

// Does not assert without a current technique, because callers also get here after BeginTechnique
// has failed and set none.
void KZEffect::EndTechnique(KZGraphicsDeviceContext* context) {
    if (context->GetCurrentTechnique())
        context->SetCurrentTechnique(nullptr);
}

i32 KZEffect::FindTechnique(const char* name, bool assertFound) const {
    for (u32 i = 0; i < mTechniques.size(); ++i)
        if (mTechniques[i] && mTechniques[i]->GetName() == name)
            return static_cast<i32>(i);
    if (assertFound)
        KZ_FAIL("Technique not found (%s is not in %s!)", name, mName.GetUtf8Ptr());
    else
        KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Verbose, "Technique not found (%s is not in %s!)",
                    name, mName.GetUtf8Ptr());
    return -1;
}

// Bools and integers share mNumber, so the letter decides how a number is written: 2 gives "_true"
// for b and "_2" for i. A null string counts as the number 0. On a mismatch the name is left
// unchanged.
bool KZVariantValue::AppendTo(KZString* name, char letter) const {
    if (letter == 'b' && !mpText)
        *name += mNumber ? "_true" : "_false";
    else if (letter == 'i' && !mpText)
        *name += KZFormat("_%d", mNumber);
    else if (letter == 's' && mpText)
        *name += KZFormat("_%s", mpText);
    else
        return false;
    return true;
}

i32 KZEffect::FindTechniqueVariant(const char* baseName, std::initializer_list<KZVariantValue> values) const {
    const KZString prefix = KZString(baseName) + "_";
    for (const auto& technique : mTechniques) {
        // The first technique with this prefix supplies the format for the whole lookup, so
        // variants of one base name must share a format. With the format "bi", the values {true,
        // 2} turn "Final" into "Final_true_2".
        if (!technique || !technique->GetName().StartsWith(prefix, false))
            continue;
        const std::string_view format = technique->GetVariantFormat().GetView();
        KZString name = baseName;
        const KZVariantValue* value = values.begin();
        // Each letter consumes one value. The end test comes first, so too few values give -1
        // without reading past the list.
        for (const char letter : format)
            if (!KZ_ASSERT(value != values.end() && (value++)->AppendTo(&name, letter),
                           "The supplied parameters don't match the format string: %s",
                           technique->GetVariantFormat().GetUtf8Ptr()))
                return -1;
        return FindTechnique(name.GetUtf8Ptr(), false);
    }
    return -1;
}

u32 KZEffect::FindShaderParameter(const char* name) const {
    {
        // The buffers are shared, and loading another effect may read into them, so the search
        // needs the lock. The texture parameters below belong to this effect and are searched
        // without it. A constant hides a texture of the same name.
        KZScopedLock lock(KZEffectConstantBuffer::sLock);
        for (u32 i = 0; i < mConstantBuffers.size(); ++i)
            if (const i32 constant = mConstantBuffers[i].mObject->FindConstant(name); constant >= 0)
                return (i & cBufferMask) << cBufferShift | static_cast<u32>(constant);
    }
    for (u32 i = 0; i < mTextureParameters.size(); ++i)
        if (mTextureParameters[i].mObject->GetName().GetView() == name)
            return cTextureParameter + i;
    KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Warning,
                "Failed to find a shader parameter for %s in %s", name, mFileName.GetUtf8Ptr());
    return cInvalidShaderParameter;
}

KZEffectConstantBuffer* KZEffect::GetConstantBuffer(KZGraphicsDeviceContext* context, u32 parameterId) const {
    // Reverses the packing of FindShaderParameter: 0x00020005 >> 16 gives buffer 2.
    // cInvalidShaderParameter has the texture bit set and is therefore refused by the first check.
    const u32 index = parameterId >> cBufferShift & cBufferMask;
    if (!KZ_ASSERT(!(parameterId & cTextureParameter),
                   "Tried to get a constant buffer with an invalid parameterId!") ||
        !KZ_ASSERT(index < mConstantBuffers.size(), "Invalid constant buffer index: %d", index))
        return nullptr;
    const auto& [buffer, registryIndex] = mConstantBuffers[index];
    return context->GetConstantBufferCopy(registryIndex, buffer);
}

KZEffectTextureParameter* KZEffect::GetTextureParameter(KZGraphicsDeviceContext* context,
                                                        u32 parameterId) const {
    // Texture 3 has the id 0x08000003, and the mask leaves 3. cInvalidShaderParameter passes the
    // test of the texture bit, but its index of 65535 is beyond what a 16-bit count can fill, so
    // the range check stops it.
    const u32 index = parameterId & cIndexMask;
    if (!KZ_ASSERT(parameterId & cTextureParameter,
                   "Tried to get a texture parameter with an invalid parameterId!") ||
        !KZ_ASSERT(index < mTextureParameters.size(), "Invalid texture parameter index: %d", index))
        return nullptr;
    const auto& [parameter, registryIndex] = mTextureParameters[index];
    return context->GetTextureParameterCopy(registryIndex, parameter);
}

void KZEffect::SetTexture(KZGraphicsDeviceContext* context, u32 parameterId, KZTexture* texture) {
    // The texture is set on this context's copy. A bad id has already asserted in
    // GetTextureParameter and changes nothing here.
    if (KZEffectTextureParameter* parameter = GetTextureParameter(context, parameterId))
        parameter->SetTexture(texture);
}
