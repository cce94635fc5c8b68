// The editor's groups of blocks. Changing a group adds no step to the history. The newest checkpoint is taken again
// instead.

#include "game/editormode/editormode.h"

#include "game/core/blocks/block.h"
#include "game/core/world/gameworld.h"
#include "game/editormode/editorrecords.h"

#include <algorithm>

namespace {

// Makes the tool request the list of groups.
void SendReloadBlockGroups() {
    SendEditorReply("reloadblockgroup");
}

} // namespace

// Null for an index at or past the end lets the callers below ignore a bad index. The pointer
// leads into the array, so it must not be kept across adding or erasing a group.
BlockGroup* EditorMode::GetGroup(u32 index) const {
    KZArray<BlockGroup>& groups = GetGameWorld()->mBlockGroups;
    return index < groups.size() ? &groups[index] : nullptr;
}

// While a request is pending, the newest entry in the history is still the state before that other
// edit, and dropping it would lose an undo step.
void EditorMode::JoinNewestCheckpoint() {
    // If a checkpoint has been requested already, it will include the change.
    if (!mCheckpointRequested)
        mCommandHistory.DropNewest();
    RequestCheckpoint();
}

// The flags are arguments rather than read from the group, so that callers can lift them with
// true, true and leave the group's own values alone. Road blocks stay hidden while mShowRoads is
// off.
void EditorMode::ApplyGroupFlags(const BlockGroup& group, bool visible, bool selectable) {
    for (const u32 index : group.mBlockIndices) {
        Block* block = GetGameWorld()->mBlocks[index];
        block->SetVisible(visible && (mShowRoads || !block->IsRoadBlock()));
        block->mSelectable = selectable;
    }
}

void EditorMode::ApplyBlockGroups() {
    SendReloadBlockGroups();
    SetRoadsVisible(mShowRoads);
    // A block in two groups ends up with the flags of the later one.
    for (const BlockGroup& group : GetGameWorld()->mBlockGroups)
        ApplyGroupFlags(group, group.mVisible, group.mSelectable);
}

bool EditorMode::AddBlockGroup(const KZString& name) {
    if (mSelectedBlocks.empty())
        return false;
    BlockGroup& group = GetGameWorld()->mBlockGroups.emplace_back();
    group.mName = name;
    // A block can be in the selection twice, but a group lists it once.
    group.mBlockIndices = GetEditorIndices(GetDistinctSelection());
    JoinNewestCheckpoint();
    return true;
}

void EditorMode::RemoveBlockGroup(u32 index) {
    if (!GetGroup(index))
        return;
    // Once the group is gone, nothing would lift its flags, so a hidden group's blocks are shown
    // first.
    ApplyGroupFlags(*GetGroup(index), true, true);
    GetGameWorld()->mBlockGroups.erase(GetGameWorld()->mBlockGroups.begin() + index);
    ClearSelection();
    JoinNewestCheckpoint();
}

void EditorMode::SelectBlockGroup(u32 index, bool additive) {
    // This comes before the index check, so a bad index still clears the selection unless additive
    // is set.
    if (!additive)
        ClearSelection();
    if (!GetGroup(index))
        return;
    for (const u32 member : GetGroup(index)->mBlockIndices)
        AddToSelection(member);
    mSelectedBlocks = GetDistinctSelection();
}

void EditorMode::SetBlockGroupName(u32 index, const KZString& name) {
    if (!GetGroup(index))
        return;
    GetGroup(index)->mName = name;
    JoinNewestCheckpoint();
}

void EditorMode::SetBlockGroupFlag(u32 index, bool BlockGroup::*flag, bool value) {
    BlockGroup* group = GetGroup(index);
    if (!group)
        return;
    group->*flag = value;
    ApplyGroupFlags(*group, group->mVisible, group->mSelectable);
    // Blocks that were just hidden or made unselectable may not stay selected.
    if (!value) {
        const KZHashSet<u32> members(group->mBlockIndices.begin(), group->mBlockIndices.end());
        std::erase_if(mSelectedBlocks,
                      [&](const Block* block) { return members.contains(block->mEditorIndex); });
    }
    JoinNewestCheckpoint();
}

void EditorMode::SetBlockGroupToSelection(u32 index) {
    BlockGroup* group = GetGroup(index);
    if (!group)
        return;
    // Blocks that leave the group must lose its flags. If a hidden group of 1 and 2 is set to 2
    // and 3, block 1 is shown again and 3 becomes hidden.
    ApplyGroupFlags(*group, true, true);
    group->mBlockIndices = GetEditorIndices(GetDistinctSelection());
    ApplyGroupFlags(*group, group->mVisible, group->mSelectable);
    JoinNewestCheckpoint();
}
