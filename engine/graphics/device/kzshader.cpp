/*
 * Creates the host shader from compiled code and falls back to compiling the source text if the
 * device refuses it. Initialize stores the description and then calls Create, which reads the name
 * and type from the members. On failure the members stay filled in, but there is no host shader.
 */
#include "engine/graphics/device/kzshader.h"

#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/utilities/debug/kzlog.h"
#include "host/graphics/shadercompiler.h"

using host::graphics::ShaderStage;

bool KZShader::Initialize(const KZString& name, const KZString& source, KZShaderType type, const void* code,
                          u32 byteCount, u32 featureFlags, u32 textureParameterMask, u32 constantBufferMask) {
    mName = name;
    mType = type;
    mFeatureFlags = featureFlags;
    mTextureParameterMask = textureParameterMask;
    mConstantBufferMask = constantBufferMask;
    return Create(source, code, byteCount);
}

bool KZShader::Create(const KZString& source, const void* code, u32 byteCount) {
    const char* name = mName.GetUtf8Ptr();
    // The type is checked before the cast below, which relies on KZShaderType and ShaderStage
    // having the same numbering.
    if (!KZ_ASSERT(mType <= KZShaderType::Geometry, "Unsupported shader type %d for %s!",
                   static_cast<u32>(mType), name))
        return false;
    host::graphics::Device* device = KZGraphicsDevice::GetHostDevice();
    if (!device)
        return false;
    const auto stage = static_cast<ShaderStage>(mType);
    mShader = device->CreateShader(stage, {static_cast<const u8*>(code), byteCount});
    if (mShader)
        return true;

    KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Warning,
                "Failed to create %s so we are going to try compiling it from text", name);
    std::string errors;
    // The name is passed along because it is the entry point in the source. An empty result means
    // that compilation failed, and the errors then go into the assertion.
    const std::vector<u8> compiled =
        host::graphics::CompileShader(std::string(source.GetView()), name, stage, &errors);
    if (!KZ_ASSERT(!compiled.empty(), "Failed to compile %s: %s", name, errors.c_str()))
        return false;
    KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Info, "Compiled %s from text", name);
    mShader = device->CreateShader(stage, compiled);
    return KZ_ASSERT(mShader, "We failed to create a %s shader, %s!",
                     mType == KZShaderType::Vertex ? "vertex" : "pixel", name);
}
