#pragma once

// Checks of pointers that the engine is handed, as thorough as the option `armorlevel` asks for:
// 0 none, 1 null, 2 marks of freed and of uninitialised memory, 3 the object's Validate, 4 the type in casts.

#include "engine/utilities/kzsafeptr.h"

// 0 until the game manager sets it.
extern u32 gArmorLevel;

// Levels 1 and 2. False when the object must not be touched.
bool KZCheckAddress(const void* pointer);

// Reports what is wrong with the object; false when it must not be touched.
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

// The object as a T, or null when it is none.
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
