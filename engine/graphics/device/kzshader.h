#pragma once

// One vertex, pixel or geometry shader of an effect. It is created from compiled code, or from its source
// text if the device rejects that code. It is immutable once initialised.

#include "engine/utilities/kztypes.h"
#include "engine/graphics/device/kzrefcounted.h"
#include "engine/utilities/kzstring.h"
#include "host/graphics/resources.h"

enum class KZShaderType : u32 { Vertex, Pixel, Geometry };

constexpr u32 cShaderUsesStructuredBuffers = 1;

class KZShader : public KZRefCounted {
public:
    // The name is also the entry point in the source. Bit i of a mask is set if the shader uses the effect's
    // texture parameter or constant buffer i. The code and source need to stay valid only during the call.
    bool Initialize(const KZString& name, const KZString& source, KZShaderType type, const void* code,
                    u32 byteCount, u32 featureFlags, u32 textureParameterMask, u32 constantBufferMask);

    KZShaderType GetType() const { return mType; }
    const KZString& GetName() const { return mName; }
    u32 GetFeatureFlags() const { return mFeatureFlags; }
    u32 GetTextureParameterMask() const { return mTextureParameterMask; }
    u32 GetConstantBufferMask() const { return mConstantBufferMask; }
    const host::graphics::ShaderRef& GetHostShader() const { return mShader; }

private:
    bool Create(const KZString& source, const void* code, u32 byteCount);

    KZShaderType mType = KZShaderType::Vertex;
    KZString mName;
    u32 mFeatureFlags = 0;
    u32 mTextureParameterMask = 0;
    u32 mConstantBufferMask = 0;
    host::graphics::ShaderRef mShader;
};
