#pragma once

// Stored records. A record is a plain struct with ONE list of its stored members, in stored order:
//
//     struct KZAuraReference : KZSerializable {
//         KZString mAura;
//         f32 mStacks = 0;
//
//         KZ_RECORD(KZAuraReference, KZSerializable, 0, 0x2C696155, mAura, mStacks)
//     };
//
// Writing and reading, access by name, release of owned objects and conversion to text all follow from the
// list. The version and the layout hash open the record's block; blocks with others are skipped. The members
// of a base record follow in a block of their own.
//
// A member may be a number, an enumeration of KZ_ENUM or KZ_FLAGS, KZString, KZVector2, KZVector3,
// KZVector3Int<i32>, KZColor, KZRectInt, KZParticleValue, another record, a KZOwned object, a KZSafePtr, or a
// KZArray of these. Only KZOwned owns its object; a KZSafePtr merely refers to one.

#include "engine/allocator/kzcontainers.h"
#include "engine/fileio/kzserializable.h"
#include "engine/utilities/kzstring.h"

#include <cstddef>
#include <type_traits>

// A pointer to an object that the record owns and DestroyOwnedObjects releases. Two records may come to share
// an object, since files can say so; the first to release it leaves the other one a null pointer.
template <class T>
class KZOwned : public KZSafePtr<T> {
public:
    using KZSafePtr<T>::KZSafePtr;
    using KZSafePtr<T>::operator=;
};

struct KZColor;
class KZParticleValue;
struct KZRectInt;
struct KZVector2;
struct KZVector3;
template <class T>
struct KZVector3Int;

enum class KZStoredForm : u8 {
    Bool,
    U8,
    U16,
    U32,
    U64,
    I8,
    I16,
    I32,
    F32,
    F64,
    String,
    Vector2,
    Vector3,
    Vector3Int,
    Color,
    RectInt,
    ParticleValue,
    Record,
    Pointer, // the object is stored where it is first referenced
    SafePointer,
    Array,
};

// What serialisation and tools must know of a member's C++ type.
struct KZStoredType {
    KZStoredForm mForm;
    bool mKeepsSurplus = false; // an array that reading never shortens
    u32 mSize = 0;              // in memory

    // Enumerations: "Red, Green = 4".
    const char* mEnumerators = nullptr;

    // Pointers. Only objects of the class, or of one derived from it, are accepted.
    u32 mClass = 0;
    KZTypedClass* (*mGetObject)(const void* member) = nullptr;
    void (*mSetObject)(void* member, KZTypedClass* object) = nullptr;

    // Arrays.
    const KZStoredType* mElement = nullptr;
    u32 (*mGetCount)(const void* member) = nullptr;
    void* (*mGetElements)(void* member) = nullptr;
    void (*mResize)(void* member, u32 count) = nullptr;
};

struct KZMember {
    const char* mName;
    u32 mNameHash;
    u32 mOffset;
    const KZStoredType* mType;
};

struct KZRecordType {
    const char* mName;
    u32 mVersion;
    u32 mLayoutHash; // 0 for a plain record
    const KZRecordType* (*mGetBase)();
    const KZMember* mMembers;
    u32 mNumMembers;

    const KZMember* begin() const { return mMembers; }
    const KZMember* end() const { return mMembers + mNumMembers; }
    // Searches only the record's own members, not those of its bases.
    const KZMember* Find(std::string_view name) const;
};

constexpr u32 KZHashName(std::string_view name) {
    u32 hash = 2166136261u;
    for (const char c : name)
        hash = (hash ^ static_cast<u8>(c)) * 16777619u;
    return hash;
}

// KZ_RECORD also registers the class under its own name. KZ_MEMBERS declares only the member list, for nested
// classes.
#define KZ_RECORD(Class, Base, version, layoutHash, ...) \
    KZ_CLASS(Class, Base)                                \
    KZ_MEMBERS(Class, Base, version, layoutHash, __VA_ARGS__)

// An older format, which stores a u32 version followed by the members. Each version added one member at the
// end. Nothing is read from an unknown version.
#define KZ_PLAIN_RECORD(Class, Base, version, ...) KZ_RECORD(Class, Base, version, 0, __VA_ARGS__)

#define KZ_MEMBERS(Class, Base, version, layoutHash, ...)                                       \
    static const KZRecordType* RecordType() {                                                   \
        using Self [[maybe_unused]] = Class;                                                    \
        static constexpr KZMember members[] = {KZ_FOR_EACH(KZ_MEMBER, __VA_ARGS__){}};          \
        static constexpr KZRecordType type{#Class,     version,                                 \
                                           layoutHash, &Base::RecordType,                       \
                                           members,    sizeof members / sizeof members[0] - 1}; \
        return &type;                                                                           \
    }                                                                                           \
    const KZRecordType* GetRecordType() const override {                                        \
        return RecordType();                                                                    \
    }

// The rest of this file implements the member list.

template <class T>
constexpr KZStoredType KZMakeStoredType();
template <class T>
inline constexpr KZStoredType cKZStoredType = KZMakeStoredType<T>();

template <class T>
constexpr KZStoredForm KZGetNumberForm() {
    if constexpr (std::is_same_v<T, bool>)
        return KZStoredForm::Bool;
    else if constexpr (std::is_floating_point_v<T>)
        return sizeof(T) == 4 ? KZStoredForm::F32 : KZStoredForm::F64;
    else if constexpr (std::is_unsigned_v<T>)
        return sizeof(T) == 1   ? KZStoredForm::U8
               : sizeof(T) == 2 ? KZStoredForm::U16
               : sizeof(T) == 4 ? KZStoredForm::U32
                                : KZStoredForm::U64;
    else {
        static_assert(sizeof(T) <= 4, "a type without a stored form");
        return sizeof(T) == 1 ? KZStoredForm::I8 : sizeof(T) == 2 ? KZStoredForm::I16 : KZStoredForm::I32;
    }
}

template <class T>
constexpr KZStoredForm KZGetValueForm() {
    if constexpr (std::is_same_v<T, KZString>)
        return KZStoredForm::String;
    else if constexpr (std::is_same_v<T, KZVector2>)
        return KZStoredForm::Vector2;
    else if constexpr (std::is_same_v<T, KZVector3>)
        return KZStoredForm::Vector3;
    else if constexpr (std::is_same_v<T, KZVector3Int<i32>>)
        return KZStoredForm::Vector3Int;
    else if constexpr (std::is_same_v<T, KZColor>)
        return KZStoredForm::Color;
    else if constexpr (std::is_same_v<T, KZRectInt>)
        return KZStoredForm::RectInt;
    else {
        static_assert(std::is_same_v<T, KZParticleValue>, "a type without a stored form");
        return KZStoredForm::ParticleValue;
    }
}

// When an array of these types is read, existing elements beyond the stored count are kept. All other arrays
// are shortened. This matters when content is reloaded while the game runs.
template <class T>
constexpr bool KZKeepsSurplus = std::is_same_v<T, KZVector2> || std::is_same_v<T, KZVector3>;

template <class T>
struct KZPointee {};
template <class T>
struct KZPointee<T*> {
    using Type = T;
};
template <class T>
struct KZPointee<KZSafePtr<T>> {
    using Type = T;
};
template <class T>
struct KZPointee<KZOwned<T>> {
    using Type = T;
};

template <class T>
constexpr KZStoredType KZMakeStoredType() {
    KZStoredType type{};
    type.mSize = sizeof(T);
    if constexpr (std::is_arithmetic_v<T>) {
        type.mForm = KZGetNumberForm<T>();
    } else if constexpr (std::is_enum_v<T>) {
        type.mForm = KZGetNumberForm<std::underlying_type_t<T>>();
        type.mEnumerators = KZGetEnumerators(T{});
    } else if constexpr (std::is_base_of_v<KZSerializable, T>) {
        type.mForm = KZStoredForm::Record;
    } else if constexpr (requires { typename KZPointee<T>::Type; }) {
        using Object = typename KZPointee<T>::Type;
        type.mForm = std::is_same_v<T, KZSafePtr<Object>> ? KZStoredForm::SafePointer : KZStoredForm::Pointer;
        type.mClass = Object::cTypeHash;
        type.mGetObject = [](const void* member) -> KZTypedClass* { return *static_cast<const T*>(member); };
        type.mSetObject = [](void* member, KZTypedClass* object) {
            *static_cast<T*>(member) = static_cast<Object*>(object);
        };
    } else if constexpr (requires { typename T::allocator_type; }) {
        using Element = typename T::value_type;
        type.mForm = KZStoredForm::Array;
        type.mKeepsSurplus = KZKeepsSurplus<Element>;
        type.mElement = &cKZStoredType<Element>;
        type.mGetCount = [](const void* member) {
            return static_cast<u32>(static_cast<const T*>(member)->size());
        };
        type.mGetElements = [](void* member) -> void* { return static_cast<T*>(member)->data(); };
        type.mResize = [](void* member, u32 count) { static_cast<T*>(member)->resize(count); };
    } else {
        type.mForm = KZGetValueForm<T>();
    }
    return type;
}

#define KZ_MEMBER(name) \
    {#name, KZHashName(#name), offsetof(Self, name), &cKZStoredType<decltype(Self::name)>},

// KZ_FOR_EACH(macro, a, b, c) is macro(a) macro(b) macro(c), for up to 128 arguments. Each rescan is slow to
// compile, so each one takes eight arguments.
#define KZ_FOR_EACH(macro, ...) __VA_OPT__(KZ_REPEAT_16(KZ_EACH_1(macro, __VA_ARGS__)))
#define KZ_EACH_1(macro, first, ...) macro(first) __VA_OPT__(KZ_EACH_2(macro, __VA_ARGS__))
#define KZ_EACH_2(macro, first, ...) macro(first) __VA_OPT__(KZ_EACH_3(macro, __VA_ARGS__))
#define KZ_EACH_3(macro, first, ...) macro(first) __VA_OPT__(KZ_EACH_4(macro, __VA_ARGS__))
#define KZ_EACH_4(macro, first, ...) macro(first) __VA_OPT__(KZ_EACH_5(macro, __VA_ARGS__))
#define KZ_EACH_5(macro, first, ...) macro(first) __VA_OPT__(KZ_EACH_6(macro, __VA_ARGS__))
#define KZ_EACH_6(macro, first, ...) macro(first) __VA_OPT__(KZ_EACH_7(macro, __VA_ARGS__))
#define KZ_EACH_7(macro, first, ...) macro(first) __VA_OPT__(KZ_EACH_8(macro, __VA_ARGS__))
#define KZ_EACH_8(macro, first, ...) macro(first) __VA_OPT__(KZ_EACH_NEXT KZ_NO_ARGUMENTS(macro, __VA_ARGS__))
#define KZ_EACH_NEXT() KZ_EACH_1
#define KZ_NO_ARGUMENTS ()
#define KZ_REPEAT_16(...) KZ_REPEAT_4(KZ_REPEAT_4(KZ_REPEAT_4(KZ_REPEAT_4(__VA_ARGS__))))
#define KZ_REPEAT_4(...) KZ_REPEAT_1(KZ_REPEAT_1(KZ_REPEAT_1(KZ_REPEAT_1(__VA_ARGS__))))
#define KZ_REPEAT_1(...) __VA_ARGS__
