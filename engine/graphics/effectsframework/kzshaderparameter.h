#pragma once

// One value for an effect, such as a matrix, a colour or a texture. Its owner may change it at any time.
// Apply passes it to the effect just before the draw.

#include "engine/graphics/device/kztexture.h"
#include "engine/math/kzcolor.h"
#include "engine/math/kzmatrix44.h"

class KZEffect;

enum class KZShaderParameterType : u32 {
    Bool = 1,
    Int = 2,
    Float = 3,
    Color = 4,
    Vector2 = 5,
    Vector3 = 6,
    Vector4 = 7,
    Matrix = 8,
    Texture = 9,
    BoolArray = 10,
    IntArray = 11,
    FloatArray = 12,
    VectorArray = 13,
    MatrixArray = 14,
};

class KZShaderParameter {
public:
    KZ_MEMORY(KZShaderParameter);
    virtual ~KZShaderParameter() = default;

    virtual KZShaderParameterType GetType() const = 0;
    virtual KZShaderParameter* Clone() const = 0;
    // Copies the value and id from a parameter of the same class.
    virtual void CopyFrom(const KZShaderParameter& other) = 0;
    virtual void Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const = 0;

    void SetIndex(u32 parameterId) { mIndex = parameterId; }

    u32 mIndex = 0; // the id from KZEffect::FindShaderParameter

protected:
    void ApplyBytes(KZGraphicsDeviceContext* context, KZEffect* effect, const void* data,
                    u32 byteCount) const;
};

// Creates a parameter with its default value. Asserts and returns null for an invalid type.
KZShaderParameter* KZShaderParameterFactory(KZShaderParameterType type);

// Implements the type, cloning and copying for all parameter classes.
template <class Class, KZShaderParameterType Type, class Base = KZShaderParameter>
class KZShaderParameterOf : public Base {
public:
    static constexpr KZShaderParameterType cType = Type;
    KZShaderParameterType GetType() const override { return Type; }
    KZShaderParameter* Clone() const override { return new Class(static_cast<const Class&>(*this)); }
    void CopyFrom(const KZShaderParameter& other) override {
        static_cast<Class&>(*this) = static_cast<const Class&>(other);
    }
};

// A plain value, written as its first ByteCount bytes.
template <class T, KZShaderParameterType Type, u32 ByteCount>
class KZShaderParameterValue : public KZShaderParameterOf<KZShaderParameterValue<T, Type, ByteCount>, Type> {
public:
    void Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const override {
        this->ApplyBytes(context, effect, &mValue, ByteCount);
    }

    T mValue{};
};
using KZShaderParameterInt = KZShaderParameterValue<i32, KZShaderParameterType::Int, 4>;
using KZShaderParameterFloat = KZShaderParameterValue<f32, KZShaderParameterType::Float, 4>;
using KZShaderParameterVector2 = KZShaderParameterValue<KZVector2, KZShaderParameterType::Vector2, 8>;
using KZShaderParameterVector3 = KZShaderParameterValue<KZVector3, KZShaderParameterType::Vector3, 12>;
using KZShaderParameterVector4 = KZShaderParameterValue<KZVector4, KZShaderParameterType::Vector4, 16>;
using KZShaderParameterMatrix = KZShaderParameterValue<KZMatrix44, KZShaderParameterType::Matrix, 64>;

// Shaders see bools as 32 bits.
class KZShaderParameterBool : public KZShaderParameterOf<KZShaderParameterBool, KZShaderParameterType::Bool> {
public:
    void Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const override;

    bool mValue = false;
};

// The colour is converted to linear space for the shader, by raising red, green and blue to the power 2.2.
class KZShaderParameterColor
    : public KZShaderParameterOf<KZShaderParameterColor, KZShaderParameterType::Color> {
public:
    void Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const override;

    KZColor mValue;
};

class KZShaderParameterTexture
    : public KZShaderParameterOf<KZShaderParameterTexture, KZShaderParameterType::Texture> {
public:
    void SetTexture(KZTexture* texture) { mTexture = texture; }
    void Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const override;

    KZRef<KZTexture> mTexture;
};

// An array of values, held as the raw bytes for the shader. If it has no data, nothing is written.
class KZShaderParameterArray : public KZShaderParameter {
public:
    void SetData(const void* data, u32 byteCount);
    void Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const override;

    const u8* GetData() const { return mData.data(); }
    u32 GetDataSize() const { return static_cast<u32>(mData.size()); }

private:
    KZArray<u8, KZAllocationCategory::Graphics> mData;
};
template <KZShaderParameterType Type>
class KZShaderParameterArrayOf
    : public KZShaderParameterOf<KZShaderParameterArrayOf<Type>, Type, KZShaderParameterArray> {};
using KZShaderParameterBoolArray = KZShaderParameterArrayOf<KZShaderParameterType::BoolArray>;
using KZShaderParameterIntArray = KZShaderParameterArrayOf<KZShaderParameterType::IntArray>;
using KZShaderParameterFloatArray = KZShaderParameterArrayOf<KZShaderParameterType::FloatArray>;
using KZShaderParameterVectorArray = KZShaderParameterArrayOf<KZShaderParameterType::VectorArray>;

class KZShaderParameterMatrixArray
    : public KZShaderParameterOf<KZShaderParameterMatrixArray, KZShaderParameterType::MatrixArray,
                                 KZShaderParameterArray> {
public:
    void Apply(KZGraphicsDeviceContext* context, KZEffect* effect) const override;
};
