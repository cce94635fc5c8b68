/*
 * Every buffer and node goes through a stateless allocator whose memory category is a template
 * argument, so the category is part of the container's type. Growth calls allocate, which ends in
 * KZNew or KZNewAligned, and deallocate gives the block back under the same category. Two
 * containers that differ only in category are therefore different types and cannot be swapped with
 * each other.
 */
#pragma once

// The standard containers, using the engine's allocator. Each has a default memory category that its owner
// can override:
//     KZArray<u32> handles;
//     KZArray<Tower*, KZAllocationCategory::AI> towers;

#include "engine/allocator/kzalloctoplevel.h"

#include <deque>
#include <functional>
#include <list>
#include <map>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <vector>

template <class T, KZAllocationCategory Category>
class KZStlAllocator {
public:
    using value_type = T;
    // Must be written out, because std::allocator_traits can only rebind a template by itself when
    // its other parameters are types, and Category is a value.
    template <class Other>
    struct rebind {
        using other = KZStlAllocator<Other, Category>;
    };

    KZStlAllocator() = default;
    template <class Other>
    KZStlAllocator(const KZStlAllocator<Other, Category>&) {}

    T* allocate(std::size_t count) {
        // Has to test the same condition as deallocate, since the two kinds of block are freed
        // differently. A T aligned to 32 takes the KZNewAligned path.
        if constexpr (alignof(T) > 16)
            return static_cast<T*>(KZNewAligned(count * sizeof(T), alignof(T), cFlags, cSourceFile, cLine));
        else
            return static_cast<T*>(KZNew(count * sizeof(T), cFlags, cSourceFile, cLine));
    }
    void deallocate(T* block, std::size_t) {
        if constexpr (alignof(T) > 16)
            gpAllocTopLevel->FreeAligned(block, cFlags, cSourceFile, cLine);
        else
            gpAllocTopLevel->Free(block, cFlags, cSourceFile, cLine);
    }
    // Lets a container take over another's buffer when moved, as either allocator can free it.
    bool operator==(const KZStlAllocator&) const { return true; }

private:
    static constexpr u32 cFlags = static_cast<u32>(Category);
    static constexpr const char* cSourceFile = "engine\\utilities\\kzcustomstlclasses";
    static constexpr u32 cLine = 222;
};

template <class T, KZAllocationCategory Category = KZAllocationCategory::STLVector>
using KZArray = std::vector<T, KZStlAllocator<T, Category>>;

template <class T, KZAllocationCategory Category = KZAllocationCategory::STLOther>
using KZList = std::list<T, KZStlAllocator<T, Category>>;

template <class T, KZAllocationCategory Category = KZAllocationCategory::STLOther>
using KZDeque = std::deque<T, KZStlAllocator<T, Category>>;

template <class T, KZAllocationCategory Category = KZAllocationCategory::STLOther>
using KZSet = std::set<T, std::less<T>, KZStlAllocator<T, Category>>;

// The standard requires the allocator's value type to be the map's own, including the const on
// Key.
template <class Key, class Value, KZAllocationCategory Category = KZAllocationCategory::STLMap>
using KZMap = std::map<Key, Value, std::less<Key>, KZStlAllocator<std::pair<const Key, Value>, Category>>;

template <class T, KZAllocationCategory Category = KZAllocationCategory::STLOther>
using KZHashSet = std::unordered_set<T, std::hash<T>, std::equal_to<T>, KZStlAllocator<T, Category>>;

template <class Key, class Value, KZAllocationCategory Category = KZAllocationCategory::STLMap>
using KZHashMap = std::unordered_map<Key, Value, std::hash<Key>, std::equal_to<Key>,
                                     KZStlAllocator<std::pair<const Key, Value>, Category>>;
