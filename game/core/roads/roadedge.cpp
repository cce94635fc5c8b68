#include "game/core/roads/roadedge.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/models/kzgrannymodel.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/descriptions/roaddescription.h"
#include "game/core/roads/roadblock.h"
#include "game/core/roads/roadedgedrawable.h"
#include "game/core/roads/roadpiece.h"
#include "game/core/roads/roadsegmentpicker.h"

#include <algorithm>

RoadEdge::RoadEdge() = default;

RoadEdge::~RoadEdge() {
    // The blocks' safe pointers to this edge may read null already.
    for (RoadBlock* block : {GetFirstBlock(), GetSecondBlock()}) {
        if (block)
            block->RemoveRoadEdge(this);
    }
    if (mDrawable)
        gpObjectManager->AddToDeleteList(mDrawable);
}

void RoadEdge::Initialize() {
    KZGameObject::Initialize();
    mDrawable = KZCreate<RoadEdgeDrawable>();
}

RoadBlock* RoadEdge::GetFirstBlock() const {
    return mFirstBlock;
}

RoadBlock* RoadEdge::GetSecondBlock() const {
    return mSecondBlock;
}

RoadBlock* RoadEdge::GetOtherBlock(const RoadBlock* block) const {
    return block == mFirstBlock ? mSecondBlock : mFirstBlock;
}

RoadEdgeDrawable* RoadEdge::GetDrawable() const {
    return mDrawable;
}

void RoadEdge::SwapEnds() {
    std::swap(mFirstBlock, mSecondBlock);
}

void RoadEdge::SetDirty(bool dirty) {
    mIsDirty = dirty;
    for (const RoadBlock* block : {GetFirstBlock(), GetSecondBlock()}) {
        if (RoadEdge* neighbour = dirty && block ? block->GetOtherRoadEdge(this) : nullptr)
            neighbour->mIsDirty = true;
    }
}

void RoadEdge::ShiftToBlock() {
    if (mFirstBlock && mDrawable)
        mDrawable->mOffset = mFirstBlock->GetPosition() - mBuildPosition;
}

f32 RoadEdge::ComputeClearance(const RoadEdge* other, const RoadBlock* shared) const {
    const RoadBlock* far = GetOtherBlock(shared);
    const RoadBlock* otherFar = other->GetOtherBlock(shared);
    if (!far || !otherFar)
        return 0.0f;
    const f32 angle = GetLevelAngle(far->GetAnchorPoint() - shared->GetAnchorPoint(),
                                    otherFar->GetAnchorPoint() - shared->GetAnchorPoint());
    // As a float, a straight angle lies just above pi, where the tangent is negative.
    return std::clamp(cRoadWidth / (2 * std::tan(angle / 2)), 0.0f, cMaxRoadEdgeLength);
}

f32 RoadEdge::GetMaxClearance(const RoadBlock* block) const {
    const RoadEdge* other = block->GetOtherRoadEdge(this);
    return other ? ComputeClearance(other, block) : 0.0f;
}

RoadPathEnd RoadEdge::GetPathEnd(const RoadBlock* block) const {
    const f32 tangentLength = block->mFilletDistance * cRoadWidth;
    const RoadFillet fillet = block->ComputeFillet(tangentLength);
    return {.mAnchor = block->GetAnchorPoint(),
            .mTurnAngle = fillet.mTurnAngle,
            .mRadius = fillet.mRadius,
            .mTurnSign = block == mFirstBlock ? block->GetTurnSign(this) : -block->GetTurnSign(this),
            .mTangentLength = tangentLength,
            .mClearance = GetMaxClearance(block)};
}

void RoadEdge::UpdatePath() {
    mPath = mFirstBlock && mSecondBlock ? RoadPath(GetPathEnd(mFirstBlock), GetPathEnd(mSecondBlock))
                                        : RoadPath();
}

void RoadEdge::CreateMesh() {
    if (!mFirstBlock || !mSecondBlock)
        return;
    RoadBlock* terminal = RoadBlock::GetRoadTerminalBlock(mFirstBlock, this);
    const KZArray<RoadEdge*> edges = terminal->GetEdgesAwayFrom(nullptr);
    mIsDirty = false;
    for (RoadEdge* edge : edges)
        edge->mIsDirty = false;
    // A description that arrives later marks the road dirty again.
    const RoadDescription* description = terminal->GetRoadDescription();
    if (!description || !description->AreAssetsLoaded())
        return;

    RoadSegmentPicker picker(*description);
    for (RoadEdge* edge : edges) {
        edge->UpdatePath();
        edge->ClearMeshes();
        edge->BuildGeometry(picker);
        edge->mBuildPosition = edge->mFirstBlock->GetPosition();
        edge->ShiftToBlock();
    }
}

void RoadEdge::BuildGeometry(RoadSegmentPicker& picker) {
    const auto count = static_cast<u32>(mPath.GetLength() / cVoxelSize + 0.5f);
    size_t numVertices = 0;
    for (u32 i = 0; i < count; ++i) {
        const std::optional<u32> segment = picker.NextSegment();
        if (!segment)
            break;
        const f32 length = mPath.GetLength() / static_cast<f32>(count);
        const RoadPiece piece = {mPath, static_cast<f32>(i) * length, length};
        piece.LayHull(mHullMeshes.emplace_back(new RoadEdgeMesh).get());
        for (const RoadEdgeVertex& vertex : mHullMeshes.back()->GetVertices())
            mHullBounds.AddPoint(vertex.mPosition.Unpack());

        auto* mesh = KZCreate<RoadEdgeMesh>();
        piece.LayModel(picker.GetDescription().mRoadSegments[*segment].mModelAsset->GetGrannyModel(), picker,
                       mesh);
        numVertices += mesh->GetVertices().size();
        if (mesh->GetVertices().empty())
            gpObjectManager->AddToDeleteList(mesh);
        else
            mDrawable->AddMesh(mesh);
    }
    KZLogPrintf(KZLogCategory::Road, KZLogLevel::Verbose, "Creating road edge with %d vertices.",
                static_cast<int>(numVertices));
}

void RoadEdge::ClearMeshes() {
    mHullMeshes.clear();
    mHullBounds = {};
    if (mDrawable)
        mDrawable->ClearMeshes();
}

bool RoadEdge::RayTest(KZRayPickResult& ray, bool testVisibleSurface) {
    if (!mDrawable)
        return false;
    KZRayPickResult local = ray;
    local.mOrigin -= mDrawable->mOffset;
    bool isHit = false;
    if (testVisibleSurface) {
        for (const RoadEdgeMesh* mesh : mDrawable->GetMeshes())
            isHit |= mesh->RayTest(local);
    } else {
        for (const auto& hull : mHullMeshes)
            isHit |= hull->RayTest(local);
    }
    if (!isHit)
        return false;
    ray.mDistance = local.mDistance;
    ray.mHitPoint = local.mHitPoint + mDrawable->mOffset;
    ray.mNormal = local.mNormal;
    ray.mObjectHit = this;
    return true;
}

KZBoundingBox RoadEdge::GetHullBounds() const {
    const KZVector3 offset = mDrawable ? mDrawable->mOffset : KZVector3();
    return {mHullBounds.mMin + offset, mHullBounds.mMax + offset};
}

void RoadEdge::Update(f32 deltaTime) {
    if (!mFirstBlock || !mSecondBlock)
        return;
    if (mIsDirty)
        CreateMesh();
    UpdateComponents(deltaTime);
}

void RoadEdge::SubmitVisualComponents() {
    KZGameObject::SubmitVisualComponents();
    if (mDrawable && IsVisible())
        mDrawable->Submit();
}

bool RoadEdge::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    // An edge holds its next block, which holds its next edge. The stack must last for the whole road.
    constexpr u32 cMaxDepth = 2 * cMaxBlocksInRoad;
    if (context->mPointerDepth > cMaxDepth) {
        KZLogPrintf(KZLogCategory::Road, KZLogLevel::Error, "A road in %s has more than %u blocks.",
                    context->mStreamName.GetUtf8Ptr(), cMaxBlocksInRoad);
        return false;
    }
    u32 version = 1;
    if (!KZGameObject::Serialize(context, stream, isWriting) ||
        !KZSerialize(context, stream, isWriting, &version))
        return false;
    return version == 0 || (KZSerialize(context, stream, isWriting, &mFirstBlock) &&
                            KZSerialize(context, stream, isWriting, &mSecondBlock));
}
