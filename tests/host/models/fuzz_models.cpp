// Reads any bytes as a model file and uses whatever comes out of it in every way that the game does.

#include "host/models/models.h"

#include <vector>

using namespace host::models;

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, size_t size) {
    GrannyFile* file = GrannyReadEntireFileFromMemory(size, bytes);
    if (!file) {
        return 0;
    }
    const GrannyFileInfo& info = *GrannyGetFileInfo(file);
    const GrannyModel* model = info.models[0];
    const GrannySkeleton* skeleton = model->skeleton;
    const u32 boneCount = static_cast<u32>(skeleton->bones.size());
    const f32 offset[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    GrannyModelInstance* instance = GrannyInstantiateModel(model);
    GrannyLocalPose* local = GrannyNewLocalPose(boneCount);
    GrannyWorldPose* world = GrannyNewWorldPoseNoComposite(boneCount);
    for (const GrannyAnimation* animation : info.animations) {
        if (GrannyControl* control = GrannyPlayControlledAnimation(0, animation, instance)) {
            GrannySetControlClock(control, animation->duration * 0.4f);
        }
    }
    GrannySampleModelAnimationsAccelerated(instance, boneCount, offset, local, world);
    for (const GrannyMesh* mesh : model->meshes) {
        GrannyMeshBinding* binding = GrannyNewMeshBinding(mesh, skeleton, skeleton);
        const u32 count = GrannyGetMeshBindingBoneCount(binding);
        std::vector<f32> matrices(count * 16);
        GrannyBuildIndexedCompositeBuffer(skeleton, world, GrannyGetMeshBindingToBoneIndices(binding), count,
                                          matrices.data());
        std::vector<std::byte> vertices(GrannyGetMeshVertexCount(mesh) * GrannyPNGBT33332VertexType.size);
        GrannyCopyMeshVertices(mesh, &GrannyPNGBT33332VertexType, vertices.data());
        for (const GrannyTriangleGroup& group : mesh->triangleGroups) {
            if (group.firstTriangle + group.triangleCount > GrannyGetMeshTriangleCount(mesh) ||
                static_cast<size_t>(group.materialIndex) >= mesh->materials.size()) {
                __builtin_trap();
            }
        }
        GrannyFreeMeshBinding(binding);
    }
    GrannyFreeWorldPose(world);
    GrannyFreeLocalPose(local);
    GrannyFreeModelInstance(instance);
    GrannyFreeFile(file);
    return 0;
}
