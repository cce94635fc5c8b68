#pragma once

#include "host/types.h"

#include <cstring>
#include <memory_resource>
#include <span>
#include <string_view>
#include <utility>

namespace host::models {

// Returns the memory resource that uses the functions given to GrannySetAllocator.
std::pmr::memory_resource* Memory();

template <class T, class... Arguments>
T* New(Arguments&&... arguments) {
    return std::pmr::polymorphic_allocator<>(Memory()).new_object<T>(std::forward<Arguments>(arguments)...);
}

template <class T>
void Delete(T* object) {
    if (object) {
        std::pmr::polymorphic_allocator<>(Memory()).delete_object(object);
    }
}

} // namespace host::models
