#pragma once

// A named vertex layout. Stream 0 holds per-vertex data and stream 1 per-instance data. The elements of each
// stream are packed in order.

#include "engine/utilities/kztypes.h"
#include "engine/graphics/device/kzrefcounted.h"
#include "engine/utilities/kzcriticalsection.h"
#include "engine/utilities/kzstring.h"
#include "host/graphics/resources.h"

enum class KZVertexUsage : u32 {
    Position,
    Normal,
    BlendWeight,
    BlendIndices0,
    BlendIndices1,
    BlendIndices2,
    BlendIndices3,
    Color0,
    Color1,
    Color2,
    Color3,
    TexCoord0,
    TexCoord1,
    TexCoord2,
    TexCoord3,
    TessFactor,
    PointSize,
    Tangent,
    Binormal,
};

enum class KZVertexType : u32 {
    Float,
    Half,
    UnsignedByte,
    NormalizedByte,
    ColorByte, // blue, green, red, alpha
    Other32,   // not supported by any graphics device
    UnsignedInt,
};

struct KZVertexElement {
    u32 mStream;
    KZVertexUsage mUsage;
    KZVertexType mType;
    u32 mCount; // the number of components; 0 ends the list
};

// The layouts that the renderer and effect files know, by index and by name.
struct KZStandardVertexDeclaration {
    const char* mName;
    KZVertexElement mElements[10];
};
constexpr u32 cStandardVertexDeclarationCount = 21;
extern const KZStandardVertexDeclaration cStandardVertexDeclarations[cStandardVertexDeclarationCount];

class KZVertexDeclaration : public KZRefCounted {
public:
    bool Create(const KZVertexElement* elements, const KZString& name);

    // Returns the total size in bytes of the elements of both streams.
    u32 GetVertexSize() const { return mVertexSize; }
    const KZString& GetName() const { return mName; }
    const std::vector<host::graphics::InputElement>& GetElements() const { return mElements; }

    // Creates the layout for the first vertex shader that the declaration is used with. Later calls do
    // nothing. It is thread-safe.
    void CreateInputLayout(const host::graphics::ShaderRef& vertexShader, const KZString& shaderName);
    const host::graphics::InputLayoutRef& GetInputLayout() const { return mLayout; }

private:
    KZCriticalSection mLock{"KZVertexDeclaration"};
    KZString mName;
    u32 mVertexSize = 0;
    std::vector<host::graphics::InputElement> mElements;
    host::graphics::InputLayoutRef mLayout;
};
