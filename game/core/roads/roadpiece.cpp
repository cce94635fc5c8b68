#include "game/core/roads/roadpiece.h"

#include "engine/graphics/models/kzgrannymodel.h"
#include "engine/graphics/models/kzmaterialdescription.h"
#include "game/core/blocks/block.h"
#include "game/core/descriptions/roaddescription.h"
#include "game/core/roads/roadedgemesh.h"
#include "game/core/roads/roadpath.h"
#include "game/core/roads/roadsegmentpicker.h"

#include <algorithm>

using namespace host::models;

namespace {

struct LayMode {
    bool mIsRigid = false;
    bool mStaysVertical = false;
    f32 mPivot = 0.0f; // the x at which a rigid mesh takes the road's direction
};

void PlaceVertices(const RoadPiece& piece, std::span<const RoadEdgeVertex> vertices, const LayMode& mode,
                   RoadEdgeMesh* target) {
    for (const RoadEdgeVertex& source : vertices) {
        const KZVector3 position = source.mPosition.Unpack();
        const f32 pivot = mode.mIsRigid ? mode.mPivot : position.x;
        const RoadFrame frame = piece.mPath.Evaluate(pivot * (piece.mLength / cVoxelSize) + piece.mStart);
        const KZVector3 up = mode.mStaysVertical ? KZVector3::cUnitZ : frame.mUp;
        const auto turn = [&](const KZPackedVector3& vector) {
            return vector.x * frame.mForward - vector.y * frame.mSide + vector.z * up;
        };
        target->AddVertex({frame.mPosition + turn(position - KZVector3(pivot, 0, 0)),
                           turn(source.mNormal),
                           turn(source.mTangent),
                           turn(source.mBinormal),
                           {source.mUV[0], source.mUV[1]}});
    }
}

const KZMaterialDescription* FindMaterial(const GrannyMesh& mesh, const KZMaterialListDescription& list) {
    if (mesh.triangleGroups.empty() || list.mMaterials.empty())
        return nullptr;
    const auto index = static_cast<size_t>(mesh.triangleGroups[0].materialIndex);
    if (!KZ_ASSERT(index < mesh.materials.size(), "Bad material index!"))
        return nullptr;
    const GrannyMaterial* bound = mesh.materials[index];
    if (const KZMaterialDescription* material =
            bound && bound->name ? list.FindMaterial(bound->name) : nullptr)
        return material;
    return &*std::ranges::min_element(list.mMaterials, std::less<>(), &KZMaterialDescription::mMaterialName);
}

void LayMesh(const RoadPiece& piece, const GrannyMesh& mesh, const LayMode& mode, RoadEdgeMesh* target) {
    const GrannyVertexType* type = GrannyGetMeshVertexType(&mesh);
    if (!GrannyDataTypesAreEqual(type, &GrannyPNT332VertexType) &&
        !GrannyDataTypesAreEqual(type, &GrannyPNGBT33332VertexType))
        return;
    const auto base = static_cast<u32>(target->GetVertices().size());
    KZArray<RoadEdgeVertex> vertices(GrannyGetMeshVertexCount(&mesh));
    GrannyCopyMeshVertices(&mesh, &GrannyPNGBT33332VertexType, vertices.data());
    PlaceVertices(piece, vertices, mode, target);

    const void* indices = GrannyGetMeshIndices(&mesh);
    const bool isShort = GrannyGetMeshBytesPerIndex(&mesh) == sizeof(u16);
    const auto getIndex = [&](u32 i) {
        return base + (isShort ? static_cast<const u16*>(indices)[i] : static_cast<const u32*>(indices)[i]);
    };
    for (u32 i = 0; i + 2 < GrannyGetMeshIndexCount(&mesh); i += 3)
        target->AddTriangle(getIndex(i), getIndex(i + 1), getIndex(i + 2));
}

} // namespace

void RoadPiece::LayModel(const KZGrannyModel& model, RoadSegmentPicker& picker, RoadEdgeMesh* target) const {
    const KZMaterialListDescription* materials = picker.GetDescription().GetMaterialList();
    for (u32 modelIndex = 0; modelIndex < model.GetModels().size(); ++modelIndex) {
        const auto meshes = model.GetModels()[modelIndex]->meshes;
        for (u32 meshIndex = 0; meshIndex < meshes.size(); ++meshIndex) {
            const GrannyMesh& mesh = *meshes[meshIndex];
            KZString name = mesh.name ? mesh.name : "";
            name.ToLower();
            constexpr std::string_view cChance = "chance";
            if (u32 at; name.Find(cChance, &at)) {
                const long percent = std::strtol(name.GetUtf8Ptr() + at + cChance.size(), nullptr, 10);
                if (!picker.RollChance(static_cast<i32>(std::clamp(percent, 0L, 100L))))
                    continue;
            }
            if (!target->GetMaterial() && materials)
                target->SetMaterial(FindMaterial(mesh, *materials));
            const LayMode mode = {name.Find("rigid"), !name.Find("znormal"),
                                  model.GetMeshBounds(modelIndex, meshIndex).mSphere.mCenter.x};
            LayMesh(*this, mesh, mode, target);
        }
    }
}

void RoadPiece::LayHull(RoadEdgeMesh* target) const {
    static constexpr u8 cTriangles[][3] = {
        {0, 1, 2}, {2, 1, 3}, {2, 3, 5},  {2, 5, 4},   // the top
        {6, 8, 9}, {6, 9, 7}, {9, 8, 10}, {9, 10, 11}, // the bottom
        {1, 7, 9}, {1, 9, 3}, {9, 11, 5}, {9, 5, 3},   // the right side
        {0, 2, 6}, {6, 2, 8}, {8, 2, 10}, {10, 2, 4},  // the left side
    };
    KZArray<RoadEdgeVertex> vertices;
    for (const f32 z : {0.0f, -cVoxelSize}) {
        for (const f32 x : {0.0f, cVoxelSize / 2, cVoxelSize}) {
            for (const f32 y : {cRoadWidth / 2, -cRoadWidth / 2})
                vertices.emplace_back().mPosition = KZVector3(x, y, z);
        }
    }
    PlaceVertices(*this, vertices, {}, target);
    for (const auto& [a, b, c] : cTriangles)
        target->AddTriangle(a, b, c);
    target->ComputeBounds();
}
