#pragma once

// What it takes to draw a model instance description with one effect and one material list: techniques, textures
// and shader parameters. It is built once, and all drawables of the description share it. After that the render thread writes the values of its parameters, and each submitting thread its own batches.

#include "engine/assets/kzassetreference.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/models/kzgrannymodel.h"
#include "engine/graphics/models/kzmodelbatch.h"
#include "engine/threads/kzjobqueue.h"

struct KZMaterialDescription;
struct KZModelInstanceDescription;

// The most bones that can move one mesh.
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
    // A copy would point to the parameters of the original.
    KZGrannyMeshRenderData(KZGrannyMeshRenderData&&) noexcept = default;

    // What the mesh and its material ask of a technique.
    KZTechniqueAttributes GetAttributes(bool isInstanced) const;
    // A technique of -1 is left out.
    void SetTechnique(KZPass pass, i32 technique, bool isForGlass = false);
    // Adds the item to each pass of the group. A group that cannot be glass stays solid.
    void Submit(KZBucketRenderableInfo info, bool isGlass, f32 distance) const;
    bool IsSkinned() const { return mpMesh->IsSkinned(); }

    // On the render thread.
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
    KZShaderParameterBundle mCopyParameters; // the three below
    KZShaderParameterFloat* mpGlobalTime;
    KZShaderParameterMatrix* mpWorldMatrix = nullptr;
    KZShaderParameterMatrixArray* mpBoneMatrices = nullptr;

    KZShaderParameterBundle mLightParameters;
    KZShaderParameterVector3* mpLightDirection;
    KZShaderParameterColor* mpLightColor;
    KZShaderParameterFloat* mpLightIntensity;
};

struct KZModelRenderMesh {
    KZArray<KZGrannyMeshRenderData> mGroups;
    KZArray<i32> mBones; // those that move the mesh, in the skeleton of the nearest level
    bool mFollowsPose = true;
    std::unique_ptr<KZModelBatch>
        mBatches[cMaxJobThreads + 1]; // the first is for a thread that is no job thread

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

    // Builds everything but the techniques, which the drawable chooses. When its last owner has gone, the data lives
    // on until the end of the frame, because the render thread may still be drawing it.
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

struct KZModelRenderCache {
    // Starts to load the description's effect for the render mode if need be, and returns whether it is loaded.
    bool LoadEffect(const KZModelInstanceDescription& description, KZRenderMode mode);

    KZCriticalSection mLock{"KZModelRenderCache"}; // guards the rest
    KZAssetReference<KZEffectAsset> mEffectAsset;
    std::optional<KZRenderMode> mEffectMode;
    KZArray<std::shared_ptr<KZModelRenderData>> mEntries;
};
