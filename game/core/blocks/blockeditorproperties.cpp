// Fills the editor's property records from blocks, and applies them to blocks.

#include "game/core/blocks/blockeditorproperties.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/models/kzmodelinstancedescription.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kzsettingspayloads.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/blocks/lightblock.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/blocks/spawnblock.h"

#include <algorithm>

namespace {

// The angles in degrees that KZMatrix44::SetRotationFromEuler turns into this rotation.
KZVector3 GetEulerDegrees(const KZMatrix44& matrix) {
    const auto& m = matrix.m;
    const f32 x = std::asin(KZClamp(-m[2][1], -1.0f, 1.0f));
    const KZVector3 radians = std::cos(x) > 0.001f
                                  ? KZVector3(x, std::atan2(m[2][0], m[2][2]), std::atan2(m[0][1], m[1][1]))
                                  : KZVector3(x, 0.0f, std::atan2(-m[1][0], m[0][0]));
    return radians * 57.295776f;
}

// Both stay empty without a block or a model.
void GetMaterials(const Block* block, KZArray<KZString>* names, KZString* current) {
    const KZModelInstanceDescription* model = block ? block->GetModelDescription() : nullptr;
    *names = model && !model->mModels.empty() ? model->mModels[0].mMaterialListName : KZArray<KZString>();
    *current =
        block && block->GetMaterialIndex() < names->size() ? (*names)[block->GetMaterialIndex()] : KZString();
}

u32 FindMaterial(const KZArray<KZString>& names, const KZString& name) {
    const auto found = std::ranges::find(names, name);
    return found == names.end() ? 0 : static_cast<u32>(found - names.begin());
}

} // namespace

BlockEditorProperties* Block::CreateEditorProperties(const KZVector3Int<i32>& gridCoordinates) const {
    auto* properties = KZCreate<BlockEditorProperties>();
    FillEditorProperties(properties, gridCoordinates);
    return properties;
}

void Block::FillEditorProperties(BlockEditorProperties* properties,
                                 const KZVector3Int<i32>& gridCoordinates) const {
    properties->AddMessageTarget(this);
    if (mDescription)
        properties->mBlockId = mDescription->mId;
    properties->mBoneNames.clear();
    if (const KZModelInstanceDescription* model = GetModelDescription())
        model->GetBoneNames(&properties->mBoneNames);
    properties->mGridCoordinates = gridCoordinates;
    properties->mTranslation = mParentTransform.GetTranslation();
    properties->mRotation = GetEulerDegrees(mParentTransform);
    properties->mAttachedParticleEffects.clear();
    for (const KZStringPair& effect : mAttachedParticleEffects) {
        BlockParticleEffectEditorProperties& entry = properties->mAttachedParticleEffects.emplace_back();
        entry.mBoneName = effect.mKey;
        entry.mEffectName = effect.mValue;
    }
    if (mEventsDescription)
        KZCopySerializable(mEventsDescription, &properties->mEventsDescription);
    GetMaterials(this, &properties->mMaterialNames, &properties->mMaterial);
    properties->mWalkableOverride = mWalkableOverride;
}

GameObjectEditorProperties* Block::ReadEditorProperties(const KZMessage* message) {
    const auto* payload = KZRead<MessageType::SetGameObjectProperties>(message);
    return payload ? payload->mpGameObjectEditorProperties.Get() : nullptr;
}

void Block::HandleEditorProperties(KZMessage* message) {
    GameObjectEditorProperties* properties = ReadEditorProperties(message);
    if (const auto* sameId = dynamic_cast<MultiBlockSameIdEditorProperties*>(properties))
        SetMaterialIndex(FindMaterial(sameId->mMaterialNames, sameId->mMaterial));
    if (const auto* several = dynamic_cast<MultiBlockEditorProperties*>(properties))
        mWalkableOverride = several->mWalkableOverride;
    if (auto* single = dynamic_cast<BlockEditorProperties*>(properties))
        ApplyEditorProperties(*single);
}

void Block::ApplyEditorProperties(BlockEditorProperties& properties) {
    StopAttachedParticleEffects();
    mAttachedParticleEffects.clear();
    for (const BlockParticleEffectEditorProperties& entry : properties.mAttachedParticleEffects) {
        KZStringPair& effect = mAttachedParticleEffects.emplace_back();
        effect.mKey = entry.mBoneName;
        effect.mValue = entry.mEffectName;
    }
    StartAttachedParticleEffects();

    constexpr f32 cTolerance = 0.001f;
    if ((properties.mTranslation - mParentTransform.GetTranslation()).Length() > cTolerance ||
        (properties.mRotation - GetEulerDegrees(mParentTransform)).Length() > cTolerance) {
        KZPost<MessageType::AddCheckPoint>(GetHandle(), cSubscribers);
        SetModelOffset(properties.mTranslation, properties.mRotation);
    }

    SetEvents(&properties.mEventsDescription);
    SetMaterialIndex(FindMaterial(properties.mMaterialNames, properties.mMaterial));
    mWalkableOverride = properties.mWalkableOverride;
    KZPost<MessageType::SetSelectedBlockVoxelPosition>(GetHandle(), cSubscribers,
                                                       properties.mGridCoordinates);
}

void BuildableBlockEditorProperties::FillFromTarget(const BuildableBlock* block,
                                                    const KZVector3Int<i32>& gridCoordinates) {
    if (!block)
        return;
    block->FillEditorProperties(this, gridCoordinates);
    mPlayerPermissions = static_cast<u32>(block->mPlayerPermissions);
}

void LightBlockEditorProperties::FillFromTarget(const LightBlock* block,
                                                const KZVector3Int<i32>& gridCoordinates) {
    if (!block)
        return;
    block->FillEditorProperties(this, gridCoordinates);
    mLightType = block->mLightType;
    mLightColor = block->mLightColor;
    mLightIntensity = block->mLightIntensity;
    mFalloffRadius = block->mFalloffRadius;
    mFalloffStrength = block->mFalloffStrength;
}

void PowerCoreHousingBlockEditorProperties::FillFromTarget(const PowerCoreHousingBlock* block,
                                                           const KZVector3Int<i32>& gridCoordinates) {
    if (!block)
        return;
    block->FillEditorProperties(this, gridCoordinates);
    mName = block->GetName();
    mMaxCores = block->mMaxCores;
    mInitialCores = block->mInitialCores;
}

void SpawnBlockEditorProperties::FillFromTarget(const SpawnBlock* block,
                                                const KZVector3Int<i32>& gridCoordinates) {
    if (!block)
        return;
    block->FillEditorProperties(this, gridCoordinates);
    mName = block->GetName();
    mIsEntry = block->mIsEntry;
    mIsExit = block->mIsExit;
    mPlayerPermissions = static_cast<u32>(block->mPlayerPermissions);
}

void MultiBlockEditorProperties::FillFromTarget(const KZArray<KZSafePtr<Block>>& blocks) {
    for (const Block* block : blocks)
        AddMessageTarget(block);
    if (!blocks.empty() && blocks[0])
        mWalkableOverride = blocks[0]->mWalkableOverride;
}

void MultiBlockSameIdEditorProperties::FillFromTarget(const KZArray<KZSafePtr<Block>>& blocks) {
    MultiBlockEditorProperties::FillFromTarget(blocks);
    GetMaterials(blocks.empty() ? nullptr : blocks[0].Get(), &mMaterialNames, &mMaterial);
}
