/*
 * Defines enumerations together with a string of their enumerators, made by the preprocessor from
 * the same list, so the two cannot drift apart.
 */
#pragma once

// Enumerations whose values tools can name:
//     KZ_ENUM(KZPlayBehavior, u8, InOrder, WeightedRandom, NeverTwice = 5);
// KZ_FLAGS is the same for sets of bits, and lets them combine.

#include "engine/utilities/kztypes.h"

// The string is the list as written: the example above gives "InOrder, WeightedRandom, NeverTwice
// = 5", so a reader must handle explicit values. The unnamed parameter only selects the overload
// for the type. The closing static_assert takes the caller's semicolon.
#define KZ_ENUM(Name, Type, ...)                   \
    enum class Name : Type { __VA_ARGS__ };        \
    constexpr const char* KZGetEnumerators(Name) { \
        return #__VA_ARGS__;                       \
    }                                              \
    static_assert(true)

// Bits are not assigned automatically, so the list must give values such as 1, 2 and 4. The casts
// cut results back to Type: for u8, ~1 becomes 254. KZHasAny needs one shared bit, not all of
// them.
#define KZ_FLAGS(Name, Type, ...)                                              \
    KZ_ENUM(Name, Type, __VA_ARGS__);                                          \
    constexpr Name operator|(Name a, Name b) {                                 \
        return static_cast<Name>(static_cast<Type>(a) | static_cast<Type>(b)); \
    }                                                                          \
    constexpr Name operator&(Name a, Name b) {                                 \
        return static_cast<Name>(static_cast<Type>(a) & static_cast<Type>(b)); \
    }                                                                          \
    constexpr Name operator~(Name a) {                                         \
        return static_cast<Name>(~static_cast<Type>(a));                       \
    }                                                                          \
    constexpr bool KZHasAny(Name value, Name flags) {                          \
        return static_cast<Type>(value & flags) != 0;                          \
    }                                                                          \
    static_assert(true)
