// The stored form of a block. Each version has added fields at the end, except version 11, which added one in front.

#include "game/core/blocks/block.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/descriptions/missionscript.h"
#include "game/core/missions/eventssystem.h"
#include "game/core/world/gamesession.h"

namespace {

constexpr u32 cVersion = 11;

bool IsOnMap(const KZVector3& point) {
    return std::abs(point.x) <= cMaxBlockCoordinate && std::abs(point.y) <= cMaxBlockCoordinate &&
           std::abs(point.z) <= cMaxBlockCoordinate;
}

// Also false for a matrix that holds a NaN.
bool IsPlausible(const KZMatrix44& matrix) {
    constexpr f32 cMaxScale = 16.0f;
    return IsOnMap(matrix.GetTranslation()) && matrix.GetXAxis().Length() <= cMaxScale &&
           matrix.GetYAxis().Length() <= cMaxScale && matrix.GetZAxis().Length() <= cMaxScale;
}

} // namespace

bool Block::IsWithinLimits() {
    const auto isTargetOnMap = [](const BlockTransform& transform) {
        return IsOnMap(transform.mTargetPosition);
    };
    return IsPlausible(GetWorldPlacement().mMatrix) && IsPlausible(GetLocalPlacement().mMatrix) &&
           IsPlausible(mParentTransform) && IsOnMap(mTransformStart) &&
           std::all_of(mTransforms.begin(), mTransforms.end(), isTargetOnMap);
}

bool Block::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    u32 version = cVersion;
    bool ok = KZSerialize(context, stream, isWriting, &version);
    if (ok && version >= 1 && version <= cVersion)
        ok = SerializeFields(context, stream, isWriting, version);
    if (!isWriting)
        Activate();
    return ok;
}

bool Block::SerializeFields(KZSerializeContext* context, KZStream* stream, bool isWriting, u32 version) {
    const auto since = [&](u32 firstVersion, auto* member) {
        return version < firstVersion || KZSerialize(context, stream, isWriting, member);
    };
    if (!since(11, &mEffectsStopped))
        return false;

    // A level stores a moving block at its home. A checkpoint of a running game stores it where it is.
    const KZVector3 position = GetPosition();
    const bool storeAtHome = isWriting && mTransforms.size() >= 2 && !gpGameSession;
    if (storeAtHome)
        MoveTo(mTransforms[0].mTargetPosition);
    const bool hasId = SerializeBlockId(context, stream, isWriting);
    if (storeAtHome)
        MoveTo(position);

    const bool ok = hasId && since(2, &mTransforms) && since(3, &mEditorIndex) &&
                    (version < 4 || mParentTransform.Serialize(stream, isWriting, context->mSwapBytes)) &&
                    since(5, &mEventsDescription) && since(6, &mMaterialIndex) &&
                    (version < 7 || SerializePlayState(context, stream, isWriting, version)) &&
                    since(10, &mWalkableOverride);
    if (!isWriting)
        SetMaterialIndex(mMaterialIndex);
    return ok;
}

bool Block::SerializeBlockId(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    u32 id = mDescription ? mDescription->mId : 0;
    if (!KZSerialize(context, stream, isWriting, &id) ||
        !KZGameObject3D::Serialize(context, stream, isWriting))
        return false;
    if (!isWriting && gBlockContent) {
        BlockDescription* description = gBlockContent->GetBlockDescription(id);
        if (!description) {
            KZLogPrintf(KZLogCategory::BlockContent, KZLogLevel::Error,
                        "Trying to serialize a block with an id that doesn't exist: %d.", id);
            return false;
        }
        InitializeBlock(description); // Without its model the block is still read.
    }
    if (!KZSerialize(context, stream, isWriting, &mAttachedParticleEffects))
        return false;
    if (!isWriting && !mEffectsStopped)
        StartAttachedParticleEffects();
    return true;
}

bool Block::SerializePlayState(KZSerializeContext* context, KZStream* stream, bool isWriting, u32 version) {
    const auto field = [&](auto* member) { return KZSerialize(context, stream, isWriting, member); };

    // The block keeps the drawable that its description gave it, whatever the stream holds.
    KZGrannyDrawable* drawable = mDrawable;
    bool ok = field(&drawable) && field(&mTransformActive);
    if (drawable && drawable != mDrawable && !drawable->GetModelInstanceDescription())
        gpObjectManager->AddToDeleteList(drawable);
    if (ok && version == 7) {
        EventsSystem* obsolete = nullptr;
        ok = field(&obsolete);
        gpObjectManager->AddToDeleteList(obsolete);
    }
    return ok && field(&mAnimationIndex) && field(&mCurrentTransformName) && field(&mTransformElapsed) &&
           field(&mTransformDuration) && field(&mTransformStart) && field(&mTransformIndex) &&
           SerializeController(context, stream, isWriting);
}

bool Block::SerializeController(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    KZGrannyAnimationController* controller = GetAnimationController();
    bool hasController = controller != nullptr;
    if (!KZSerialize(context, stream, isWriting, &hasController))
        return false;
    if (!hasController)
        return true;
    return controller ? controller->Serialize(context, stream, isWriting)
                      : KZGrannyAnimationController().Serialize(context, stream, isWriting);
}

void Block::Activate() {
    if (mEventsDescription && KZ_ASSERT(!mEventsSystem, "EventsSystem should not exist at this point.")) {
        mEventsSystem = KZCreate<EventsSystem>();
        mEventsSystem->AddEventsDescription(mEventsDescription);
        mEventsSystem->mOwnerId = GetHandle();
    }
    if (mTransforms.size() >= 2)
        Subscribe(MessageType::TriggerBlockTransformation);
}
