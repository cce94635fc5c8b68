/*
 * Describes the vertex layouts as tables of named byte ranges and converts vertices between them
 * by matching those names. It also answers questions about a loaded mesh and finds the mesh's
 * bones in another skeleton. A copy of a mesh's vertices passes through the complete Vertex
 * layout, so that tangents can be made there before the requested layout is filled. A binding
 * belongs to its caller until GrannyFreeMeshBinding and only points to its skeleton.
 */
#include "host/models/vertex.h"

#include "host/models/memory.h"

#include <algorithm>
#include <string_view>
#include <vector>

namespace host::models {
namespace {

// Each row holds a name, a byte offset and a byte size, and the rows leave no gaps. Here the last
// row ends at 24 + 8 = 32, the size given to GrannyPNT332VertexType below.
const GrannyVertexMember cPNT[] = {{"Position", 0, 12}, {"Normal", 12, 12}, {"TextureCoordinates0", 24, 8}};
const GrannyVertexMember cPNGBT[] = {{"Position", 0, 12},
                                     {"Normal", 12, 12},
                                     {"Tangent", 24, 12},
                                     {"Binormal", 36, 12},
                                     {"TextureCoordinates0", 48, 8}};
const GrannyVertexMember cPWNT[] = {{"Position", 0, 12},
                                    {"BoneWeights", 12, 4},
                                    {"BoneIndices", 16, 4},
                                    {"Normal", 20, 12},
                                    {"TextureCoordinates0", 32, 8}};
// The offsets have to match the fields of Vertex, because GrannyCopyMeshVertices fills and reads
// Vertex objects through this table.
const GrannyVertexMember cPWNGBT[] = {
    {"Position", 0, 12}, {"BoneWeights", 12, 4}, {"BoneIndices", 16, 4},        {"Normal", 20, 12},
    {"Tangent", 32, 12}, {"Binormal", 44, 12},   {"TextureCoordinates0", 56, 8}};

const GrannyVertexMember* Find(const GrannyVertexType& type, std::string_view name) {
    const auto member = std::ranges::find(type.members, name, &GrannyVertexMember::name);
    return member == type.members.end() ? nullptr : &*member;
}

} // namespace

const GrannyVertexType GrannyPNT332VertexType = {cPNT, 32};
const GrannyVertexType GrannyPNGBT33332VertexType = {cPNGBT, 56};
const GrannyVertexType GrannyPWNT3432VertexType = {cPWNT, 40};
const GrannyVertexType GrannyPWNGBT343332VertexType = {cPWNGBT, 64};

void MakeTangents(Vertex& vertex) {
    const Float4 normal = Load3(vertex.normal);
    // The helper axis must not be parallel to the normal, or the cross product would vanish. A
    // unit normal close to X gets Y, and the others get X. For the normal (0, 0, 1), X is chosen,
    // which gives the binormal (0, 1, 0) and the tangent (1, 0, 0).
    const Float4 side = std::abs(normal[0]) < 0.7f ? cX : cY;
    const Float4 binormal = Normalise(Cross(normal, side), cY);
    Store3(vertex.binormal, binormal);
    Store3(vertex.tangent, Cross(binormal, normal));
}

void ConvertVertices(const GrannyVertexType& from, const void* source, const GrannyVertexType& to,
                     void* target, size_t count) {
    // With members in the outer loop, each name is looked up once and not for every vertex. From
    // the 32-byte to the 64-byte layout, the normal of vertex 2 moves from byte 2 * 32 + 12 = 76
    // to byte 2 * 64 + 20 = 148.
    for (const GrannyVertexMember& member : to.members) {
        const GrannyVertexMember* given = Find(from, member.name);
        for (size_t i = 0; i < count; ++i) {
            std::byte* place = static_cast<std::byte*>(target) + i * to.size + member.offset;
            if (given) {
                const auto* value = static_cast<const std::byte*>(source) + i * from.size + given->offset;
                // The size comes from the target's member, so members of the same name must be
                // equally large in both layouts.
                std::memcpy(place, value, member.size);
            } else {
                std::memset(place, 0, member.size);
            }
        }
    }
}

u32 GrannyGetMeshVertexCount(const GrannyMesh* mesh) {
    // Both sizes are in bytes, so 320 bytes of 40-byte vertices are 8 vertices.
    return static_cast<u32>(mesh->vertices.size() / mesh->vertexType->size);
}

const void* GrannyGetMeshVertices(const GrannyMesh* mesh) {
    return mesh->vertices.data();
}

const GrannyVertexType* GrannyGetMeshVertexType(const GrannyMesh* mesh) {
    return mesh->vertexType;
}

u32 GrannyGetMeshBytesPerIndex(const GrannyMesh* mesh) {
    return mesh->bytesPerIndex;
}

u32 GrannyGetMeshIndexCount(const GrannyMesh* mesh) {
    return static_cast<u32>(mesh->indices.size() / mesh->bytesPerIndex);
}

const void* GrannyGetMeshIndices(const GrannyMesh* mesh) {
    return mesh->indices.data();
}

u32 GrannyGetMeshTriangleCount(const GrannyMesh* mesh) {
    return GrannyGetMeshIndexCount(mesh) / 3;
}

u32 GrannyGetMeshTriangleGroupCount(const GrannyMesh* mesh) {
    return static_cast<u32>(mesh->triangleGroups.size());
}

const GrannyTriangleGroup* GrannyGetMeshTriangleGroups(const GrannyMesh* mesh) {
    return mesh->triangleGroups.data();
}

bool GrannyMeshIsRigid(const GrannyMesh* mesh) {
    // A mesh without bones does not count as rigid.
    return mesh->bones.size() == 1;
}

bool GrannyDataTypesAreEqual(const GrannyVertexType* first, const GrannyVertexType* second) {
    return first->size == second->size &&
           std::ranges::equal(
               first->members, second->members, [](const GrannyVertexMember& a, const GrannyVertexMember& b) {
                   // Names are compared by their text, because equal layouts may hold different
                   // pointers. The order of the members matters too.
                   return std::string_view(a.name) == b.name && a.offset == b.offset && a.size == b.size;
               });
}

// The target needs room for the mesh's vertex count times type->size bytes.
void GrannyCopyMeshVertices(const GrannyMesh* mesh, const GrannyVertexType* type, void* vertices) {
    std::pmr::vector<Vertex> full(GrannyGetMeshVertexCount(mesh), Memory());
    ConvertVertices(*mesh->vertexType, mesh->vertices.data(), GrannyPWNGBT343332VertexType, full.data(),
                    full.size());
    // The mesh's own layout is asked, because in `full` a missing tangent is already present as
    // zeros. MakeTangents also overwrites the binormal.
    if (!Find(*mesh->vertexType, "Tangent")) {
        std::ranges::for_each(full, MakeTangents);
    }
    ConvertVertices(GrannyPWNGBT343332VertexType, full.data(), *type, vertices, full.size());
}

struct GrannyMeshBinding {
    const GrannySkeleton* skeleton;
    // Entry i stands for the mesh's bone i, so the bone indices stored in the vertices can select
    // from this list unchanged.
    std::pmr::vector<i32> bones{Memory()};
};

GrannyMeshBinding* GrannyNewMeshBinding(const GrannyMesh* mesh, const GrannySkeleton* from,
                                        const GrannySkeleton* to) {
    GrannyMeshBinding* binding = New<GrannyMeshBinding>();
    binding->skeleton = to;
    binding->bones.assign(mesh->bones.begin(), mesh->bones.end());
    // Within one skeleton the mesh's indices are already right, and no names are needed.
    if (from == to) {
        return binding;
    }
    for (i32& bone : binding->bones) {
        const char* name = from->bones[bone].name;
        const auto found = std::ranges::find_if(to->bones, [&](const GrannyBone& other) {
            // Bones without a name match nothing, so a mesh that uses one can only be bound to its
            // own skeleton.
            return name && other.name && !std::strcmp(name, other.name);
        });
        if (found == to->bones.end()) {
            GrannyFreeMeshBinding(binding);
            return nullptr;
        }
        bone = static_cast<i32>(found - to->bones.begin());
    }
    return binding;
}

u32 GrannyGetMeshBindingBoneCount(const GrannyMeshBinding* binding) {
    return static_cast<u32>(binding->bones.size());
}

const i32* GrannyGetMeshBindingToBoneIndices(const GrannyMeshBinding* binding) {
    return binding->bones.data();
}

const GrannySkeleton* GrannyGetMeshBindingToSkeleton(const GrannyMeshBinding* binding) {
    return binding->skeleton;
}

void GrannyFreeMeshBinding(GrannyMeshBinding* binding) {
    Delete(binding);
}

} // namespace host::models
