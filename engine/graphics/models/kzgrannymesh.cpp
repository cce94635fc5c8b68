/*
 * Turns a mesh read by the Granny runtime into something drawable: it picks the rigid or the
 * skinned layout, converts the vertices if they differ from it, and copies them and the indices
 * into device buffers. The mesh data stays with its file, while the binding belongs to this object
 * and is freed with it. A buffer that fails to initialize is left null.
 */
#include "engine/graphics/models/kzgrannymesh.h"

#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/utilities/debug/kzlog.h"

using namespace host::models;

namespace {

KZRef<KZGraphicsBuffer> CreateBuffer(KZGraphicsBufferKind kind, std::span<const std::byte> bytes,
                                     u32 itemSize, const char* name) {
    auto buffer = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
    const bool ok = buffer->Initialize(kind, static_cast<u32>(bytes.size()), itemSize, bytes.data(), name);
    return ok ? buffer : nullptr;
}

} // namespace

KZGrannyMesh::~KZGrannyMesh() {
    GrannyFreeMeshBinding(mpBinding);
}

void KZGrannyMesh::Initialize(const GrannyMesh* mesh, GrannyMeshBinding* binding, const char* fileName) {
    KZ_ASSERT(!mpMesh, "mesh has already been set!");
    mpMesh = mesh;
    mpBinding = binding;
    const bool isRigid = GrannyMeshIsRigid(mesh);
    mVertexLayoutId = isRigid ? cRigidLayout : cSkinnedLayout;
    // Another size is only logged. The index buffer below takes its item size from the mesh.
    if (GrannyGetMeshBytesPerIndex(mesh) != 2)
        KZLogPrintf(KZLogCategory::ArtError, KZLogLevel::Error,
                    "You must only use 16 bits for your vertex buffer indices");

    // A mesh without texture coordinates has no tangents either, and the shaders need both.
    const GrannyVertexType& type = isRigid ? GrannyPNGBT33332VertexType : GrannyPWNGBT343332VertexType;
    std::span<const std::byte> vertices = mesh->vertices;
    // Declared out here because vertices may point into it until the vertex buffer has been
    // created.
    KZArray<std::byte> converted;
    if (!GrannyDataTypesAreEqual(mesh->vertexType, &type)) {
        const char* name = mesh->name ? mesh->name : "";
        if (isRigid)
            KZLogPrintf(KZLogCategory::ArtError, KZLogLevel::Warning,
                        "Please change the Granny export format of %s in %s to GrannyPNGBT33332VertexType "
                        "(currently %s).",
                        name, fileName, mesh->vertexType->members[0].name);
        else
            KZLogPrintf(KZLogCategory::ArtError, KZLogLevel::Warning,
                        "%s in %s is missing normals map data. Export with GrannyPWNGBT343332VertexType or "
                        "normal maps (and maybe more) will not work!",
                        name, fileName);
        // The count is widened before the multiplication, so that a large mesh does not overflow
        // 32 bits.
        converted.resize(std::size_t{GrannyGetMeshVertexCount(mesh)} * type.size);
        GrannyCopyMeshVertices(mesh, &type, converted.data());
        vertices = converted;
    }

    // Without a usable device, or for a mesh without indices, the object still has its mesh,
    // binding and layout for code that does not draw.
    if (!gpGraphicsDevice || !gpGraphicsDevice->IsReady() || mesh->indices.empty())
        return;
    mIndexBuffer = CreateBuffer(KZGraphicsBufferKind::Index, mesh->indices, mesh->bytesPerIndex, "GrannyIB");
    mVertexBuffer = CreateBuffer(KZGraphicsBufferKind::Vertex, vertices, type.size,
                                 isRigid ? "GrannyPngbt33332" : "GrannyPwngbt343332");
}
