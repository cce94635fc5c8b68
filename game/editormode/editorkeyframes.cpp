// The editor's keyframes. The list holds their names, durations and events, and each block holds its own position
// under a keyframe's name. Checkpoints do not hold the list, so most changes to it begin a new history.

#include "game/editormode/editormode.h"

#include "game/core/blocks/block.h"
#include "game/core/world/gameworld.h"
#include "game/editormode/editorrecords.h"

#include <algorithm>

namespace {

constexpr f32 cDefaultDuration = 3.0f;

// The last field is 1 for a keyframe that was just added and 0 for one sent as part of the list.
void SendKeyframe(const BlockTransformEditorData& keyframe, bool isNew) {
    SendEditorReply(
        KZFormat("blocktransformationdata %s %f %d", keyframe.mName.GetUtf8Ptr(), keyframe.mDuration, isNew));
}

// The blocks' positions in this keyframe stay the same, even while they show another keyframe.
void RenameKeyframeOnBlocks(GameWorld& world, const KZString& oldName, const KZString& newName,
                            f32 duration) {
    for (Block* block : world.mBlocks) {
        // A negative result means that the block has no entry under the old name, and it is left
        // alone.
        if (const i32 entry = block->FindBlockTransform(oldName); entry >= 0) {
            block->mTransforms[entry].mName = newName;
            block->mTransforms[entry].mDuration = duration;
        }
    }
}

} // namespace

// Both indices are used without a check, so the list must hold at least the root keyframe, at 0,
// and mCurrentKeyframe must be within it.
void EditorMode::StoreKeyframeOnBlock(Block* block) {
    const BlockTransformEditorData& keyframe = mKeyframes[mCurrentKeyframe];
    block->SetBlockTransform(keyframe.mName, mKeyframes[0].mName, keyframe.mDuration, block->GetPosition());
}

// Moving a block does not update its entry for the current keyframe. This has to run before
// another keyframe is shown, or the positions on the screen are lost.
void EditorMode::StoreKeyframeOnBlocks() {
    for (Block* block : GetGameWorld()->mBlocks)
        StoreKeyframeOnBlock(block);
}

// Stores nothing itself and expects a valid index. The collision is rebuilt last because the
// blocks have moved.
void EditorMode::ShowKeyframe(u32 index) {
    mCurrentKeyframe = index;
    GetGameWorld()->MoveBlocksToTransform(mKeyframes[index].mName);
    RebuildVoxelCollision();
}

// Copies the keyframes to the world, and removes the blocks' entries that would not move them.
void EditorMode::CommitKeyframes(bool returnToRoot) {
    // The positions on the screen belong to the current keyframe, so they are stored before the
    // blocks are reset.
    StoreKeyframeOnBlocks();
    GetGameWorld()->mBlockTransformEditorData = mKeyframes;
    GetGameWorld()->ResetBlocksToRootKeyframe(returnToRoot);
    if (returnToRoot)
        ShowKeyframe(0);
}

// Two keyframes of one name would overwrite each other's positions.
bool EditorMode::IsKeyframeNameFree(const KZString& name) const {
    // A keyframe's own name counts as taken too, so ModifyKeyframe asks only when the name
    // differs.
    return KZ_ASSERT(std::ranges::count(mKeyframes, name, &BlockTransformEditorData::mName) == 0,
                     "There is a keyframe named %s already.", name.GetUtf8Ptr());
}

void EditorMode::SetBlockTransformationMode(bool enabled) {
    GetGameWorld()->mIgnoreBlockTransformsInBounds = mBlockTransformationMode = enabled;
    if (enabled) {
        SetEditState(EditorEditState::Select);
    } else {
        CommitKeyframes(true);
        SendEditorReply("resetblocktransformationkeyframe");
    }
    ResetHistory();
}

void EditorMode::AddKeyframe(const KZString& name) {
    if (!IsKeyframeNameFree(name))
        return;
    SetEditState(EditorEditState::Select);
    // This still writes to the old keyframe, so it must come before the index changes.
    StoreKeyframeOnBlocks();
    // The size before the insertion is the index of the new entry: with three keyframes, it is 3.
    mCurrentKeyframe = static_cast<u32>(mKeyframes.size());
    BlockTransformEditorData& keyframe = mKeyframes.emplace_back();
    keyframe.mName = name;
    keyframe.mDuration = cDefaultDuration;
    StoreKeyframeOnBlocks(); // It starts as the pose on the screen, also after an undo.
    SendKeyframe(keyframe, true);
    mCommandHistory.MarkUnsaved();
    ResetHistory();
}

void EditorMode::DeleteKeyframe(u32 index) {
    // The root keyframe cannot be deleted, so the list never becomes empty here.
    if (index == 0 || index >= mKeyframes.size())
        return;
    // The entries are found by name, so they go while the list still has it.
    for (Block* block : GetGameWorld()->mBlocks)
        block->RemoveBlockTransform(mKeyframes[index].mName);
    mKeyframes.erase(mKeyframes.begin() + index);
    // Steps back by one, and stays at 0 from 0. If 3 of 0 to 3 is current, this gives 2, which is
    // within the list after the erasure.
    ShowKeyframe(std::max(mCurrentKeyframe, 1u) - 1);
    SendEditorReply(KZFormat("removekeyframeindex %u", index));
    mCommandHistory.MarkUnsaved();
    ResetHistory();
}

void EditorMode::ModifyKeyframe(u32 index, const KZString& name, f32 duration) {
    if (index >= mKeyframes.size())
        return;
    BlockTransformEditorData& keyframe = mKeyframes[index];
    // The root may change its duration but not its name. An unchanged name skips both checks.
    if (name != keyframe.mName &&
        !(KZ_ASSERT(index > 0, "The root keyframe cannot be renamed.") && IsKeyframeNameFree(name)))
        return;
    // The blocks are still searched by the old name, so this comes before the assignment below.
    RenameKeyframeOnBlocks(*GetGameWorld(), keyframe.mName, name, duration);
    keyframe.mName = name;
    keyframe.mDuration = duration;
    mCommandHistory.MarkUnsaved();
    ResetHistory(); // Older checkpoints know the keyframe by its old name.
}

void EditorMode::ChangeKeyframe(u32 index) {
    if (index >= mKeyframes.size())
        return;
    // The index still names the keyframe on the screen, so its positions are kept before the
    // switch.
    StoreKeyframeOnBlocks();
    ShowKeyframe(index);
    ResetHistory();
    KZString reply = "blocktransformevents ";
    // Writes pairs of time and name, each closed by a semicolon, the form that SetKeyframeEvents
    // reads.
    for (const BlockTransformEvent& event : mKeyframes[index].mEvents)
        reply += KZFormat("%f,%s;", event.mTime, event.mEventName.GetUtf8Ptr());
    SendEditorReply(reply);
}

void EditorMode::SwapKeyframe(i32 offset) {
    // The sum is signed and wide, so it cannot wrap: from 1, an offset of -2 gives -1, which is
    // rejected. Targets below 1 would displace the root.
    const i64 target = i64{mCurrentKeyframe} + offset;
    if (offset == 0 || mCurrentKeyframe == 0 || target < 1 || target >= std::ssize(mKeyframes))
        return;
    StoreKeyframeOnBlocks();
    // The current index follows the keyframe, so the same one stays on the screen. From 2 with an
    // offset of 1, entries 2 and 3 trade places and 3 becomes current. The blocks find their
    // positions by name and need no change.
    const u32 old = std::exchange(mCurrentKeyframe, static_cast<u32>(target));
    std::swap(mKeyframes[old], mKeyframes[mCurrentKeyframe]);
    mCommandHistory.MarkUnsaved();
    SendEditorReply(KZFormat("swapkeyframes %u %u", old, mCurrentKeyframe));
}

void EditorMode::SetKeyframeEvents(const KZString& text) {
    KZArray<KZString> pieces;
    text.Tokenize(",;", &pieces);
    // A last piece without a partner is dropped: "0.5,open;1" has three pieces and gives one
    // event. The events are built in a local array, so a bad time leaves the keyframe's events as
    // they were.
    KZArray<BlockTransformEvent> events(pieces.size() / 2);
    for (std::size_t i = 0; i < events.size(); ++i) {
        if (!KZ_ASSERT(pieces[2 * i].ParseFloat(&events[i].mTime), "%s is not a time.",
                       pieces[2 * i].GetUtf8Ptr()))
            return;
        events[i].mEventName = pieces[2 * i + 1];
    }
    mKeyframes[mCurrentKeyframe].mEvents = events;
    mCommandHistory.MarkUnsaved();
}

void EditorMode::ToggleSelectionForcedInKeyframe() {
    if (mCurrentKeyframe == 0)
        return;
    // Storing first gives the blocks an entry for this keyframe, so the index found below is used
    // without a check.
    StoreKeyframeOnBlocks();
    // A block that is selected twice would be flipped back, so each is visited once.
    for (Block* block : GetDistinctSelection()) {
        BlockTransform& transform =
            block->mTransforms[block->FindBlockTransform(mKeyframes[mCurrentKeyframe].mName)];
        transform.mForceInKeyframe = !transform.mForceInKeyframe;
    }
    RequestCheckpoint();
}

void EditorMode::SendKeyframeList() {
    for (const BlockTransformEditorData& keyframe : mKeyframes)
        SendKeyframe(keyframe, false);
    ShowKeyframe(0);
    SendEditorReply("resetblocktransformationkeyframe");
}
