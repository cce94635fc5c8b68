#include "game/core/blocks/block.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzvisualcomponent.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/graphics/models/kzgrannymodel.h"
#include "engine/math/kzrays.h"
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/descriptions/missionscript.h"
#include "game/core/missions/eventssystem.h"

namespace {

void Rotate(KZPlacement& placement, const KZMatrix44& rotation) {
    placement.SetOrientation(rotation.TransformCoord(placement.mForward),
                             rotation.TransformCoord(placement.mUp));
}

} // namespace

bool IsEditorModeSelected() {
    return gpGameManager && gpGameManager->GetModeId() == KZApplicationModeId::Editor;
}

Block::Block() = default;

Block::~Block() {
    Block::Reset();
}

void Block::Reset() {
    RemoveAttachedEffects(true);
    mDescription = nullptr;
    mMidAsset.Release();
    mAnimationIndex = -1;
    mTransformActive = false;
    mTransformElapsed = mTransformDuration = 0.0f;
    mTransformIndex = -1;
    mTransforms.clear();
    mMaterialIndex = 0;
    gpObjectManager->AddToDeleteList(std::exchange(mEventsSystem, nullptr));
    gpObjectManager->AddToDeleteList(std::exchange(mEventsDescription, nullptr));
}

bool Block::InitializeBlock(BlockDescription* description) {
    if (!KZ_ASSERT(description, "Null block description passed to InitializeBlock"))
        return false;
    if (mDescription) {
        KZLogPrintf(KZLogCategory::BlockContent, KZLogLevel::Error,
                    "Block has already been loaded.  Reloads not allowed.");
        return false;
    }
    mDescription = description;
    if (!gpAssetManager) // Tools work without models.
        return true;

    mMidAsset.Find(description->mBlockMidAssetName);
    const KZModelInstanceDescription* model = GetModelDescription();
    if (!model) {
        KZLogPrintf(KZLogCategory::BlockContent, KZLogLevel::Error,
                    "Failed to load MID asset \"%s\" for block id \"%d\".",
                    description->mBlockMidAssetName.GetUtf8Ptr(), description->mId);
        return false;
    }
    mDrawable = KZCreate<KZGrannyDrawable>();
    mDrawable->SetModelInstanceDescription(model, this);
    SetMaterialIndex(mMaterialIndex);
    AddComponent<KZGrannyVisualComponent>()->SetModel(mDrawable);
    if (description->mIsEditorOnlyMid && !IsEditorModeSelected())
        mDrawable->SetEnabled(false);
    StartLoad();
    return true;
}

bool Block::InitializeAs(BlockDescription* description, BlockAttributeFlags flag, const char* kind) {
    if (description && !KZHasAny(description->mAttributeFlags, flag)) {
        KZLogPrintf(
            KZLogCategory::BlockContent, KZLogLevel::Error,
            "A %s cannot be of the type \"%s\", which is not flagged as a %s block.", GetClassType()->mName,
            gBlockContent ? gBlockContent->GetBlockAssetName(description->mId).GetUtf8Ptr() : "", kind);
        return false;
    }
    if (Block::InitializeBlock(description))
        return true;
    KZLogPrintf(KZLogCategory::BlockContent, KZLogLevel::Error,
                "Failed to initialize a %s block using the given BlockDescription.", kind);
    return false;
}

// Attributes.

BlockAttributeFlags Block::GetAttributeFlags() const {
    if (!mDescription)
        return {};
    const BlockAttributeFlags flags = mDescription->mAttributeFlags;
    if (mWalkableOverride == WalkableOverride::AsDescription)
        return flags;
    return mWalkableOverride == WalkableOverride::Walkable ? flags | BlockAttributeFlags::Walkable
                                                           : flags & ~BlockAttributeFlags::Walkable;
}

bool Block::HasAttributeFlag(BlockAttributeFlags flag) const {
    return KZHasAny(GetAttributeFlags(), flag);
}

bool Block::IsDynamic() const {
    const KZModelInstanceDescription* model = GetModelDescription();
    // Stored towers and cores refer to the block that holds them, so it has to be stored with them.
    return !mTransforms.empty() || !mAttachedParticleEffects.empty() ||
           (model && model->GetAnimationCount() > 0) ||
           HasAttributeFlag(BlockAttributeFlags::Buildable | BlockAttributeFlags::PowerCoreHousing);
}

// Place.

void Block::SetPlacement(const KZVector3& position, const KZVector3& forward) {
    GetWorldPlacement().SetOrientation(forward, KZVector3::cUnitZ);
    MoveTo(position);
}

void Block::MoveTo(const KZVector3& position) {
    SetPosition(position);
    UpdateLocalPlacementFromWorldPlacement();
}

void Block::RotateWorldPlacement(const KZMatrix44& rotation) {
    Rotate(GetWorldPlacement(), rotation);
    UpdateLocalPlacementFromWorldPlacement();
}

void Block::RotateLocalPlacement(const KZMatrix44& rotation) {
    if (IsRoadBlock())
        return;
    Rotate(GetLocalPlacement(), rotation);
    UpdateWorldPlacementFromLocalPlacement();
}

void Block::GetVoxelPositions(KZArray<KZVector3>* voxels) const {
    voxels->clear();
    if (!mDescription)
        return;
    const KZPlacement& placement = GetWorldPlacement();
    for (const KZVector3& voxel : mDescription->mGridVoxels)
        voxels->push_back(placement.mRight * voxel.x + placement.mForward * voxel.y +
                          placement.mUp * voxel.z);
}

KZBoundingBox Block::GetVoxelBounds() const {
    KZArray<KZVector3> voxels;
    GetVoxelPositions(&voxels);
    const KZVector3 halfVoxel = KZVector3(0.5f, 0.5f, 0.5f) * cVoxelSize;
    KZBoundingBox bounds;
    for (const KZVector3& voxel : voxels) {
        const KZVector3 centre = voxel * cVoxelSize + GetPosition();
        bounds.AddPoint(centre - halfVoxel);
        bounds.AddPoint(centre + halfVoxel);
    }
    return bounds;
}

// Model.

KZGrannyDrawable* Block::GetModelInstancePtr() const {
    return mDrawable;
}

const KZModelInstanceDescription* Block::GetModelDescription() const {
    const KZSerializable* object = mMidAsset ? mMidAsset->GetObject() : nullptr;
    return object && object->IsA(KZModelInstanceDescription::cTypeHash)
               ? static_cast<const KZModelInstanceDescription*>(object)
               : nullptr;
}

i32 Block::FindBone(const KZString& name) const {
    return mDrawable ? mDrawable->FindBone(name) : -1;
}

i32 Block::GetEffectBoneIndex() {
    if (!mDescription || mDescription->mAuraBoneAttachment.IsEmpty())
        return 0;
    return std::max(FindBone(mDescription->mAuraBoneAttachment), 0);
}

KZMatrix44 Block::GetBoneWorldTransform(i32 bone) const {
    if (bone < 0 || !mDrawable)
        return KZMatrix44();
    return mDrawable->GetLocalTransformForBone(bone) * GetModelMatrix();
}

void Block::RequirePose() {
    if (!mDrawable)
        return;
    if (!mDrawable->GetAnimationController())
        mDrawable->CreateModelInstance(true);
    if (KZGrannyAnimationController* controller = mDrawable->GetAnimationController())
        controller->SetAlwaysEvaluate(true);
}

KZMatrix44 Block::GetModelMatrix() const {
    const KZMatrix44& world = GetWorldPlacement().mMatrix;
    const KZModelInstanceDescription* model = GetModelDescription();
    if (!model || mParentTransform == KZMatrix44::GetIdentity())
        return world;
    const KZVector3 centre = world.TransformCoord(model->GetBoundingSphere().mCenter);
    KZMatrix44 toCentre, fromCentre;
    toCentre.SetTranslation(-centre);
    fromCentre.SetTranslation(centre);
    return world * toCentre * mParentTransform * fromCentre;
}

void Block::SetModelOffset(const KZVector3& translation, const KZVector3& rotation) {
    const KZVector3 radians = rotation * cDegreesToRadians;
    mParentTransform.SetRotationFromEuler(radians.x, radians.y, radians.z);
    mParentTransform.SetTranslation(translation);
}

void Block::SetMaterialIndex(u32 index) {
    mMaterialIndex = index;
    if (mDrawable)
        mDrawable->SetMaterialIndex(index);
}

bool Block::HasSeparateDrawMeshes() const {
    const KZModelInstanceDescription* description = GetModelDescription();
    const KZGrannyModel* model = description ? description->GetFirstModel() : nullptr;
    if (!model)
        return false;
    for (u32 i = 0; i < model->GetMeshCount(); ++i) {
        if (model->GetMesh(i)->IsSkinned())
            return true;
    }
    return description->GetAnimationCount() > 0 || description->GetLODCount() > 1 ||
           description->mMaxVisibleDistance > 0.0f;
}

bool Block::RayTest(KZRayPickResult& ray) {
    if (!mDrawable || !GetModelDescription() || !IsVisible() || !mDrawable->IsEnabled())
        return false;
    // The drawable's own placement may be out of date, and several towers may be testing at once.
    const KZMatrix44 toWorld = GetModelMatrix();
    KZRayPickResult local = ray.ToLocal(XMMatrixInverse(toWorld));
    if (!GetModelDescription()->HitTest(local, true))
        return false;
    ray.FromLocal(local, toWorld);
    ray.mObjectHit = this;
    return true;
}

// The frame and messages.

void Block::Update(f32 deltaTime) {
    if (HasAttachedEffects())
        KZGameObject3D::Update(deltaTime);
}

void Block::RegisterMessages() {
    Subscribe(MessageType::ExecuteAnimation);
    Subscribe(MessageType::ExecuteBlockParticleEffect);
}

void Block::HandleMessage(KZMessage* message) {
    if (message->mType == MessageType::SetGameObjectProperties) {
        HandleEditorProperties(message);
    } else if (const auto* animation = KZRead<MessageType::ExecuteAnimation>(message)) {
        if (animation->mAction == KZAnimationAction::Play)
            PlayAnimationByName(animation->mName,
                                animation->mLoop ? KZAnimationLoopState::Loop : KZAnimationLoopState::Once);
        else if (animation->mAction == KZAnimationAction::Stop)
            StopAnimation();
    } else if (const auto* effects = KZRead<MessageType::ExecuteBlockParticleEffect>(message)) {
        if (effects->mAction == KZParticleEffectAction::Start)
            StartAttachedParticleEffects();
        else if (effects->mAction == KZParticleEffectAction::Stop)
            StopAttachedParticleEffects();
    } else if (const KZString* keyframe = KZRead<MessageType::TriggerBlockTransformation>(message)) {
        StartBlockTransformation(*keyframe);
    }
    if (!message->IsHandled())
        KZGameObject3D::HandleMessage(message);
}
