#pragma once

// Checks for pointers that are passed to the engine. The option `armorlevel` sets how thorough they are.
// Level 0 checks nothing, 1 checks for null, 2 adds the markers of freed and uninitialised memory, 3 calls
// the object's Validate, and 4 checks the type in casts.

#include "engine/utilities/kzsafeptr.h"

// This is 0 until the game manager sets it.
extern u32 gArmorLevel;

// Runs the checks of levels 1 and 2. Returns false if the object must not be accessed.
bool KZCheckAddress(const void* pointer);

// Reports any problem with the object, and returns false if it must not be accessed.
template <class T>
bool KZCheckPointer(T* pointer) {
    if (gArmorLevel == 0)
        return true;
    if (!KZCheckAddress(pointer))
        return false;
    if constexpr (std::is_base_of_v<KZSafePtrType, T>) {
        if (gArmorLevel >= 3) {
            pointer->Validate();
            pointer->OnValidated();
        }
    }
    return true;
}

template <class T>
T* KZCheckPointerValue(T* pointer) {
    KZCheckPointer(pointer);
    return pointer;
}

// Returns the object as a T, or null if it is not one.
template <class T, class From>
auto KZCheckedCast(From* pointer) {
    using Result = std::conditional_t<std::is_const_v<From>, const T, T>;
    Result* result = KZCheckPointer(pointer) ? dynamic_cast<Result*>(pointer) : nullptr;
    KZ_ASSERT(result || !pointer || gArmorLevel < 4, "Invalid object!");
    return result;
}
template <class T, class From>
auto KZCheckedCast(const KZSafePtr<From>& pointer) {
    return KZCheckedCast<T>(pointer.Get());
}
