#pragma once

// Shaders with all that is needed to draw with them: techniques made of passes, each with its shaders, vertex
// layout and render states; constants and textures found by name. Read from a compiled effect file.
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

    // -1 for a name that is none of the standard declarations.
    static i32 GetVertexDeclarationIndex(const KZString& name);

    const KZString& GetName() const { return mName; }

private:
    KZVertexDeclaration* GetVertexDeclaration(u32 index);

    KZString mName;
    KZEffectTechnique* mpTechnique = nullptr;
    KZRef<KZShader> mShaders[3]; // by KZShaderType
    u32 mConstantBufferMask = 0; // what any of the shaders uses
    u32 mTextureParameterMask = 0;
    i32 mVertexDeclarationIndex = -1;
    KZRef<KZRenderStateSet> mRenderStateSet;
    // One for each layout that the pass was drawn with, matched to its vertex shader. Several contexts may
    // record with the pass at once. Each is a reference.
    std::atomic<KZVertexDeclaration*> mVertexDeclarations[cStandardVertexDeclarationCount] = {};
};

class KZEffectTechnique {
public:
    KZ_MEMORY(Graphics);

    bool Read(KZEffect* effect, KZStream* stream, bool swap);

    const KZString& GetName() const { return mName; }
    // One letter for each value in the names of the technique's variants.
    const KZString& GetVariantFormat() const { return mVariantFormat; }
    KZEffect* GetEffect() const { return mpEffect; }
    u32 GetPassCount() const { return static_cast<u32>(mPasses.size()); }
    // Null for an index out of range.
    KZEffectPass* GetPass(u32 index) const { return index < mPasses.size() ? mPasses[index].get() : nullptr; }

private:
    KZString mName;
    KZString mVariantFormat;
    KZEffect* mpEffect = nullptr;
    KZArray<std::unique_ptr<KZEffectPass>> mPasses;
};

// A value in the name of a technique's variant, as its format letter asks for: b, i or s.
class KZVariantValue {
public:
    KZVariantValue(bool value) : mNumber(value) {}
    KZVariantValue(i32 value) : mNumber(value) {}
    KZVariantValue(const char* text) : mpText(text) {}

    // "_true", "_2" or "_text". False when the value is none for that letter.
    bool AppendTo(KZString* name, char letter) const;

private:
    i32 mNumber = 0;
    const char* mpText = nullptr;
};

class KZEffect : public KZRefCounted {
public:
    ~KZEffect() override;

    // Reads a compiled effect from the stream's position. After a failure the techniques that could be read
    // still serve.
    bool Read(const KZString& fileName, KZStream* stream);

    // Links the shaders of every pass, so that no first draw has to. Returns false if any do not link.
    bool LinkShaders(KZGraphicsDeviceContext* immediateContext) const;

    // Drawing, on one context.
    u32 BeginTechnique(KZGraphicsDeviceContext* context, i32 index);
    void BeginPass(KZGraphicsDeviceContext* context, u32 index);
    void EndPass(KZGraphicsDeviceContext* context);
    void EndTechnique(KZGraphicsDeviceContext* context);

    // -1 when there is none; then asserts, or only logs.
    i32 FindTechnique(const char* name, bool assertFound) const;
    // The technique whose name is the base name followed by the values: FindTechniqueVariant("Final", {true,
    // false}) finds "Final_true_false". -1, silently, when there is none.
    i32 FindTechniqueVariant(const char* baseName, std::initializer_list<KZVariantValue> values) const;

    // The id of a constant or a texture; cInvalidShaderParameter when there is none.
    u32 FindShaderParameter(const char* name) const;
    // The context's own object behind an id; null, after an assertion, for an id of the other kind.
    KZEffectConstantBuffer* GetConstantBuffer(KZGraphicsDeviceContext* context, u32 parameterId) const;
    KZEffectTextureParameter* GetTextureParameter(KZGraphicsDeviceContext* context, u32 parameterId) const;
    void SetTexture(KZGraphicsDeviceContext* context, u32 parameterId, KZTexture* texture);

    // The registries through which effects share constant buffers and contexts find their copies. Between the
    // graphics manager's initialisation and its shutdown.
    static void InitializeRegistries();
    static void ShutdownRegistries();
    // A buffer that effects share, with a reference for the caller; null when no effect names it.
    static KZEffectConstantBuffer* FindUniformBuffer(const KZString& name, u32* registryIndex,
                                                     bool assertFound);

    const KZString& GetName() const { return mName; }
    const KZString& GetFileName() const { return mFileName; }
    u16 GetVersion() const { return mVersion; }
    u32 GetTechniqueCount() const { return static_cast<u32>(mTechniques.size()); }
    // Null for one that could not be used.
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
    KZArray<KZRef<KZShader>> mShaders[3]; // by KZShaderType; null where the device could not use one
    KZArray<std::unique_ptr<KZEffectTechnique>> mTechniques;
    KZArray<Shared<KZEffectTextureParameter>> mTextureParameters;
    KZArray<Shared<KZEffectConstantBuffer>> mConstantBuffers;
};
