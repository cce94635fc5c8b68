#pragma once

// What the level editor shows and changes of blocks, roads and selections of them.

#include "engine/core/gameobjecteditorproperties.h"
#include "engine/fileio/kzrecord.h"
#include "engine/math/kzcolor.h"
#include "game/core/descriptions/blockdescription.h"
#include "game/core/descriptions/missionscript.h"

class Block;
class BuildableBlock;
class LightBlock;
class PowerCoreHousingBlock;
class RoadBlock;
class SpawnBlock;

// It adds no members, so its stored form is that of the base class.
struct RoadEdgeEditorProperties : GameObjectEditorProperties {
    void FillFromTarget(const KZMessageTarget* edge) { AddMessageTarget(edge); }

    KZ_CLASS(RoadEdgeEditorProperties, GameObjectEditorProperties)
};

struct BlockParticleEffectEditorProperties : KZSerializable {
    KZString mBoneName;
    KZString mEffectName;

    KZ_RECORD(BlockParticleEffectEditorProperties, KZSerializable, 0, 0xE3A136A2, mBoneName, mEffectName)
};

struct BlockEditorProperties : GameObjectEditorProperties {
    KZArray<BlockParticleEffectEditorProperties> mAttachedParticleEffects;
    u32 mBlockId = 0;
    KZArray<KZString> mBoneNames;
    EventsDescription mEventsDescription;
    KZVector3Int<i32> mGridCoordinates;
    KZString mMaterial; // one of mMaterialNames
    KZArray<KZString> mMaterialNames;
    KZVector3 mRotation;
    KZVector3 mTranslation;
    WalkableOverride mWalkableOverride{};

    KZ_RECORD(BlockEditorProperties, GameObjectEditorProperties, 0, 0x211B4E50, mAttachedParticleEffects,
              mBlockId, mBoneNames, mEventsDescription, mGridCoordinates, mMaterial, mMaterialNames,
              mRotation, mTranslation, mWalkableOverride)
};

struct BuildableBlockEditorProperties : BlockEditorProperties {
    u32 mPlayerPermissions = 0; // one bit per player who may build here

    void FillFromTarget(const BuildableBlock* block, const KZVector3Int<i32>& gridCoordinates);

    KZ_RECORD(BuildableBlockEditorProperties, BlockEditorProperties, 0, 0xA88223A9, mPlayerPermissions)
};

struct LightBlockEditorProperties : BlockEditorProperties {
    f32 mFalloffRadius = 0.0f;
    f32 mFalloffStrength = 0.0f;
    KZColor mLightColor;
    f32 mLightIntensity = 0.0f;
    LightType mLightType{};

    void FillFromTarget(const LightBlock* block, const KZVector3Int<i32>& gridCoordinates);

    KZ_RECORD(LightBlockEditorProperties, BlockEditorProperties, 0, 0xED6CA4EA, mFalloffRadius,
              mFalloffStrength, mLightColor, mLightIntensity, mLightType)
};

struct PowerCoreHousingBlockEditorProperties : BlockEditorProperties {
    u16 mInitialCores = 0;
    u16 mMaxCores = 0;
    KZString mName;

    void FillFromTarget(const PowerCoreHousingBlock* block, const KZVector3Int<i32>& gridCoordinates);

    KZ_RECORD(PowerCoreHousingBlockEditorProperties, BlockEditorProperties, 0, 0x32FC50FD, mInitialCores,
              mMaxCores, mName)
};

struct RoadBlockEditorProperties : BlockEditorProperties {
    f32 mFilletDistance = 1.0f;
    KZString mRoadDescriptionName;

    void FillFromTarget(const RoadBlock* block, const KZVector3Int<i32>& gridCoordinates);

    KZ_RECORD(RoadBlockEditorProperties, BlockEditorProperties, 0, 0x7C9E1A1F, mFilletDistance,
              mRoadDescriptionName)
};

struct SpawnBlockEditorProperties : BlockEditorProperties {
    bool mIsEntry = true;
    bool mIsExit = true;
    KZString mName;
    u32 mPlayerPermissions = 0; // one bit per player

    void FillFromTarget(const SpawnBlock* block, const KZVector3Int<i32>& gridCoordinates);

    KZ_RECORD(SpawnBlockEditorProperties, BlockEditorProperties, 0, 0xC106DC9D, mIsEntry, mIsExit, mName,
              mPlayerPermissions)
};

struct MultiBlockEditorProperties : GameObjectEditorProperties {
    WalkableOverride mWalkableOverride{};

    virtual void FillFromTarget(const KZArray<KZSafePtr<Block>>& blocks);

    KZ_RECORD(MultiBlockEditorProperties, GameObjectEditorProperties, 0, 0x753D387A, mWalkableOverride)
};

struct MultiBlockSameIdEditorProperties : MultiBlockEditorProperties {
    KZString mMaterial;
    KZArray<KZString> mMaterialNames;

    void FillFromTarget(const KZArray<KZSafePtr<Block>>& blocks) override;

    KZ_RECORD(MultiBlockSameIdEditorProperties, MultiBlockEditorProperties, 0, 0x15286FEE, mMaterial,
              mMaterialNames)
};
