#pragma once

// Vectors of two, three and four f32. Each occupies four SIMD lanes and is 16-byte aligned. Arithmetic works
// on all four lanes, and the unused ones stay 0.
//
// The world is Z-up, with +Y forward and +X right. Angles are radians.

#include <bit>
#include <cmath>
#include <compare>
#include <type_traits>

#include "engine/utilities/kztypes.h"

class KZSerializeContext;
class KZStream;

constexpr f32 cDegreesToRadians = 0.017453292f;
constexpr f32 cMaxFloat = 3.4028235e38f;

template <class T>
constexpr T KZClamp(T value, T min, T max) {
    return value < min ? min : value > max ? max : value;
}

// The arithmetic that the three vector types share. V is the derived type. Vectors are multiplied component
// by component.
template <class V>
struct KZVectorArithmetic {
    f32 Dot(const V& other) const {
        const Lanes product = ToLanes(Self()) * ToLanes(other);
        return product[0] + product[1] + product[2] + product[3];
    }
    f32 LengthSquared() const { return Dot(Self()); }
    f32 Length() const { return std::sqrt(LengthSquared()); }
    bool IsNormalized() const { return std::abs(Length() - 1.0f) <= 0.0001f; }

    // Normalize and SetLength leave a zero vector unchanged.
    void Normalize() { SetLength(1.0f); }
    V GetNormalized() const {
        V result = Self();
        result.Normalize();
        return result;
    }
    void SetLength(f32 length) {
        const f32 present = Length();
        if (present > 0.0f)
            Self() = FromLanes(ToLanes(Self()) / present * length);
    }

    V operator-() const { return FromLanes(Lanes{} - ToLanes(Self())); }
    V& operator+=(const V& other) { return Self() = Self() + other; }
    V& operator-=(const V& other) { return Self() = Self() - other; }
    V& operator*=(f32 factor) { return Self() = Self() * factor; }
    V& operator/=(f32 divisor) { return Self() = Self() / divisor; }

    friend V operator+(const V& a, const V& b) { return FromLanes(ToLanes(a) + ToLanes(b)); }
    friend V operator-(const V& a, const V& b) { return FromLanes(ToLanes(a) - ToLanes(b)); }
    friend V operator*(const V& a, const V& b) { return FromLanes(ToLanes(a) * ToLanes(b)); }
    friend V operator*(const V& a, f32 factor) { return FromLanes(ToLanes(a) * factor); }
    friend V operator*(f32 factor, const V& a) { return a * factor; }
    friend V operator/(const V& a, f32 divisor) { return FromLanes(ToLanes(a) / divisor); }

private:
    typedef f32 Lanes __attribute__((vector_size(16)));

    static Lanes ToLanes(const V& vector) { return std::bit_cast<Lanes>(vector); }
    static V FromLanes(Lanes lanes) { return std::bit_cast<V>(lanes); }
    V& Self() { return static_cast<V&>(*this); }
    const V& Self() const { return static_cast<const V&>(*this); }
};

struct alignas(16) KZVector2 : KZVectorArithmetic<KZVector2> {
    f32 x = 0, y = 0;
    f32 mUnused[2] = {};

    constexpr KZVector2() = default;
    constexpr KZVector2(f32 inX, f32 inY) : x(inX), y(inY) {}

    static const KZVector2 cZero, cUnitX, cUnitY;

    constexpr bool operator==(const KZVector2& other) const { return x == other.x && y == other.y; }

    bool Serialize(KZStream* stream, bool isWriting, bool swap);
    // Reads or writes the component "x" or "y". Returns false for any other name.
    bool SerializeMember(KZSerializeContext* context, const char* name, KZStream* stream, bool isWriting);
};

struct alignas(16) KZVector3 : KZVectorArithmetic<KZVector3> {
    f32 x = 0, y = 0, z = 0;
    f32 mUnused = 0;

    constexpr KZVector3() = default;
    constexpr KZVector3(f32 inX, f32 inY, f32 inZ) : x(inX), y(inY), z(inZ) {
        // The check is free wherever the compiler knows the alignment.
        if (!std::is_constant_evaluated() && reinterpret_cast<u64>(this) % 16 != 0)
            KZ_FAIL("KZVector3 needs to be 16 byte aligned (instead of %d)!",
                    static_cast<int>(reinterpret_cast<u64>(this) % 16));
    }

    static const KZVector3 cZero, cUnitX, cUnitY, cUnitZ;

    constexpr KZVector3 Cross(const KZVector3& other) const {
        return {y * other.z - z * other.y, z * other.x - x * other.z, x * other.y - y * other.x};
    }
    constexpr f32 operator[](u32 axis) const { return axis == 0 ? x : axis == 1 ? y : z; }
    constexpr bool operator==(const KZVector3& other) const {
        return x == other.x && y == other.y && z == other.z;
    }

    // Stored as 12 bytes.
    bool Serialize(KZStream* stream, bool isWriting, bool swap);
    bool SerializeMember(KZSerializeContext* context, const char* name, KZStream* stream, bool isWriting);
};

struct alignas(16) KZVector4 : KZVectorArithmetic<KZVector4> {
    f32 x = 0, y = 0, z = 0, w = 0;

    constexpr KZVector4() = default;
    constexpr KZVector4(f32 inX, f32 inY, f32 inZ, f32 inW) : x(inX), y(inY), z(inZ), w(inW) {}
    constexpr KZVector4(const KZVector3& xyz, f32 inW) : x(xyz.x), y(xyz.y), z(xyz.z), w(inW) {}

    static const KZVector4 cZero, cUnitX, cUnitY, cUnitZ, cWhite;

    constexpr KZVector3 GetXYZ() const { return {x, y, z}; }
    constexpr bool operator==(const KZVector4& other) const {
        return x == other.x && y == other.y && z == other.z && w == other.w;
    }
};

inline constexpr KZVector2 KZVector2::cZero{}, KZVector2::cUnitX{1, 0}, KZVector2::cUnitY{0, 1};
inline constexpr KZVector3 KZVector3::cZero{}, KZVector3::cUnitX{1, 0, 0}, KZVector3::cUnitY{0, 1, 0},
    KZVector3::cUnitZ{0, 0, 1};
inline constexpr KZVector4 KZVector4::cZero{}, KZVector4::cUnitX{1, 0, 0, 0}, KZVector4::cUnitY{0, 1, 0, 0},
    KZVector4::cUnitZ{0, 0, 1, 0}, KZVector4::cWhite{1, 1, 1, 1};

// Three integers, such as the coordinates of a grid cell.
template <class T>
struct KZVector3Int {
    T x = 0, y = 0, z = 0;

    // Orders by x, then y, then z.
    constexpr auto operator<=>(const KZVector3Int&) const = default;

    constexpr KZVector3Int operator+(const KZVector3Int& other) const {
        return {x + other.x, y + other.y, z + other.z};
    }
    constexpr KZVector3Int operator-(const KZVector3Int& other) const {
        return {x - other.x, y - other.y, z - other.z};
    }

    bool Serialize(KZStream* stream, bool isWriting, bool swap);
    bool SerializeMember(KZSerializeContext* context, const char* name, KZStream* stream, bool isWriting);
};
