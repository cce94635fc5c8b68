/*
 * Reads model files from memory and answers questions about their bounds, bones, animations and
 * ray hits. Initialize parses a file, lists its models and computes bounds; CreateMeshes must
 * follow to add the drawable meshes, and the asset's Load calls them in that order. A reload
 * appends to the files and meshes instead of replacing them, and mFirstMesh marks where the
 * current meshes begin. Ray tests narrow down from the whole file to a mesh and then to its
 * triangles or box, shortening the ray at each hit.
 */
#include "engine/graphics/models/kzgrannymodel.h"

#include "engine/utilities/debug/kzlog.h"

#include <algorithm>
#include <cstring>

using namespace host::models;

namespace {

// The runtime's memory counts as Default, because each job thread keeps a pose until it ends. This must be set
// before the runtime allocates anything.
const bool cHasAllocator = [] {
    GrannySetAllocator(
        [](std::size_t size, std::size_t alignment) {
            return gpAllocTopLevel->AllocateAligned(size, std::max<std::size_t>(alignment, 16), 0, __FILE__,
                                                    __LINE__);
        },
        [](void* block) { gpAllocTopLevel->FreeAligned(block, 0, __FILE__, __LINE__); });
    return true;
}();

// Every vertex layout begins with the position.
KZVector3 GetPosition(const GrannyMesh& mesh, std::size_t vertex) {
    // Copied instead of cast, since the byte array promises no alignment for floats.
    f32 position[3];
    std::memcpy(position, &mesh.vertices[vertex * mesh.vertexType->size], sizeof position);
    return {position[0], position[1], position[2]};
}

KZVector3 GetCorner(const GrannyMesh& mesh, std::size_t corner) {
    // Starts at zero because a 16-bit index fills only the first two bytes. In little-endian
    // order, the bytes 34 12 give 0x1234.
    u32 vertex = 0;
    std::memcpy(&vertex, &mesh.indices[corner * mesh.bytesPerIndex], mesh.bytesPerIndex);
    return GetPosition(mesh, vertex);
}

KZGrannyBounds ComputeMeshBounds(const GrannyMesh& mesh) {
    KZGrannyBounds bounds;
    const u32 count = GrannyGetMeshVertexCount(&mesh);
    if (count == 0)
        return bounds;
    for (u32 i = 0; i < count; ++i)
        bounds.mBox.AddPoint(GetPosition(mesh, i));
    // The radius reaches to the farthest vertex, not to the corner of the box. Vertices at 1 and
    // -1 on the x and y axes give a radius of 1, where the corner would give 1.41.
    const KZVector3 center = bounds.mBox.GetCenter();
    f32 squaredRadius = 0.0f;
    for (u32 i = 0; i < count; ++i)
        squaredRadius = std::max(squaredRadius, (GetPosition(mesh, i) - center).LengthSquared());
    bounds.mSphere = {center, std::sqrt(squaredRadius)};
    return bounds;
}

bool HitsSphere(const KZRayPickResult& ray, const KZSphere& sphere) {
    return !sphere.IsEmpty() &&
           RayIntersectsSphere(ray.mOrigin, ray.mDirection, sphere.mCenter, sphere.mRadius, ray.mDistance);
}

// A hit shortens ray.mDistance, which also limits the next test, so the hit that remains is the
// nearest one.
bool TestTriangles(KZRayPickResult& ray, const GrannyMesh& mesh) {
    bool isHit = false;
    for (std::size_t i = 0, count = GrannyGetMeshTriangleCount(&mesh); i < count; ++i) {
        const KZVector3 a = GetCorner(mesh, 3 * i), b = GetCorner(mesh, 3 * i + 1),
                        c = GetCorner(mesh, 3 * i + 2);
        if (RayIntersectsTriangle(ray.mOrigin, ray.mDirection, a, b, c, ray.mDistance, &ray.mDistance,
                                  &ray.mHitPoint)) {
            // The winding decides the side: (0, 0, 0), (1, 0, 0), (0, 1, 0) gives (0, 0, 1).
            ray.mNormal = (b - a).Cross(c - a).GetNormalized();
            isHit = true;
        }
    }
    return isHit;
}

bool TestBox(KZRayPickResult& ray, const KZBoundingBox& box) {
    if (!RayIntersectsBox(ray.mOrigin, ray.mDirection, box.mMin, box.mMax, ray.mDistance, &ray.mDistance))
        return false;
    // The normal keeps its earlier value, because only the triangle test sets it.
    ray.mHitPoint = ray.mOrigin + ray.mDirection * ray.mDistance;
    return true;
}

} // namespace

KZGrannyModel::~KZGrannyModel() {
    // The bindings were made from data in the files, so the meshes must go first. Left to the
    // member destructors, they would go after the files.
    mMeshes.clear();
    std::ranges::for_each(mFiles, GrannyFreeFile);
}

bool KZGrannyModel::Initialize(const void* bytes, u64 byteCount, const char* fileName) {
    std::string reason;
    GrannyFile* file = GrannyReadEntireFileFromMemory(byteCount, bytes, &reason);
    if (!file) {
        KZLogPrintf(KZLogCategory::ArtError, KZLogLevel::Error, "Failed to read the model file %s: %s",
                    fileName, reason.c_str());
        return false;
    }
    mFiles.push_back(file);
    mInfo = *GrannyGetFileInfo(file);
    // Hides the meshes of earlier files. If the first file made 3 meshes and a reload makes 2,
    // mFirstMesh is 3, GetMeshCount returns 5 - 3 = 2 and GetMesh(0) is mMeshes[3].
    mFirstMesh = mMeshes.size();
    mModels.clear();
    std::ranges::copy_if(mInfo.models, std::back_inserter(mModels),
                         [](const GrannyModel* model) { return !model->meshes.empty(); });
    if (!mModels.empty())
        GrannyBuildCompositeTransform4x4(&mModels[0]->initialPlacement, mInitialMatrix.m[0]);
    ComputeBounds();
    ++gModelDataVersion;
    return true;
}

void KZGrannyModel::ComputeBounds() {
    mBounds = {};
    mMeshBounds.clear();
    for (const GrannyModel* model : mModels) {
        // Meshes without vertices get an entry too, which keeps these indices equal to those in
        // model->meshes. CreateMeshes skips such meshes, so the indices of GetMesh can differ.
        KZArray<KZGrannyBounds>& meshes = mMeshBounds.emplace_back();
        for (const GrannyMesh* mesh : model->meshes) {
            const KZGrannyBounds& bounds = meshes.emplace_back(ComputeMeshBounds(*mesh));
            mBounds.mBox.Merge(bounds.mBox);
            mBounds.mSphere.Merge(bounds.mSphere);
        }
    }
}

bool KZGrannyModel::CreateMeshes(const char* fileName) {
    if (!KZ_ASSERT(!mFiles.empty(), "Did you call Initialize first?") ||
        !KZ_ASSERT(GetMeshCount() == 0, "This should be null"))
        return false;
    for (const GrannyModel* model : mModels) {
        for (const GrannyMesh* mesh : model->meshes) {
            if (GrannyGetMeshVertexCount(mesh) > 0)
                mMeshes.emplace_back(new KZGrannyMesh)
                    ->Initialize(mesh, GrannyNewMeshBinding(mesh, model->skeleton, model->skeleton),
                                 fileName);
        }
    }
    return true;
}

const GrannySkeleton* KZGrannyModel::GetSkeleton() const {
    return mInfo.skeletons.empty() ? nullptr : mInfo.skeletons[0];
}

KZGrannyBounds KZGrannyModel::GetMeshBounds(u32 modelIndex, u32 meshIndex) const {
    const bool isValid = modelIndex < mMeshBounds.size() && meshIndex < mMeshBounds[modelIndex].size();
    return KZ_ASSERT(isValid, "iModelIndex out of range") ? mMeshBounds[modelIndex][meshIndex]
                                                          : KZGrannyBounds();
}

// The first skeleton that has the name wins. The index counts only within that skeleton, so
// callers need the second result when a file has several.
i32 KZGrannyModel::FindBone(const char* name, const GrannySkeleton** skeleton) const {
    for (const GrannySkeleton* candidate : mInfo.skeletons) {
        const auto bone = std::ranges::find_if(
            candidate->bones, [&](const GrannyBone& other) { return KZStrCmp(other.name, name) == 0; });
        if (bone == candidate->bones.end())
            continue;
        if (skeleton)
            *skeleton = candidate;
        return static_cast<i32>(bone - candidate->bones.begin());
    }
    if (skeleton)
        *skeleton = nullptr;
    return -1;
}

const GrannyAnimation* KZGrannyModel::FindAnimation(const char* name) const {
    for (const GrannyAnimation* animation : mInfo.animations) {
        // A lone animation is accepted before its name is read.
        if (mInfo.animations.size() == 1 || KZStrCmp(animation->name, name, true) == 0)
            return animation;
    }
    return nullptr;
}

// A bone without a name adds an empty string, so that later names keep their positions.
void KZGrannyModel::AppendBoneNames(KZArray<KZString>* names) const {
    for (const GrannySkeleton* skeleton : mInfo.skeletons)
        for (const GrannyBone& bone : skeleton->bones)
            names->emplace_back(bone.name ? bone.name : "");
}

bool KZGrannyModel::RayTest(KZRayPickResult& ray, bool precise) const {
    if (!HitsSphere(ray, mBounds.mSphere))
        return false;
    bool isHit = false;
    for (std::size_t model = 0; model < mModels.size(); ++model) {
        for (std::size_t mesh = 0; mesh < mMeshBounds[model].size(); ++mesh) {
            const KZGrannyBounds& bounds = mMeshBounds[model][mesh];
            // The |= runs the test even after an earlier hit, because a later mesh may be nearer.
            if (HitsSphere(ray, bounds.mSphere))
                isHit |=
                    precise ? TestTriangles(ray, *mModels[model]->meshes[mesh]) : TestBox(ray, bounds.mBox);
        }
    }
    return isHit;
}

void KZGrannyModelAsset::Load(bool* /*loadComplete*/) {
    // Stops at the first failure. After a failed read the meshes of the earlier file are still
    // current, and CreateMeshes would refuse to run. The stream is dropped either way.
    mLoadSucceeded =
        mStream &&
        mGrannyModel.Initialize(mStream->GetBuffer(), mStream->GetSize(), GetFileName().GetUtf8Ptr()) &&
        CreateGraphicsResource();
    SetStream(nullptr);
}

bool KZGrannyModelAsset::CreateGraphicsResource() {
    return mGrannyModel.CreateMeshes(GetFileName().GetUtf8Ptr());
}
