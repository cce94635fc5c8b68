#pragma once

// The data for drawing a model instance description with one effect and one material list: techniques,
// textures and shader parameters. It is built once and shared by all drawables of the description. After
// that, the render thread writes the parameter values, and each submitting thread writes its own batches.

#include "engine/assets/kzassetreference.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/models/kzgrannymodel.h"
#include "engine/graphics/models/kzmodelbatch.h"
#include "engine/threads/kzjobqueue.h"

struct KZMaterialDescription;
struct KZModelInstanceDescription;

// The maximum number of bones that can move one mesh.
constexpr u32 cMaxMeshBones = 40;

// One triangle group of a mesh.
class KZGrannyMeshRenderData {
public:
    struct Technique {
        KZPass mPass;
        i32 mIndex;
    };

    // Without a material the group is drawn with the invalid texture.
    KZGrannyMeshRenderData(const KZGrannyMesh* mesh, u32 group, KZEffect* effect,
                           const KZMaterialDescription* material,
                           const KZModelInstanceDescription& description);
    // The class is move-only, because a copy would point to the original's parameters.
    KZGrannyMeshRenderData(KZGrannyMeshRenderData&&) noexcept = default;

    // Returns the technique attributes that the mesh and its material need.
    KZTechniqueAttributes GetAttributes(bool isInstanced) const;
    // A technique index of -1 is ignored.
    void SetTechnique(KZPass pass, i32 technique, bool isForGlass = false);
    // Adds the item to each of the group's passes. A group without a glass technique is drawn solid.
    void Submit(KZBucketRenderableInfo info, bool isGlass, f32 distance) const;
    bool IsSkinned() const { return mpMesh->IsSkinned(); }

    // Call these on the render thread.
    void ApplyLight(KZGraphicsDeviceContext* context, KZEffect* effect, const KZModelLight& light);
    // Binds the material and the mesh for the draws that follow.
    void Bind(KZGraphicsDeviceContext* context, KZEffect* effect);
    // The matrices are the world matrix of a rigid mesh, the bones of a skinned one, or none for instances.
    void Draw(KZGraphicsDeviceContext* context, KZEffect* effect, u32 passCount, f32 clock,
              std::span<const KZMatrix44> matrices, u32 instanceCount = 0);

private:
    struct Texture {
        KZAssetReference<KZTextureAsset> mAsset;
        KZShaderParameterTexture* mpParameter = nullptr;
    };

    const KZGrannyMesh* mpMesh;
    host::models::GrannyTriangleGroup mGroup;
    KZArray<Technique> mTechniques, mGlassTechniques;
    Texture mTextures[4]; // diffuse, normal and roughness, control mask, glow lookup

    KZShaderParameterBundle mMaterialParameters;
    KZShaderParameterBundle mCopyParameters; // holds the three parameters below
    KZShaderParameterFloat* mpGlobalTime;
    KZShaderParameterMatrix* mpWorldMatrix = nullptr;
    KZShaderParameterMatrixArray* mpBoneMatrices = nullptr;

    KZShaderParameterBundle mLightParameters;
    KZShaderParameterVector3* mpLightDirection;
    KZShaderParameterColor* mpLightColor;
    KZShaderParameterFloat* mpLightIntensity;
    KZShaderParameterFloat* mpMaxLightResolution;
};

struct KZModelRenderMesh {
    KZArray<KZGrannyMeshRenderData> mGroups;
    KZArray<i32> mBones; // the mesh's bones, as indices into the nearest level's skeleton
    bool mFollowsPose = true;
    std::unique_ptr<KZModelBatch>
        mBatches[cMaxJobThreads + 1]; // the first is for callers outside the job threads

    // Returns the batch of the calling thread.
    KZModelBatch& GetBatch(KZEffect* effect);
};

struct KZModelRenderData {
    // Everything that the data depends on, besides the description and the effect.
    struct Key {
        u32 mDrawableClass;
        u32 mMaterialIndex;
        u32 mModelDataVersion;
        KZRenderMode mRenderMode;
        const char* mLightingVariant;

        bool operator==(const Key&) const = default;
    };
    struct Level {
        Level() = default;
        Level(Level&&) noexcept = default;

        f32 mMinSquaredDistance = 0.0f;
        KZAssetReference<KZGrannyModelAsset> mModelAsset;
        KZArray<KZModelRenderMesh> mMeshes;
    };

    // Builds everything except the techniques, which the drawable chooses. After its last owner releases it,
    // the data lives until the end of the frame, because the render thread may still be using it.
    static std::shared_ptr<KZModelRenderData> Create(const Key& key,
                                                     const KZModelInstanceDescription& description,
                                                     const KZAssetReference<KZEffectAsset>& effectAsset);
    KZModelRenderData(const Key& key, const KZModelInstanceDescription& description,
                      const KZAssetReference<KZEffectAsset>& effectAsset);

    bool Serves(const Key& key) const {
        return key == mKey && mEffectAsset && mEffectAsset->GetEffect() == mEffect;
    }
    Level& ChooseLevel(f32 squaredDistance);

    Key mKey;
    KZAssetReference<KZEffectAsset> mEffectAsset;
    KZRef<KZEffect> mEffect;
    const host::models::GrannySkeleton* mpSkeleton = nullptr;
    KZSphere mBounds;
    KZArray<Level> mLevels; // nearest first
};

// Returns the name of the effect asset that a description's mEffectFileName stands for in a render mode.
KZString GetModelEffectName(const KZString& effectFileName, KZRenderMode mode);

struct KZModelRenderCache {
    // Starts loading the description's effect for the render mode if necessary, and returns true if it is
    // loaded.
    bool LoadEffect(const KZModelInstanceDescription& description, KZRenderMode mode);

    KZCriticalSection mLock{"KZModelRenderCache"}; // guards the rest
    KZAssetReference<KZEffectAsset> mEffectAsset;
    std::optional<KZRenderMode> mEffectMode;
    KZArray<std::shared_ptr<KZModelRenderData>> mEntries;
};
