#pragma once

// What the editor's tests share: a game that runs in the editor, the tool's end of the conversation, and the
// user's hands.

#include "game/core/blocks/blockcontent.h"
#include "game/core/roads/roadblock.h"
#include "game/editormode/editormode.h"
#include "game/editormode/editorrecords.h"
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/kzgamecamera.h"
#include "tests/game/gameplaymode/devices.h"
#include "tests/game/gameplaymode/landfall.h"
#include "tests/reports.h"

// Ids of block types.
constexpr u32 cFloor = 1, cWideFloor = 2, cPad = 10, cGate = 12, cHousing = 13, cRoad = 14;

inline EditorMode& Editor() {
    return *static_cast<EditorMode*>(gpGameManager->GetMode(KZApplicationModeId::Editor));
}

inline GameWorld& World() {
    return *Editor().GetGameWorld();
}

// The user cannot select a block before its model has loaded.
inline Until Settled() {
    return Until([frames = 0]() mutable {
        return ++frames > 1 && Editor().IsActive() && !Editor().IsBusy() &&
               std::ranges::none_of(Editor().GetGameWorld()->mBlocks,
                                    [](const Block* block) { return block && block->IsLoading(); });
    });
}

// The tool.

inline std::string gReplies;
inline std::vector<u8> gLastRecord;

// The replies since the last call, with "|" between them. A record is shown by its class, in braces.
inline std::string TakeReplies() {
    return std::exchange(gReplies, {});
}

inline void OnReply(const KZString& text, std::span<const u8> bytes) {
    gReplies += (gReplies.empty() ? "" : "|") + std::string(text.GetView());
    if (bytes.empty())
        return;
    gLastRecord.assign(bytes.begin(), bytes.end());
    KZSerializable* record = ReadEditorRecord(bytes, KZSerializable::cTypeHash);
    ASSERT_TRUE(record) << text.GetUtf8Ptr();
    gReplies += "{" + std::string(record->GetClassType()->mName) + "}";
    gpObjectManager->AddToDeleteList(record);
}

inline std::vector<u8> ToPayload(KZSerializable* record) {
    KZStream stream;
    stream.OpenGrowingBuffer();
    KZSerializeContext context("a payload");
    EXPECT_TRUE(KZSerializeContext::SerializeVersion(&context, &stream, true) &&
                KZSerialize(&context, &stream, true, &record));
    return {stream.GetBuffer(), stream.GetBuffer() + stream.GetSize()};
}

// Returns the record of the last reply that had one, as a payload and with the change made.
template <class Record, class Change>
std::vector<u8> ChangeLastRecord(Change change) {
    auto* record = static_cast<Record*>(ReadEditorRecord(gLastRecord, Record::cTypeHash));
    if (!record) {
        ADD_FAILURE() << "The last record is no " << Record::ClassType()->mName;
        return {};
    }
    change(*record);
    gpObjectManager->AddToDeleteList(record);
    return ToPayload(record);
}

// Returns whether the editor has taken the command as its own.
inline bool Send(const std::string& line, const std::vector<u8>& payload = {}) {
    KZArray<KZString> words;
    KZString(line.c_str()).Tokenize(" ", &words);
    return Editor().HandleDebugChannelCommand(words, payload.data(), static_cast<u32>(payload.size()));
}

// Sends a sub-command, and waits as the debug channel would before the next one.
inline Until Do(const std::string& subCommand) {
    EXPECT_TRUE(Send("editorcommand " + subCommand));
    return Settled();
}

// A file in the test's temporary folder.
inline std::string GetPath(const char* name) {
    return std::string(std::getenv("XDG_DATA_HOME")) + "/" + name;
}

// The level.

inline Block* Place(u32 id, i32 x, i32 y, bool connectRoad = false) {
    Editor().SetBrushToBlock(id);
    if (connectRoad && !World().mRoadBlocks.empty())
        Editor().GetBrush().mLastRoad = World().mRoadBlocks.back();
    Editor().GetBrush().MoveTo(CellCentre({x, y, 0}), 30, false);
    Editor().StampBrush(connectRoad);
    Editor().GetBrush().Clear();
    return World().mBlocks.back();
}

inline void Select(std::initializer_list<u32> indices) {
    Editor().ClearSelection();
    for (const u32 index : indices)
        Editor().AddToSelection(index);
}

inline std::vector<u32> GetIndices(const BlockList& blocks) {
    std::vector<u32> indices;
    for (const Block* block : blocks)
        indices.push_back(block->mEditorIndex);
    return indices;
}

inline std::vector<u32> GetSelected() {
    return GetIndices(Editor().GetSelection());
}

inline std::string Describe(const KZVector3& v) {
    return KZFormat("%ld %ld %ld", std::lround(v.x), std::lround(v.y), std::lround(v.z)).GetUtf8Ptr();
}

inline std::string GetPlace(u32 index) {
    return Describe(World().mBlocks.at(index)->GetPosition());
}

inline std::vector<u32> GetNeighbours(u32 index) {
    BlockList neighbours;
    if (const auto* road = dynamic_cast<RoadBlock*>(World().mBlocks.at(index).Get()))
        road->GetConnectedBlocks(&neighbours);
    std::vector<u32> indices = GetIndices(neighbours);
    std::ranges::sort(indices);
    return indices;
}

// The blocks, roads and groups as text. It also checks that the indices and the voxel map agree with the blocks.
inline std::string DescribeLevel() {
    std::ostringstream text;
    for (u32 i = 0; i < World().mBlocks.size(); ++i) {
        Block* block = World().mBlocks[i];
        EXPECT_EQ(block->mEditorIndex, i);
        const KZArray<VoxelCoord> cells = GetCells(*block); // Two voxels of a tilted block may share a cell.
        for (const VoxelCoord& cell : cells)
            EXPECT_EQ(std::ranges::count(Editor().GetVoxelCollision().GetBlocksAt(cell), block),
                      std::ranges::count(cells, cell));
        const bool keepsName = block->IsSpawnBlock() || block->IsPowerCoreHousing();
        text << block->GetDescription()->mId << " '" << (keepsName ? block->GetName().GetView() : "")
             << "' at " << GetPlace(i) << " facing " << Describe(block->GetWorldPlacement().mForward * 100.0f)
             << " joined to " << testing::PrintToString(GetNeighbours(i));
        if (const std::string up = Describe(block->GetWorldPlacement().mUp * 100.0f); up != "0 0 100")
            text << ", up " << up;
        if (block->GetAnimationIndex() >= 0)
            text << ", animation " << block->GetAnimationIndex();
        for (const BlockTransform& transform : block->mTransforms) {
            if (block->mTransforms.size() > 1 || transform.mTargetPosition != block->GetPosition())
                text << ", " << transform.mName.GetView() << " " << Describe(transform.mTargetPosition);
        }
        text << "\n";
    }
    for (const BlockGroup& group : World().mBlockGroups)
        text << group.mName.GetView() << group.mVisible << group.mSelectable
             << testing::PrintToString(group.mBlockIndices) << "\n";
    return text.str();
}

// The user.

inline Until MoveCursorTo(host::window::Point pixel) {
    gpGameManager->GetWindow()->SetCursorPosition(pixel);
    GetDevices().MoveMouse(1, 0);
    return Frames(3);
}

inline host::window::Point ToPixel(const KZVector3& point) {
    KZVector3 screen;
    EXPECT_TRUE(Editor().GetCamera()->WorldToScreen(point, screen));
    const host::window::Size size = gpGameManager->GetWindow()->GetSize();
    return {static_cast<i32>(std::lround((1 + screen.x) * size.mWidth / 2)),
            static_cast<i32>(std::lround((1 - screen.y) * size.mHeight / 2))};
}

// Points at the middle of the cell's floor.
inline Until PointAt(i32 x, i32 y) {
    return MoveCursorTo(ToPixel(CellCentre({x, y, 0}) - KZVector3(0, 0, cVoxelSize / 2)));
}

inline Until Hold(KZInputCode key, bool isDown) {
    GetDevices().SetKey(static_cast<u8>(key), isDown);
    return Frames(2);
}

inline Until HoldButton(u32 button, bool isDown) {
    GetDevices().SetMouseButton(button, isDown);
    return Frames(3);
}

inline GameScript PressWith(KZInputCode modifier, KZInputCode key) {
    co_await Hold(modifier, true);
    co_await Press(key);
    co_await Hold(modifier, false);
}

// Runs the script in an empty level.
inline void Edit(const std::function<GameScript()>& script) {
    gEditorReplyListener = &OnReply;
    Play(
        [&]() -> GameScript {
            co_await Settled();
            TakeReplies();
            co_await script();
        },
        {"-mode", "EditorMode", "-windowsize", "1280", "720"});
    gEditorReplyListener = nullptr;
}
