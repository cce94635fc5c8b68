#pragma once

#include "host/models/gltf.h"
#include "host/models/matrix.h"
#include "host/models/models.h"

#include <map>
#include <memory>
#include <memory_resource>
#include <string>
#include <vector>

namespace host::models {

// One part of a bone's transform over time, interpolated linearly between its keys. A part without keys does
// not move.
struct Curve {
    std::span<const f32> times; // curves with the same times share them
    const Float4* values = nullptr;
};

struct GrannyTransformTrack {
    const char* bone;
    Curve position, orientation, scale;
};

// This exception never leaves the import.
struct Damaged {
    std::string reason;
};

// Converts a parsed but untrusted glTF document into the records of a file. The constructor reads the
// skeleton, which everything read later refers to.
class Import {
public:
    Import(const tinygltf::Model& document, std::pmr::memory_resource& memory);

    std::vector<const GrannyMesh*> ReadMeshes();
    const GrannyAnimation* ReadAnimation(const tinygltf::Animation& animation);

    const char* KeepText(const std::string& text); // returns null for an empty text
    template <class T>
    std::span<const T> Keep(const std::vector<T>& values) {
        T* copy = std::pmr::polymorphic_allocator<T>(&mMemory).allocate(values.size());
        std::uninitialized_copy(values.begin(), values.end(), copy);
        return {copy, values.size()};
    }
    template <class T>
    const T* KeepOne(const T& value) {
        return std::pmr::polymorphic_allocator<>(&mMemory).new_object<T>(value);
    }

    std::vector<GrannyBone> mBones;

private:
    struct Skin {
        std::vector<i32> bones;
        std::vector<Matrix> toModel; // for each joint, from the mesh's own space to model space
    };

    struct MeshData;

    void NameNodes();
    void ReadBones();
    void ReadSkins();
    const GrannyMesh* ReadMesh(const tinygltf::Node& node, i32 bone);
    void ReadPrimitive(const tinygltf::Primitive& primitive, MeshData& mesh);
    const GrannyMesh* KeepMesh(const MeshData& mesh);
    Curve ReadCurve(const tinygltf::AnimationSampler& sampler, u32 components, Float4 (*turn)(Float4));

    // Returns the elements of an accessor as a flat array. Integers are normalised to 0..1 or -1..1 if the
    // document says so. It checks that all elements lie inside the file and are finite.
    std::vector<f32> ReadNumbers(i32 accessor, u32 components);

    const tinygltf::Model& mDocument;
    std::pmr::memory_resource& mMemory;
    std::vector<std::string> mNodeNames;       // unique
    std::vector<const tinygltf::Node*> mNodes; // one for each bone; null for a root that we added
    std::vector<i32> mBoneOfNode;              // -1 for nodes outside the scene
    std::vector<Matrix> mBindPose;             // each bone's bind pose in model space
    std::vector<Skin> mSkins;
    std::map<std::vector<f32>, std::span<const f32>> mTimes;
    size_t mNumbersRead = 0;
};

Matrix ToMatrix(const GrannyTransform& transform);

// Converts from glTF's Y-up axes to our Z-up axes.
inline Float4 TurnUpright(Float4 v) {
    return Float4{v[0], -v[2], v[1], v[3]};
}

} // namespace host::models
