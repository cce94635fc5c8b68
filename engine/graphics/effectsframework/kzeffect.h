#pragma once

// An effect is a set of shaders with everything needed to draw with them. It is read from a compiled effect
// file. Its techniques consist of passes, each with its shaders, vertex layout and render states. Constants
// and textures are found by name.
//     const i32 technique = effect->FindTechnique("RenderPostProcess", true);
//     const u32 passes = effect->BeginTechnique(context, technique);
//     for (u32 pass = 0; pass < passes; ++pass) {
//         effect->BeginPass(context, pass); // uploads constants, binds everything
//         context->Draw(...);
//         effect->EndPass(context);
//     }
//     effect->EndTechnique(context);
// Values are set through shader parameters (kzshaderparameterbundle.h).

#include "engine/graphics/device/kzgraphicsdevicecontext.h"
#include "engine/graphics/effectsframework/kzeffectconstantbuffer.h"
#include "engine/graphics/effectsframework/kzeffecttextureparameter.h"

#include <initializer_list>

class KZEffect;

constexpr u32 cInvalidShaderParameter = 0xFFFFFFFF;

class KZEffectPass {
public:
    KZ_MEMORY(Graphics);
    ~KZEffectPass();

    bool Read(KZEffectTechnique* technique, KZStream* stream, bool swap);
    void Apply(KZGraphicsDeviceContext* context);
    bool LinkShaders(KZGraphicsDeviceContext* context) const;

    // Returns -1 if the name is not that of a standard declaration.
    static i32 GetVertexDeclarationIndex(const KZString& name);

    const KZString& GetName() const { return mName; }

private:
    KZVertexDeclaration* GetVertexDeclaration(u32 index);

    KZString mName;
    KZEffectTechnique* mpTechnique = nullptr;
    KZRef<KZShader> mShaders[3]; // indexed by KZShaderType
    u32 mConstantBufferMask = 0; // the buffers that any of the shaders uses
    u32 mTextureParameterMask = 0;
    i32 mVertexDeclarationIndex = -1;
    KZRef<KZRenderStateSet> mRenderStateSet;
    // One declaration for each layout that the pass has been drawn with, matched to its vertex shader. The
    // entries are atomic because several contexts may record with the pass at once. The pass holds a
    // reference to each.
    std::atomic<KZVertexDeclaration*> mVertexDeclarations[cStandardVertexDeclarationCount] = {};
};

class KZEffectTechnique {
public:
    KZ_MEMORY(Graphics);

    bool Read(KZEffect* effect, KZStream* stream, bool swap);

    const KZString& GetName() const { return mName; }
    // Returns one format letter for each value in the names of the technique's variants.
    const KZString& GetVariantFormat() const { return mVariantFormat; }
    KZEffect* GetEffect() const { return mpEffect; }
    u32 GetPassCount() const { return static_cast<u32>(mPasses.size()); }
    // Returns null if the index is out of range.
    KZEffectPass* GetPass(u32 index) const { return index < mPasses.size() ? mPasses[index].get() : nullptr; }

private:
    KZString mName;
    KZString mVariantFormat;
    KZEffect* mpEffect = nullptr;
    KZArray<std::unique_ptr<KZEffectPass>> mPasses;
};

// One value in the name of a technique variant. Its format letter is b for a bool, i for an integer or s for
// a string.
class KZVariantValue {
public:
    KZVariantValue(bool value) : mNumber(value) {}
    KZVariantValue(i32 value) : mNumber(value) {}
    KZVariantValue(const char* text) : mpText(text) {}

    // Appends a suffix such as "_true", "_2" or "_text". Returns false if the value does not match the
    // letter.
    bool AppendTo(KZString* name, char letter) const;

private:
    i32 mNumber = 0;
    const char* mpText = nullptr;
};

class KZEffect : public KZRefCounted {
public:
    ~KZEffect() override;

    // Reads a compiled effect from the stream's position. After a failure, the techniques that were read can
    // still be used.
    bool Read(const KZString& fileName, KZStream* stream);

    // Links the shaders of every pass, so that no first draw has to. Returns false if any do not link.
    bool LinkShaders(KZGraphicsDeviceContext* immediateContext) const;

    // Make all four of these drawing calls on the same context.
    u32 BeginTechnique(KZGraphicsDeviceContext* context, i32 index);
    void BeginPass(KZGraphicsDeviceContext* context, u32 index);
    void EndPass(KZGraphicsDeviceContext* context);
    void EndTechnique(KZGraphicsDeviceContext* context);

    // Returns -1 if the technique is not found. That asserts with `assertFound`, and is only logged
    // otherwise.
    i32 FindTechnique(const char* name, bool assertFound) const;
    // Finds the technique whose name is the base name followed by the values. For example,
    // FindTechniqueVariant("Final", {true, false}) finds "Final_true_false". Returns -1 without asserting if
    // there is none.
    i32 FindTechniqueVariant(const char* baseName, std::initializer_list<KZVariantValue> values) const;

    // Returns the id of a constant or a texture, or cInvalidShaderParameter if there is none.
    u32 FindShaderParameter(const char* name) const;
    // These return the context's own copy of the object with that id. They assert and return null if the id
    // is of the other kind.
    KZEffectConstantBuffer* GetConstantBuffer(KZGraphicsDeviceContext* context, u32 parameterId) const;
    KZEffectTextureParameter* GetTextureParameter(KZGraphicsDeviceContext* context, u32 parameterId) const;
    void SetTexture(KZGraphicsDeviceContext* context, u32 parameterId, KZTexture* texture);

    // The registries let effects share constant buffers and let contexts find their copies. They exist from
    // the graphics manager's initialisation to its shutdown.
    static void InitializeRegistries();
    static void ShutdownRegistries();
    // Returns a shared buffer with a reference for the caller, or null if no effect declares it.
    static KZEffectConstantBuffer* FindUniformBuffer(const KZString& name, u32* registryIndex,
                                                     bool assertFound);

    const KZString& GetName() const { return mName; }
    const KZString& GetFileName() const { return mFileName; }
    u16 GetVersion() const { return mVersion; }
    u32 GetTechniqueCount() const { return static_cast<u32>(mTechniques.size()); }
    // Returns null for a technique that could not be used.
    KZEffectTechnique* GetTechnique(u32 index) const { return mTechniques[index].get(); }

private:
    friend class KZEffectPass;
    template <class T>
    struct Shared {
        KZRef<T> mObject;
        u32 mRegistryIndex;
    };

    bool ReadShaders(KZShaderType type, KZStream* stream, bool swap);
    bool ReadTechniques(KZStream* stream, bool swap);
    bool ReadTextureParameters(KZStream* stream, bool swap);
    bool ReadConstantBuffers(KZStream* stream, bool swap);
    KZShader* GetShader(KZShaderType type, u32 index) const;

    KZString mName;
    KZString mFileName;
    u16 mVersion = 0;
    // Indexed by KZShaderType. An entry is null if the device rejected the shader.
    KZArray<KZRef<KZShader>> mShaders[3];
    KZArray<std::unique_ptr<KZEffectTechnique>> mTechniques;
    KZArray<Shared<KZEffectTextureParameter>> mTextureParameters;
    KZArray<Shared<KZEffectConstantBuffer>> mConstantBuffers;
};
