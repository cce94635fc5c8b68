#pragma once

// Finds the game objects near a point. The owner refills it once a frame; between two fills any number of
// threads may query it.
//     tree.Rebuild(towers);
//     tree.QueryCircle(centre, 120.0f, found);
// Queries append to a list of plain or safe pointers, in a fixed order, and leave out objects that have been
// deleted since the fill. Distances are measured in three dimensions, and their limits are inclusive.
// That takes a safe pointer for each object. The owner of a crowd can save their cost by choosing plain pointers,
// and must then call Remove for each object that is deleted.

#include "engine/core/auras/kzspatialpartition.h"
#include "engine/utilities/kzsafeptr.h"

template <class T, class Pointer = KZSafePtr<T>>
class ObjectQuadTree {
public:
    // Covers a square around the origin. Objects outside it are never found.
    explicit ObjectQuadTree(f32 halfSize = 10000.0f)
        : mPartition({{-halfSize, -halfSize}, {halfSize, halfSize}}, cMaxItems, cMaxDepth) {}

    // Queries see nothing between Clear and Build.
    void Clear() {
        mObjects.clear();
        mEntries.clear();
        Build();
    }
    // A null object is never found, but counts as an insertion.
    void Insert(const Pointer& object, const KZVector3& position) {
        if (object)
            AddEntry(static_cast<u32>(mObjects.size()), position);
        mObjects.emplace_back(object);
    }
    // The index counts the insertions. Nothing happens if the object is not there.
    void Remove(const T* object, u32 index) {
        if (index < mObjects.size() && mObjects[index] == object)
            mObjects[index] = nullptr;
    }
    void Build() { mPartition.Build(mEntries); }

    // Replaces the contents by the objects of the list, at their world positions.
    void Rebuild(const KZArray<KZSafePtr<T>>& objects) {
        mEntries.clear();
        mObjects.resize(objects.size());
        for (u32 i = 0; i < objects.size(); ++i) {
            T* object = objects[i];
            mObjects[i] = object; // This costs nothing where the list has not changed.
            if (object)
                AddEntry(i, object->GetWorldPlacement().mPosition);
        }
        Build();
    }

    template <class List>
    void QueryCircle(const KZVector3& centre, f32 radius, List& out) const {
        QueryRing(centre, 0.0f, radius, out);
    }

    template <class List>
    void QueryRing(const KZVector3& centre, f32 innerRadius, f32 outerRadius, List& out) const {
        ForEachInRadius(centre, outerRadius, [&](T* object, u32 /*index*/, f32 squaredDistance) {
            if (innerRadius <= 0.0f || squaredDistance >= innerRadius * innerRadius)
                out.emplace_back(object);
        });
    }

    // Calls the function with each object, the number of its insertion, and its squared distance.
    template <class Function>
    void ForEachInRadius(const KZVector3& centre, f32 radius, const Function& function) const {
        mPartition.ForEachInRadius(centre, radius, [&](const KZSpatialPartition::Entry& entry) {
            const f32 x = entry.x - centre.x, y = entry.y - centre.y, z = entry.z - centre.z;
            if (T* object = mObjects[entry.mHandle])
                function(object, entry.mHandle, x * x + y * y + z * z);
        });
    }

private:
    static constexpr u32 cMaxItems = 16;
    static constexpr u32 cMaxDepth = 5;

    void AddEntry(u32 index, const KZVector3& position) {
        mEntries.push_back({position.x, position.y, position.z, index});
    }

    KZSpatialPartition mPartition;
    KZArray<KZSpatialPartition::Entry> mEntries; // each holds its own index in place of a handle
    KZArray<Pointer> mObjects;
};
