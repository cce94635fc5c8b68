#include "game/editormode/blockbrush.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/blocks/blockeditorproperties.h"
#include "game/core/roads/roadblock.h"
#include "game/core/roads/roadedge.h"
#include "game/core/world/storedblocks.h"
#include "game/editormode/editorrecords.h"
#include "game/editormode/voxelcollision.h"

#include <algorithm>

namespace {

bool SerializeColor(KZSerializeContext* context, KZStream* stream, bool isWriting, KZColor* color) {
    return std::ranges::all_of(std::array{&color->r, &color->g, &color->b, &color->a},
                               [&](f32* part) { return KZSerialize(context, stream, isWriting, part); });
}

} // namespace

void BlockBrush::Clear() {
    for (Block* block : Release())
        gpObjectManager->AddToDeleteList(block);
}

BlockList BlockBrush::Release() {
    mAnchor = nullptr;
    mSpawnNames.clear();
    mLastRoad = nullptr;
    return std::exchange(mBlocks, {});
}

void BlockBrush::SetBlocks(BlockList blocks, Block* anchor) {
    Clear();
    mBlocks = std::move(blocks);
    mAnchor = anchor;
}

bool BlockBrush::Holds(const Block* block) const {
    return std::ranges::find(mBlocks, block, &KZSafePtr<Block>::Get) != mBlocks.end();
}

void BlockBrush::CycleAnchor() {
    auto found = std::ranges::find(mBlocks, mAnchor.Get(), &KZSafePtr<Block>::Get);
    if (found != mBlocks.end())
        mAnchor = ++found == mBlocks.end() ? mBlocks.front() : *found;
}

Block* BlockBrush::GetAnchor() const {
    return mAnchor;
}

void BlockBrush::SetVisible(bool visible) {
    for (Block* block : mBlocks)
        SetBlockVisible(block, visible);
}

void BlockBrush::MoveTo(const KZVector3& target, i32 step, bool keepZ) {
    if (!mAnchor)
        return;
    const auto snap = [size = static_cast<f32>(step)](f32 position) {
        return std::floor(position / size) * size + cVoxelSize / 2;
    };
    const KZVector3 shift =
        KZVector3(snap(target.x), snap(target.y), keepZ ? std::floor(target.z) : snap(target.z)) -
        mAnchor->GetPosition();
    if (!std::ranges::all_of(mBlocks,
                             [&](const Block* block) { return IsOnMap(block->GetPosition() + shift); }))
        return;
    for (Block* block : mBlocks)
        block->MoveTo(block->GetPosition() + shift);
}

void BlockBrush::Rotate(const KZMatrix44& rotation) {
    if (!mAnchor)
        return;
    const KZVector3 centre = mAnchor->GetPosition();
    for (Block* block : mBlocks)
        RotateBlock(block, rotation, centre);
}

void BlockBrush::Submit(f32 deltaTime) {
    for (Block* block : mBlocks) {
        block->Update(deltaTime);
        block->AsyncUpdateComponents(deltaTime);
        block->SubmitVisualComponents();
    }
}

bool BlockBrush::Save(const KZFileName& path) {
    KZSerializeContext context(path);
    KZStream stream;
    return stream.Open(path, true) && KZSerializeContext::SerializeVersion(&context, &stream, true) &&
           KZSerialize(&context, &stream, true, &mBlocks) && KZSerialize(&context, &stream, true, &mAnchor) &&
           SerializeColor(&context, &stream, true, &mColor) && context.PostSerialize(true) && stream.Close();
}

bool BlockBrush::Load(const KZFileName& path) {
    Clear();
    ClassFilter filter(&MayBeStoredWithBlocks);
    KZSerializeContext context(path);
    context.mpOwner = &filter;
    KZStream stream;
    KZColor color;
    if (stream.OpenAndReadAll(path) && KZSerializeContext::SerializeVersion(&context, &stream, false) &&
        ReadBlocks(&context, &stream, &mBlocks) && KZSerialize(&context, &stream, false, &mAnchor) &&
        SerializeColor(&context, &stream, false, &color) && context.PostSerialize(false) &&
        (mBlocks.empty() ? !mAnchor : Holds(mAnchor))) {
        mColor = color;
        SetVisible(false);
        return true;
    }
    gpObjectManager->AddToDeleteList(mAnchor);
    Clear();
    return false;
}

Block* CopyBlock(const Block& original, u32 blockId) {
    Block* copy = gBlockContent->CreateBlock(blockId);
    if (!copy)
        return nullptr;
    copy->GetWorldPlacement() = original.GetWorldPlacement();
    copy->MoveTo(original.GetPosition());
    copy->mParentTransform = original.mParentTransform;
    PostToTargets(cNoHandle, {copy->GetHandle()},
                  original.CreateEditorProperties(WorldToCell(original.GetPosition())));
    return copy;
}

BlockList CopyBlocks(const BlockList& originals) {
    BlockList copies;
    KZHashMap<const Block*, RoadBlock*> roadCopies;
    for (const Block* original : originals) {
        Block* copy = CopyBlock(*original, original->GetDescription()->mId);
        if (!copy)
            continue;
        copies.push_back(copy);
        if (auto* road = dynamic_cast<RoadBlock*>(copy))
            roadCopies[original] = road;
    }
    for (const Block* original : originals) {
        const auto* road = dynamic_cast<const RoadBlock*>(original);
        if (!road)
            continue;
        for (const RoadEdge* edge : road->GetRoadEdges()) {
            if (edge->GetFirstBlock() == road)
                ConnectRoadBlocks(roadCopies[road], roadCopies[edge->GetSecondBlock()]);
        }
    }
    return copies;
}

KZArray<u32> GetEditorIndices(const BlockList& blocks) {
    KZArray<u32> indices;
    for (const Block* block : blocks)
        indices.push_back(block->mEditorIndex);
    return indices;
}

void SetBlockVisible(Block* block, bool visible) {
    block->SetVisible(visible);
    if (const auto* road = dynamic_cast<RoadBlock*>(block)) {
        for (RoadEdge* edge : road->GetRoadEdges())
            edge->SetVisible(visible);
    }
}

KZMatrix44 GetRotation(const KZVector3& axis, f32 degrees) {
    KZMatrix44 rotation;
    rotation.SetRotationAboutAxis(axis, degrees * cDegreesToRadians);
    if (std::fmod(degrees, 90.0f) == 0.0f) {
        for (auto& row : rotation.m)
            std::ranges::transform(row, row, [](f32 value) { return std::round(value); });
    }
    return rotation;
}

void RotateBlock(Block* block, const KZMatrix44& rotation, const KZVector3& centre) {
    block->MoveTo(centre + rotation.TransformCoord(block->GetPosition() - centre));
    block->RotateWorldPlacement(rotation);
}

void TiltBlock(Block* block, const KZMatrix44& rotation) {
    constexpr f32 cSteepest = 0.99f; // the sine of 82 degrees
    KZPlacement& placement = block->GetWorldPlacement();
    const KZVector3 forward = rotation.TransformVector(placement.mForward).GetNormalized();
    if (std::abs(forward.z) > cSteepest)
        return;
    placement.SetOrientation(forward, KZVector3::cUnitZ);
    block->UpdateLocalPlacementFromWorldPlacement();
}
