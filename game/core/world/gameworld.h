#pragma once

// The level: its blocks, their groups and transformations, the environment, and the grid for ray casts. It also
// spawns mobs and cores, checks the players' tower requests on the authority, and applies the resulting
// broadcasts on every machine. A GameWorldMode owns it.
//
// Only the Update job changes it; parallel slices may call the const functions. In a tool, which has no asset
// manager, the world has no sun, sky, water or terrain objects.

#include "engine/assets/kzassetreference.h"
#include "engine/core/kzgameobject.h"
#include "engine/graphics/kzgraphicssettings.h"
#include "engine/math/kzshapes.h"
#include "engine/messages/kzfogsettings.h"
#include "engine/messages/kzlightsettings.h"
#include "game/core/descriptions/blocktransform.h"
#include "game/core/descriptions/camerasettings.h"

#include <memory>

class AnnotationsDrawable;
class Block;
class BuildableBlock;
struct GameWorldEditorProperties;
class KZDebugPrimitiveDrawable;
class KZDirectionalLightObject;
class KZInstancedGrannyDrawable;
struct KZMessageData_ExecuteBlockGroupAnimationFromBucket;
struct KZMessageData_ExecuteBlockGroupParticleEffect;
struct KZRayPickResult;
class KZTextureAsset;
class PowerCoreHousingBlock;
class RoadBlock;
class SkyBoxDrawable;
class SpawnBlock;
class TerrainObject;
class WaterDrawable;
class WorldGridPartition;

// What becomes of the grid when a block is placed or removed.
enum class BlockChangeMode : u8 {
    Rebuild,
    Insert, // for PlaceBlock: adds just this block
    Remove, // for RemoveBlock: takes out just this block
    Later,  // the caller ends with UpdateWorldBounds or AddToGrid
};

enum RayCastFlags : u32 {
    cRayCast_Blocks = 0x1,
    cRayCast_Water = 0x2,
    cRayCast_Terrain = 0x4,
    cRayCast_Roads = 0x8,
    cRayCast_SelectableOnly = 0x100, // applies to cRayCast_Blocks
};

class GameWorld : public KZGameObject {
public:
    // The name prefix of the second player's spawn points and housings.
    static constexpr const char* cSecondPlayerPrefix = "p2_";

    GameWorld();
    ~GameWorld() override;

    // Blocks (gameworld.cpp).

    // The world takes ownership of the block.
    bool PlaceBlock(Block* block, BlockChangeMode mode = BlockChangeMode::Rebuild);
    // Returns ownership of the block to the caller, and lowers the indices of later blocks. Returns false for another
    // world's block.
    bool RemoveBlock(Block* block, BlockChangeMode mode = BlockChangeMode::Rebuild);
    // The same for many blocks in one pass. The caller ends with UpdateWorldBounds.
    void RemoveBlocks(const KZArray<KZSafePtr<Block>>& blocks);
    void DeleteBlocks(bool dynamicOnly);
    void RebuildBlockLists();
    // Deletes the sun, sky, water, terrain and grid. The world gets no more updates and no more messages.
    void DestroyWorldObjects();

    // Subclasses of the class do not count.
    KZArray<KZSafePtr<Block>> GetBlocksOfType(const KZClassType* type) const;
    // The members of the first group of that name, or every block for "*".
    KZArray<Block*> GetBlocksOfGroup(const KZString& name) const;
    // Appends them in the order of the blocks.
    void GetPowerCoreHousings(KZArray<KZSafePtr<PowerCoreHousingBlock>>* housings) const;
    // All of these return null when there is none.
    SpawnBlock* FindSpawnBlock(const KZString& name) const;
    PowerCoreHousingBlock* FindPowerCoreHousing(const KZString& name) const;
    PowerCoreHousingBlock* FindNearestPowerCoreHousing(const KZVector3& point) const;
    // The housing whose path graph has a route from the node nearest to the point.
    PowerCoreHousingBlock* FindPowerCoreHousingForPosition(const KZVector3& point) const;
    // The first pad whose build position lies within 10 units on every axis.
    BuildableBlock* FindBuildableBlockAt(const KZVector3& position) const;

    // For the editor. A block without the named keyframe goes to its first one.
    void MoveBlocksToTransform(const KZString& name);
    void ResetBlocksToRootKeyframe(bool apply);

    // Two players (gameworldduplication.cpp).

    // Places the second player's copy of every block beside the level. Only the first call does anything.
    void DuplicateLevel();
    // Moves a position from the level to its copy, or back with flip.
    KZVector3 ApplyDuplicateOffset(const KZVector3& position, bool flip) const;

    // The grid (gameworldgrid.cpp).

    // Rebuilds the grid and mWorldBounds.
    void UpdateWorldBounds();
    // The same after these blocks were placed with BlockChangeMode::Later. It is cheap while they fit into the grid.
    void AddToGrid(const KZArray<KZSafePtr<Block>>& blocks);
    // Returns null for a world without blocks.
    const WorldGridPartition* GetWorldGridPartition() const { return mWorldGridPartition.get(); }
    // Shortens the ray to the nearest hit. A block must have one of the BlockAttributeFlags in the mask, unless
    // that is all ones. Unlike the other const functions, this one belongs to the Update job.
    bool RayCast(KZRayPickResult& ray, u32 flags, u32 blockTypeMask = ~0u) const;
    // Whether RayCast would hit a road. It is much faster, but finds the roads as of the world's last update.
    bool IsBlockedByRoads(KZRayPickResult ray) const;
    // The boxes that the block's model would fill at the position.
    static KZBoundingBox GetBlockBounds(const Block& block, const KZVector3& position);
    static KZArray<KZBoundingBox> GetBlockMeshBounds(const Block& block, const KZVector3& position);
    void DrawGridPartitionDebug(KZDebugPrimitiveDrawable* drawable) const;

    // Streams (gameworldfile.cpp). Reading refuses a damaged or implausible level with a log line.

    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;
    // Stores the dynamic blocks and the groups. Reading replaces them and keeps the other blocks.
    virtual bool SerializeCheckpoint(KZSerializeContext* context, KZStream* stream, bool isWriting);
    // Makes every block's mEditorIndex, and the groups, agree with the order of mBlocks.
    void RenumberBlocks();

    // The environment (gameworldenvironment.cpp).

    void SetSkyboxTexture(const KZString& fileName);
    void SetReflectionMapTexture(const KZString& fileName);
    void SetLUTTexture(const KZString& fileName);
    void SetSkyboxOrientation(const KZVector3& orientation);
    void SetSkyboxRotationIncrements(const KZVector3& increments) { mSkyboxRotationIncrements = increments; }
    void SetSkyboxVisible(bool visible);
    void SetWaterSurfaceColor(const KZColor& color) { mWaterSurfaceColor = color; }
    void SetBloomSettings(const KZBloomSettings& settings) { mBloomSettings = settings; }
    void SetAmbientOcclusionSettings(const KZAmbientOcclusionSettings& settings) {
        mAmbientOcclusionSettings = settings;
    }
    void SetTerrainDescriptionName(const KZString& name) { mTerrainDescriptionName = name; }
    void SetBiomeDescriptionName(const KZString& name);
    const KZString& GetSkyboxTexture() const { return mSkyboxTexture; }
    const KZString& GetReflectionMapTexture() const { return mReflectionMapTexture; }
    const KZString& GetLUTTexture() const { return mLUTTexture; }
    const KZString& GetBiomeDescriptionName() const { return mBiomeDescriptionName; }
    bool IsSkyboxVisible() const { return mSkyboxVisible; }
    TerrainObject* GetTerrain() const;
    // The marks on the pads. Null when nothing is drawn.
    AnnotationsDrawable* GetAnnotations() const;
    // The caller owns the new record.
    virtual GameWorldEditorProperties* CreateEditorProperties() const;
    void ApplyEditorProperties(const GameWorldEditorProperties& properties);
    void ApplyEnvironmentToScene();

    void SetUpdateEnabled(bool enabled) { mUpdateEnabled = enabled; }
    void Initialize() override;
    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void Reset() override { DeleteBlocks(false); }
    void Update(f32 deltaTime) override;
    void AsyncUpdate(f32 deltaTime) override;
    bool WantsAsyncUpdate() override { return mUpdateEnabled; }

    // Read these lists freely, but change them through the functions above. They may hold null entries.
    KZArray<KZSafePtr<Block>> mBlocks;
    KZArray<KZSafePtr<BuildableBlock>> mBuildableBlocks;
    KZArray<KZSafePtr<SpawnBlock>> mSpawnBlocks;
    KZArray<KZSafePtr<RoadBlock>> mRoadBlocks;
    KZArray<KZSafePtr<PowerCoreHousingBlock>> mHousingBlocks;
    bool mDirty = false; // The set of blocks has changed since the last update.

    KZArray<BlockGroup> mBlockGroups;
    KZArray<BlockTransformEditorData> mBlockTransformEditorData; // The first entry is the home keyframe's.

    KZBoundingBox mWorldBounds; // the bounds of the blocks' voxels
    KZVector3 mMinCameraExtent, mMaxCameraExtent;
    CameraActionSettings mCameraActionSettings;
    KZVector3 mMapDuplicatePoint;
    bool mUseCustomDuplicatePoint = false;

    // Each update hands these to the renderer.
    KZAmbientLightSettings mAmbientLightSettings;
    KZDirectionalLightSettings mDirectionalLightSettings;
    KZGBufferFogSettings mFogSettings;
    KZBloomSettings mBloomSettings;
    KZAmbientOcclusionSettings mAmbientOcclusionSettings;
    KZVector3 mCurrentSkyboxOrientation, mInitialSkyboxOrientation; // degrees
    KZVector3 mSkyboxRotationIncrements;                            // degrees for each update
    bool mWaterEnabled = false;
    f32 mWaterHeight = -1.0f;
    KZColor mWaterSurfaceColor{0.7f, 0.7f, 0.7f, 1.0f};
    KZString mTerrainDescriptionName;
    KZVector3 mTerrainOffset;
    f32 mTerrainRotation = 0.0f; // degrees

    // Set by the editor.
    bool mIsEditorWorld = false;
    bool mIgnoreBlockTransformsInBounds = false;

private:
    // A block that can move, and the cells that list it.
    struct DynamicBlockEntry {
        KZSafePtr<Block> mBlock;
        KZVector3 mFiledPosition;
        KZArray<KZVector3Int<i32>> mCells;
    };

    // A road block or a road edge.
    struct RoadPart {
        KZBoundingBox mBounds;
        KZSafePtr<KZGameObject> mObject;
    };

    // gameworld.cpp
    static void AssertInFrameJob(const char* operation);
    void AddToBlockLists(Block* block);
    KZHashSet<const Block*> GetDynamicBlocks() const;
    void ExecuteBlockGroupAnimationFromBucket(
        const KZMessageData_ExecuteBlockGroupAnimationFromBucket& request);
    void ExecuteBlockGroupParticleEffect(const KZMessageData_ExecuteBlockGroupParticleEffect& request);
    void AddBlockInstance(const Block& block);

    // Defined in gameworldgrid.cpp.
    KZBoundingBox CreateWorldGridPartition();
    bool BelongsInGrid(const Block& block) const;
    void RemoveFromGrid(const Block& block);
    void DynamicBlockUpdate();
    void UpdateRoadParts();

    // Defined in gameworldfile.cpp.
    bool SerializeFields(KZSerializeContext* context, KZStream* stream, bool isWriting, u32 version);
    bool ReadCheckpointBlocks(KZSerializeContext* context, KZStream* stream, u32 version);
    void FinishReading();
    void DefaultCameraExtents();

    // Defined in gameworldenvironment.cpp.
    void CreateEnvironment();
    void UpdateEnvironment();
    void DestroyEnvironment();

    // Defined in gameworldrequests.cpp.
    void HandleRequestTowerSpawn(KZMessage* message);
    void HandleRequestTowerUpgrade(KZMessage* message);
    void HandleRequestTowerSell(KZMessage* message);
    void HandleRequestFireSpecialWeapon(KZMessage* message);
    void HandleRequestBoostAuraSelect(KZMessage* message);
    void HandleTowerSpawn(KZMessage* message);
    void HandleTowerUpgrade(KZMessage* message);
    void HandleTowerSell(KZMessage* message);
    void HandleBoostAuraSelect(KZMessage* message);

    // Defined in gameworldspawns.cpp.
    void HandleMobSpawn(KZMessage* message);
    KZVector3 FindSpotInCrowd(const KZVector3& place);
    void HandlePowerCoreSpawn(KZMessage* message);

    bool mUpdateEnabled = true;
    bool mIsDuplicated = false;
    KZVector3 mDuplicateOffset; // It is kept because the copy changes the bounds that it came from.

    std::unique_ptr<WorldGridPartition> mWorldGridPartition;
    KZArray<DynamicBlockEntry> mDynamicBlocks;
    std::size_t mDynamicBlockCursor = 0;
    KZArray<RoadPart> mRoadParts;

    // The mobs that have begun at one place in one frame.
    KZVector3 mCrowdPlace;
    u32 mCrowdFrame = 0;
    u32 mCrowdSize = 0;

    bool mInstancingEnabled = false;
    // By material index and block id. The world owns these and the five objects below.
    KZMap<std::pair<u32, u32>, KZSafePtr<KZInstancedGrannyDrawable>> mInstancedBlockDrawables;
    KZSafePtr<KZDirectionalLightObject> mDirectionalLight;
    KZSafePtr<SkyBoxDrawable> mSkyBox;
    KZSafePtr<WaterDrawable> mWater;
    KZSafePtr<AnnotationsDrawable> mAnnotations;
    KZSafePtr<TerrainObject> mTerrain;

    KZString mSkyboxTexture, mReflectionMapTexture, mLUTTexture, mBiomeDescriptionName;
    bool mSkyboxVisible = false;
    KZAssetReference<KZTextureAsset> mSkyboxTextureAsset, mReflectionMapAsset, mLUTAsset;
    KZAssetReference<KZTextureAsset> mWaterNormalMapA, mWaterNormalMapB;

    KZ_CLASS(GameWorld, KZGameObject)
};
