#pragma once

// Draws the ground of a biome in patches, with up to five textures that the biome's masks blend. It owns the
// heightmap. A patch is built when a camera first sees it, so a program that draws nothing pays only for the
// heightmap.

#include "engine/graphics/kztechniquedrawable.h"
#include "engine/terrainwrapper/biomedescription.h"
#include "engine/terrainwrapper/heightmap.h"
#include "engine/terrainwrapper/maskimage.h"

#include <memory>

class TerrainMesh;

// The blend weights of channels 1 to 4, as the four bytes of each texel, starting at the terrain's near edge.
// Channel 0 gets the remaining weight.
struct TerrainBlend {
    struct Channel {
        bool mIsPresent = false;
        MaskImage mMask; // channels without a mask share the remaining weight
        KZString mMaskName;
    };

    // A mask whose size differs from the first one's is logged, and its channel is left out.
    explicit TerrainBlend(std::span<const Channel, BiomeDescription::cMaxChannels> channels);

    u32 mWidth = 1;
    u32 mHeight = 1;
    KZArray<u8> mTexels = KZArray<u8>(4);
};

class TerrainDrawable : public KZTechniqueDrawable {
public:
    TerrainDrawable();
    ~TerrainDrawable() override;

    // Call it once. Returns false, with a log line, when the biome's heightfield cannot be used.
    bool SetBiome(BiomeDescription* biome);
    const Heightmap& GetHeightmap() const { return mHeightmap; }
    // Places the centre of the terrain.
    void SetTransform(const KZMatrix44& transform) { mTransform = transform; }
    // Makes the next Submit read the masks again.
    void InvalidateBlendTexture() { mBlendTexture = nullptr; }

    bool Submit() override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    void BuildBlendTexture();
    void SetParameters(KZEffect* effect);
    void SubmitPatches(KZEffect* effect);
    // Returns the bounds of the square with that many cells on each side, whose first sample is at x and y.
    KZSphere GetBounds(i32 x, i32 y, i32 cells) const;
    // Returns the levels for TerrainMesh::Draw.
    u32 SelectLevels(i32 patch, bool isForShadows) const;

    KZSafePtr<BiomeDescription> mBiome;
    Heightmap mHeightmap;
    KZMatrix44 mTransform;
    KZArray<std::unique_ptr<TerrainMesh>> mPatches; // row by row; null until seen
    KZRef<KZTexture> mBlendTexture;
    KZRef<KZTexture> mFlatNormalMap;      // for channels that have none
    KZRef<KZGraphicsBuffer> mIndexBuffer; // used by the render thread

    KZ_CLASS(TerrainDrawable, KZDrawable)
};
