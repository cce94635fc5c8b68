#pragma once

#include "host/types.h"

#include <cstddef>
#include <span>
#include <string>

// Models and animation on the CPU: files, skeletons, meshes, and the poses that result from blending
// animations. Nothing here draws or needs a window, because poses also decide where a tower aims and fires.
//
// Files are binary glTF and are converted to X right, Y forward and Z up. A model therefore has the same
// orientation and units in the game as in Blender. Every node is a bone of the file's single skeleton. Meshes
// are stored in model space, in the skeleton's rest pose.
//
// A matrix is 16 floats in row-major order, for row vectors. The product a * b applies a first, and the last
// row is the translation.
//
// Files are read-only once loaded and may be used by all threads. An instance with its controls, and a pose,
// belong to one thread at a time.

namespace host::models {

// ---- Memory ----

// Makes this layer allocate all its memory through the two functions. If you call it, do so before anything
// else.
void GrannySetAllocator(void* (*allocate)(size_t size, size_t alignment), void (*release)(void* memory));

// ---- What a file holds ----

enum GrannyTransformFlags : u32 {
    GrannyHasPosition = 1,
    GrannyHasOrientation = 2,
    GrannyHasScaleShear = 4,
};

// A part whose flag is not set counts as the identity, whatever its value.
struct GrannyTransform {
    u32 flags = 0;
    f32 position[3] = {0, 0, 0};
    f32 orientation[4] = {0, 0, 0, 1}; // unit quaternion x, y, z, w; positive turns are counter-clockwise
    f32 scaleShear[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
};

struct GrannyBone {
    const char* name;               // unique; an unnamed node is called "#" followed by its number
    i32 parent;                     // parents come before their children; -1 for bone 0, the only root
    GrannyTransform localTransform; // at rest, relative to the parent
    f32 inverseWorld[16];           // transforms mesh vertices into the bone's space
};

struct GrannySkeleton {
    const char* name;
    std::span<const GrannyBone> bones;
};

struct GrannyMaterial {
    const char* name;
};

struct GrannyTriangleGroup {
    i32 materialIndex; // into the mesh's materials
    u32 firstTriangle;
    u32 triangleCount;
};

struct GrannyVertexMember {
    const char* name;
    u32 offset;
    u32 size;
};

struct GrannyVertexType {
    std::span<const GrannyVertexMember> members;
    u32 size;
};

// All members are floats, except the normalised weights and the indices into the mesh's bones, which are four
// bytes each.
extern const GrannyVertexType GrannyPNT332VertexType;       // position, normal, texture coordinates
extern const GrannyVertexType GrannyPNGBT33332VertexType;   // with tangent and binormal after the normal
extern const GrannyVertexType GrannyPWNT3432VertexType;     // position, weights, indices, normal, coordinates
extern const GrannyVertexType GrannyPWNGBT343332VertexType; // with tangent and binormal after the normal

struct GrannyMesh {
    const char* name;
    const GrannyVertexType* vertexType;
    std::span<const std::byte> vertices;
    std::span<const std::byte> indices; // triangles, counter-clockwise from outside
    u32 bytesPerIndex;                  // 2, or 4 above 65,536 vertices
    std::span<const GrannyTriangleGroup> triangleGroups;
    std::span<const GrannyMaterial* const> materials; // null for triangles without a material
    std::span<const i32> bones;                       // the skeleton's bones that move this mesh
};

struct GrannyModel {
    const char* name;
    const GrannySkeleton* skeleton;
    GrannyTransform initialPlacement;
    std::span<const GrannyMesh* const> meshes;
};

struct GrannyTextEvent {
    f32 time;
    const char* text;
};

struct GrannyTransformTrack; // the animation curves of one bone

struct GrannyAnimation {
    const char* name;
    f32 duration;
    std::span<const GrannyTransformTrack> transformTracks;
    std::span<const GrannyTextEvent> textTrack; // sorted by time
};

struct GrannyFileInfo {
    std::span<const GrannySkeleton* const> skeletons;
    std::span<const GrannyModel* const> models;
    std::span<const GrannyAnimation* const> animations;
};

struct GrannyFile {
    u32 sectionCount; // always 1, because embedded images are not kept
    GrannyFileInfo info;
};

// ---- Files ----

// Returns null and sets `reason` if the bytes are not a valid model file. The bytes are not needed after the
// call.
GrannyFile* GrannyReadEntireFileFromMemory(size_t size, const void* bytes, std::string* reason = nullptr);
const GrannyFileInfo* GrannyGetFileInfo(const GrannyFile* file);
void GrannyFreeFileSection(GrannyFile* file, u32 section);
void GrannyFreeFile(GrannyFile* file);

// ---- Meshes ----

u32 GrannyGetMeshVertexCount(const GrannyMesh* mesh);
const void* GrannyGetMeshVertices(const GrannyMesh* mesh);
const GrannyVertexType* GrannyGetMeshVertexType(const GrannyMesh* mesh);
u32 GrannyGetMeshBytesPerIndex(const GrannyMesh* mesh);
u32 GrannyGetMeshIndexCount(const GrannyMesh* mesh);
const void* GrannyGetMeshIndices(const GrannyMesh* mesh);
u32 GrannyGetMeshTriangleCount(const GrannyMesh* mesh);
u32 GrannyGetMeshTriangleGroupCount(const GrannyMesh* mesh);
const GrannyTriangleGroup* GrannyGetMeshTriangleGroups(const GrannyMesh* mesh);
bool GrannyMeshIsRigid(const GrannyMesh* mesh); // true if one bone moves the whole mesh
bool GrannyDataTypesAreEqual(const GrannyVertexType* first, const GrannyVertexType* second);

// Writes the mesh's vertices in another layout. Missing tangents are derived from the normals.
void GrannyCopyMeshVertices(const GrannyMesh* mesh, const GrannyVertexType* type, void* vertices);

// ---- Which bones of a skeleton move a mesh ----

struct GrannyMeshBinding;

// Looks up the mesh's bones, which belong to `from`, by name in `to`. Returns null if one is missing.
GrannyMeshBinding* GrannyNewMeshBinding(const GrannyMesh* mesh, const GrannySkeleton* from,
                                        const GrannySkeleton* to);
u32 GrannyGetMeshBindingBoneCount(const GrannyMeshBinding* binding);
const i32* GrannyGetMeshBindingToBoneIndices(const GrannyMeshBinding* binding);
const GrannySkeleton* GrannyGetMeshBindingToSkeleton(const GrannyMeshBinding* binding);
void GrannyFreeMeshBinding(GrannyMeshBinding* binding);

// ---- Instances and poses ----

struct GrannyModelInstance;
struct GrannyLocalPose; // a transform for each bone, relative to its parent
struct GrannyWorldPose; // a matrix for each bone, with the offset applied

GrannyModelInstance* GrannyInstantiateModel(const GrannyModel* model);
const GrannyModel* GrannyGetSourceModel(const GrannyModelInstance* instance);
void GrannyFreeModelInstance(GrannyModelInstance* instance); // also frees its remaining controls

GrannyLocalPose* GrannyNewLocalPose(u32 boneCount);
u32 GrannyGetLocalPoseBoneCount(const GrannyLocalPose* pose);
GrannyTransform* GrannyGetLocalPoseTransform(GrannyLocalPose* pose, u32 bone); // writable
void GrannyFreeLocalPose(GrannyLocalPose* pose);

GrannyWorldPose* GrannyNewWorldPoseNoComposite(u32 boneCount);
const f32* GrannyGetWorldPose4x4Array(const GrannyWorldPose* pose);
void GrannyFreeWorldPose(GrannyWorldPose* pose);

// ---- Evaluation ----

// Blends the instance's controls by weight. Bones that none of them moves stay in the rest pose.
void GrannySampleModelAnimations(const GrannyModelInstance* instance, u32 firstBone, u32 boneCount,
                                 GrannyLocalPose* local);
void GrannyBuildWorldPose(const GrannySkeleton* skeleton, u32 firstBone, u32 boneCount,
                          const GrannyLocalPose* local, const f32* offset, GrannyWorldPose* world);
// Samples the animations and builds the world pose in one call.
void GrannySampleModelAnimationsAccelerated(const GrannyModelInstance* instance, u32 boneCount,
                                            const f32* offset, GrannyLocalPose* local,
                                            GrannyWorldPose* world);

// Computes the offset that moves the posed bone to the origin. For bone -1, the model's own origin stays
// there.
void GrannyGetAttachmentOffset(const GrannySkeleton* skeleton, i32 bone, const GrannyLocalPose* local,
                               f32* offset);
// Multiplies two affine matrices, applying `first` before `second`. The result may be one of the operands.
void GrannyColumnMatrixMultiply4x3(f32* result, const f32* first, const f32* second);
void GrannyBuildCompositeTransform4x4(const GrannyTransform* transform, f32* matrix);
// Computes the skinning matrix of each listed bone, which moves mesh vertices into the pose.
void GrannyBuildIndexedCompositeBuffer(const GrannySkeleton* skeleton, const GrannyWorldPose* world,
                                       const i32* bones, u32 count, f32* matrices);

// ---- Controls: animations playing on an instance ----

// A control does not advance by itself. Its user sets the clock and the weight.
struct GrannyControl;

// Returns null if the animation moves bones but the model has none of them.
GrannyControl* GrannyPlayControlledAnimation(f32 startClock, const GrannyAnimation* animation,
                                             GrannyModelInstance* instance);
void GrannySetControlWeight(GrannyControl* control, f32 weight);
f32 GrannyGetControlWeight(const GrannyControl* control);
void GrannySetControlClock(GrannyControl* control, f32 clock);
void GrannySetControlLoopCount(GrannyControl* control, u32 loops); // 0 loops for ever; the default is 1
u32 GrannyGetControlLoopCount(const GrannyControl* control);
f32 GrannyGetControlDuration(const GrannyControl* control);     // the length of one loop
f32 GrannyGetControlDurationLeft(const GrannyControl* control); // infinite when it loops for ever
void GrannyFreeControl(GrannyControl* control);

} // namespace host::models
