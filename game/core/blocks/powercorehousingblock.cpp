#include "game/core/blocks/powercorehousingblock.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/blocks/blockeditorproperties.h"
#include "game/core/powercores/powercore.h"
#include "game/core/world/gamesession.h"

#include <algorithm>

bool PowerCoreHousingBlock::InitializeBlock(BlockDescription* description) {
    if (!InitializeAs(description, BlockAttributeFlags::PowerCoreHousing, "power core housing"))
        return false;
    RequirePose();
    if (const i32 bone = FindBone(cBuildBoneName); bone >= 0)
        SetBuildOffset(GetBoneTransform(bone).GetTranslation());
    PlayAnimationByName("idle", KZAnimationLoopState::AsAnimation);
    if (mSlotsPending)
        InitializeCoreSlots();
    return true;
}

void PowerCoreHousingBlock::InitializeCoreSlots() {
    mFreeCoreSlots.clear();
    if (!GetModelInstancePtr())
        return;
    for (u32 number = 1; number <= mMaxCores; ++number) {
        const KZString name = KZFormat("l_core_%02d", number);
        const i32 bone = FindBone(name);
        if (bone < 0)
            KZLogPrintf(KZLogCategory::MobSystem, KZLogLevel::Error,
                        "Invalid bone for attaching core: %s of %s", name.GetUtf8Ptr(),
                        GetDescription()->mBlockMidAssetName.GetUtf8Ptr());
        mFreeCoreSlots.push_back(static_cast<u16>(bone < 0 ? 1 : bone));
    }
}

u16 PowerCoreHousingBlock::TakeFreeSlot() {
    if (mFreeCoreSlots.empty())
        return 0;
    const u16 slot = mFreeCoreSlots.back();
    mFreeCoreSlots.pop_back();
    return slot;
}

void PowerCoreHousingBlock::TakeSlot(u16 slot) {
    if (const auto found = std::ranges::find(mFreeCoreSlots, slot); found != mFreeCoreSlots.end())
        mFreeCoreSlots.erase(found);
}

void PowerCoreHousingBlock::ReturnSlot(u16 slot) {
    if (mFreeCoreSlots.size() < mMaxCores)
        mFreeCoreSlots.push_back(slot);
    else
        KZLogPrintf(KZLogCategory::BlockContent, KZLogLevel::Error,
                    "trying to return a slot to core housing that's full");
}

KZVector3 PowerCoreHousingBlock::GetBuildPosition() const {
    return mHasBuildOffset ? GetWorldPlacement().mMatrix.TransformPoint(mBuildOffset) : KZVector3();
}

void PowerCoreHousingBlock::SetBuildOffset(const KZVector3& offset) {
    mBuildOffset = offset;
    mHasBuildOffset = true;
}

BlockEditorProperties* PowerCoreHousingBlock::CreateEditorProperties(
    const KZVector3Int<i32>& gridCoordinates) const {
    auto* properties = KZCreate<PowerCoreHousingBlockEditorProperties>();
    properties->FillFromTarget(this, gridCoordinates);
    return properties;
}

void PowerCoreHousingBlock::Update(f32 deltaTime) {
    Block::Update(deltaTime);
    const bool hasCores = std::ranges::any_of(
        GetChildren(), [](KZGameObject3D* child) { return dynamic_cast<PowerCore*>(child); });
    if (!gpGameSession || std::exchange(mHasCores, hasCores) == hasCores)
        return;
    if (hasCores)
        StartAttachedParticleEffects();
    else
        StopAttachedParticleEffects();
}

void PowerCoreHousingBlock::HandleMessage(KZMessage* message) {
    if (const auto* properties =
            dynamic_cast<PowerCoreHousingBlockEditorProperties*>(ReadEditorProperties(message))) {
        SetName(properties->mName);
        mInitialCores = properties->mInitialCores;
        mMaxCores = properties->mMaxCores;
    }
    Block::HandleMessage(message);
}

bool PowerCoreHousingBlock::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    const auto field = [&](auto* member) { return KZSerialize(context, stream, isWriting, member); };
    mSlotsPending = false; // The number of slots follows the block's record.
    u32 version = 2;
    KZString name = GetName();
    const bool ok = Block::Serialize(context, stream, isWriting) && field(&version) &&
                    (version < 1 || field(&name)) &&
                    (version < 2 || (field(&mInitialCores) && field(&mMaxCores)));
    if (isWriting)
        return ok;
    SetName(name);
    if (mMaxCores > cMostCores) {
        KZLogPrintf(KZLogCategory::BlockContent, KZLogLevel::Error,
                    "A housing in %s claims to hold %u cores.", context->mStreamName.GetUtf8Ptr(), mMaxCores);
        return false;
    }
    InitializeCoreSlots();
    return ok;
}
