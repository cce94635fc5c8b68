#pragma once

// One model file: its models, skeletons and animations, their bounds, and its meshes. It needs no graphics
// device.
//
// A reload changes it in the End Frame job. At all other times, any thread may read it. Data that a reload
// replaces is kept as long as the model lives, so pointers into the file and to meshes stay valid.

#include "engine/graphics/kzgraphicsassets.h"
#include "engine/graphics/models/kzgrannymesh.h"
#include "engine/math/kzrays.h"

#include <memory>
#include <span>

struct KZGrannyBounds {
    KZBoundingBox mBox;
    KZSphere mSphere;
};

class KZGrannyModel {
public:
    KZGrannyModel() = default;
    KZGrannyModel(const KZGrannyModel&) = delete;
    ~KZGrannyModel();

    // Reads a file from memory. The name is used in log lines. A damaged file is logged and changes nothing.
    bool Initialize(const void* bytes, u64 byteCount, const char* fileName);
    // Creates the meshes of the most recently read file.
    bool CreateMeshes(const char* fileName);
    // Returns the number of files that have been read.
    u32 GetVersion() const { return static_cast<u32>(mFiles.size()); }

    // Only models that have meshes are listed.
    std::span<const host::models::GrannyModel* const> GetModels() const { return mModels; }
    std::span<const host::models::GrannySkeleton* const> GetSkeletons() const { return mInfo.skeletons; }
    std::span<const host::models::GrannyAnimation* const> GetAnimations() const { return mInfo.animations; }
    // Returns the first skeleton, or null.
    const host::models::GrannySkeleton* GetSkeleton() const;
    u32 GetMeshCount() const { return static_cast<u32>(mMeshes.size() - mFirstMesh); }
    KZGrannyMesh* GetMesh(u32 index) const { return mMeshes[mFirstMesh + index].get(); }
    const KZMatrix44& GetInitialMatrix() const { return mInitialMatrix; }

    // Bounds are those of the rest pose, in model space.
    const KZBoundingBox& GetBoundingBox() const { return mBounds.mBox; }
    const KZSphere& GetBoundingSphere() const { return mBounds.mSphere; }
    KZGrannyBounds GetMeshBounds(u32 modelIndex, u32 meshIndex) const;

    // Returns the bone's index in its skeleton, or -1.
    i32 FindBone(const char* name, const host::models::GrannySkeleton** skeleton = nullptr) const;
    // Finds an animation by its case-insensitive name. If the file has only one animation, it matches every
    // name.
    const host::models::GrannyAnimation* FindAnimation(const char* name) const;
    void AppendBoneNames(KZArray<KZString>* names) const;

    // Tests a ray in model space against the rest pose: against the triangles when precise, otherwise against
    // the boxes of the meshes.
    bool RayTest(KZRayPickResult& ray, bool precise = true) const;

private:
    void ComputeBounds();

    KZArray<host::models::GrannyFile*> mFiles; // the last one is in use
    host::models::GrannyFileInfo mInfo;
    KZArray<const host::models::GrannyModel*> mModels;
    KZArray<std::unique_ptr<KZGrannyMesh>> mMeshes; // those before mFirstMesh belong to replaced files
    std::size_t mFirstMesh = 0;
    KZMatrix44 mInitialMatrix;
    KZGrannyBounds mBounds;
    KZArray<KZArray<KZGrannyBounds>> mMeshBounds; // indexed by model and mesh
};

// A model or an animation. Unlike other graphics assets, it finishes loading on the job that parses it.
class KZGrannyModelAsset : public KZGraphicsAsset {
public:
    void Load(bool* loadComplete) override;

    // The model stays usable during a reload and after a failed one.
    const KZGrannyModel& GetGrannyModel() const { return mGrannyModel; }

protected:
    bool CreateGraphicsResource() override;

private:
    KZGrannyModel mGrannyModel;

    KZ_CLASS(KZGrannyModelAsset, KZGraphicsAsset)
};

// This is incremented whenever a model, a material list or a model instance description is read. Code that
// caches derived data compares this number first, and checks further only if it has changed.
inline std::atomic<u32> gModelDataVersion = 0;
