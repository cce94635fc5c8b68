// Reads any bytes as a model file and uses whatever comes out of it in every way that the game does.

#include "host/models/models.h"
#include "tests/fuzzing.h"

using namespace host::models;

namespace {

// A refused input is a normal result and gives false. True means that the file was loaded and used
// to the end.
class Models : public FuzzTarget {
    std::vector<std::string> MakeSeeds() override { return ReadCompiledAssets(".glb", 24 << 10); }
    bool Run(std::string_view bytes) override;
};

bool Models::Run(std::string_view bytes) {
    GrannyFile* file = GrannyReadEntireFileFromMemory(bytes.size(), bytes.data());
    if (!file)
        return false;
    const GrannyFileInfo& info = *GrannyGetFileInfo(file);
    // Taken without a check, so the reader must not accept a file that has no model.
    const GrannyModel* model = info.models[0];
    const GrannySkeleton* skeleton = model->skeleton;
    const u32 boneCount = static_cast<u32>(skeleton->bones.size());
    const f32 offset[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    GrannyModelInstance* instance = GrannyInstantiateModel(model);
    GrannyLocalPose* local = GrannyNewLocalPose(boneCount);
    GrannyWorldPose* world = GrannyNewWorldPoseNoComposite(boneCount);
    for (const GrannyAnimation* animation : info.animations) {
        // All animations play together on one instance. Playing may return null, and such an
        // animation is left out.
        if (GrannyControl* control = GrannyPlayControlledAnimation(0, animation, instance)) {
            // Part of the way through, so that sampling falls between the ends of the animation.
            GrannySetControlClock(control, animation->duration * 0.4f);
        }
    }
    GrannySampleModelAnimationsAccelerated(instance, boneCount, offset, local, world);
    for (const GrannyMesh* mesh : model->meshes) {
        GrannyMeshBinding* binding = GrannyNewMeshBinding(mesh, skeleton, skeleton);
        const u32 count = GrannyGetMeshBindingBoneCount(binding);
        // Sixteen floats for each bone of the binding, which may differ in number from the bones
        // of the skeleton.
        std::vector<f32> matrices(count * 16);
        GrannyBuildIndexedCompositeBuffer(skeleton, world, GrannyGetMeshBindingToBoneIndices(binding), count,
                                          matrices.data());
        // Sized for the layout that is written, not for the mesh's own.
        std::vector<std::byte> vertices(GrannyGetMeshVertexCount(mesh) * GrannyPNGBT33332VertexType.size);
        GrannyCopyMeshVertices(mesh, &GrannyPNGBT33332VertexType, vertices.data());
        for (const GrannyTriangleGroup& group : mesh->triangleGroups) {
            // The cast turns a negative index into a huge one, so a single comparison covers both
            // ends.
            Require(group.firstTriangle + group.triangleCount <= GrannyGetMeshTriangleCount(mesh) &&
                        static_cast<size_t>(group.materialIndex) < mesh->materials.size(),
                    "A group names triangles and a material of its mesh.");
        }
        GrannyFreeMeshBinding(binding);
    }
    // Freed in reverse order of creation. The file must be last, as the model, skeleton and
    // animations belong to it.
    GrannyFreeWorldPose(world);
    GrannyFreeLocalPose(local);
    GrannyFreeModelInstance(instance);
    GrannyFreeFile(file);
    return true;
}

} // namespace

// The texture target defines the same function, so each target needs a program of its own.
std::unique_ptr<FuzzTarget> CreateFuzzTarget() {
    return std::make_unique<Models>();
}
