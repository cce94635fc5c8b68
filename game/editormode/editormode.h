#pragma once

// The level editor. It has no screens: the user edits with mouse and keys in the window, and a tool such as kzdebug
// sends text commands over the debug channel and gets replies. docs/editor.md is the guide.
//
// Everything here belongs to the Update job. The operations below need a world, and there is none while a level
// loads. Between two operations every block's mEditorIndex is its place in the world's list, and the voxel map
// agrees with the blocks, except for those that the mouse is moving.

#include "engine/math/kzrays.h"
#include "game/core/descriptions/blocktransform.h"
#include "game/core/world/gameworldmode.h"
#include "game/editormode/commandhistorymanager.h"
#include "game/editormode/editoroverlay.h"
#include "game/editormode/workshoppackage.h"

#include <functional>
#include <memory>
#include <optional>
#include <span>

class EditorModeCameraComponent;
struct EditorModeSettings;
class FlightSimCameraComponent;
struct GameObjectEditorProperties;
class GameplayModeCameraComponent;
struct KZMouseState;
class ReticleObject;
class RoadBlock;
class RoadEdge;
class WorldGridPartition;

enum class EditorEditState : u32 { Select = 1, Brush, RectangleSelect, RectangleUnselect, DragMove };
enum class EditorCameraMode : u32 { Orbit, Flight, Gameplay };

class EditorMode : public GameWorldMode {
public:
    // What the cursor points at: a cell of a block, or one on the grid plane.
    struct Hover {
        VoxelCoord mCell;
        KZVector3 mPoint;
        KZVector3 mNormal; // of the face; zero on the plane
        bool mIsOnPlane = false;
    };

    EditorMode();
    ~EditorMode() override;

    // The level (editormode.cpp).

    // Returns true while the editor is loading, saving or taking a checkpoint. The tool's next command waits for that.
    bool IsBusy();
    // The level is written in the second update from now. A play test starts after that, unless writing failed.
    void RequestSave(const KZString& path);
    void RequestPlayTest(const KZString& path);
    // Asks the user to give up unsaved changes, and returns false if the editor shall stay open.
    bool MayClose();
    // Writes a level with unsaved changes into a new file beside its own. Returns the name, or nothing if all is saved.
    KZFileName KeepUnsavedLevel();
    // These take effect in the next update. If the file cannot be read, the open level stays.
    void RequestLoad(const KZString& path);
    void RequestNewLevel();

    // The history. However many requests come in one frame, the next update takes one checkpoint.
    void RequestCheckpoint();
    // Call this for a change that adds no step to the history. The next checkpoint then includes it.
    void NoteChangeWithoutCheckpoint() { mCommandHistory.RequireWholeCopy(); }
    void TakeRequestedCheckpoint();
    void ResetHistory();
    void Undo();
    void Redo();
    const CommandHistoryManager& GetHistory() const { return mCommandHistory; }
    // The history calls these. RepeatStamps adds the stamped blocks to the world, and selects the blocks with the
    // given indices.
    bool SerializeCheckpoint(KZSerializeContext* context, KZStream* stream, bool isWriting);
    void RepeatStamps(std::span<const CommandHistoryManager::Stamp> stamps, std::span<const u32> selection);

    void SendGameWorldProperties();
    void SendWorldBlockList();

    // The tool's commands (editorcommands.cpp). Returns false for a command that is not the editor's.
    bool HandleDebugChannelCommand(const KZArray<KZString>& words, const void* payload, u32 payloadSize);
    // The words are those after "editorcommand".
    void ExecuteEditorCommand(std::span<const KZString> words);

    // The view (editorview.cpp).

    void ApplyCameraExtentsMode(EditorCameraMode mode);
    EditorCameraMode GetCameraMode() const { return mCameraExtentsMode; }
    KZGameCamera* GetCamera() const;
    void CentreOnSelection();
    void SetRoadsVisible(bool visible);
    // Returns null if the cursor is not on a block that can be selected.
    Block* PickBlockUnderCursor();
    // Also moves the brush.
    void UpdateHover();
    const std::optional<Hover>& GetHover() const { return mHover; }
    i32 GetGridStep() const { return cGridIncrements[mGridIncrementIndex]; }

    // The selection and the brush (editorblocks.cpp). Every change of the level requests a checkpoint.

    EditorEditState GetEditState() const { return mEditState; }
    // Leaving Brush clears the brush, and entering it clears the selection.
    void SetEditState(EditorEditState state);
    // Puts down the blocks that the mouse is carrying or dragging.
    void FinishMouseAction();

    // The first block carries the gizmo. A block may be listed twice.
    const BlockList& GetSelection() const { return mSelectedBlocks; }
    // The tool gets a new record of what is selected next, even if it is the same blocks, which may have moved.
    void ClearSelection();
    // An index outside the world's list is ignored.
    void AddToSelection(u32 index);
    void InvertSelection();
    // Moves the blocks by a number of grid steps on each axis.
    void MoveSelection(const KZVector3& steps);
    // Each block turns about its own centre.
    void RotateSelectionAboutVertical(f32 degrees);
    void RandomizeSelectionRotation();
    void ReplaceSelectedBlocks(u32 blockId);
    // Asks the user before it deletes blocks with keyframes, unless that is already confirmed.
    void DeleteSelectedBlocks(bool confirmed);
    // Connects or disconnects two selected road blocks. With one, it gives the whole road the settings of its end.
    void ApplyRoadTool();
    // Takes ownership of the record. Returns false, and changes nothing, if a value is invalid or a target is gone.
    bool ApplyProperties(GameObjectEditorProperties* properties);

    BlockBrush& GetBrush() { return mBrush; }
    void SetBrushToBlock(u32 blockId);
    bool LoadBrush(const KZString& path);
    bool SaveBrush(const KZString& path) { return mBrush.Save(path); }
    void RotateBrushQuarterTurn();
    void TakeSelectionIntoBrush(bool removeFromWorld);
    // Places copies of the brush's blocks. With connectRoad, a single road block is connected to the one that was
    // placed before it.
    void StampBrush(bool connectRoad);
    const VoxelCollision& GetVoxelCollision() const { return mVoxelCollision; }

    // Groups (editorgroups.cpp), which the world keeps. An unknown index is ignored.

    bool AddBlockGroup(const KZString& name);
    void RemoveBlockGroup(u32 index);
    void SelectBlockGroup(u32 index, bool additive);
    void SetBlockGroupName(u32 index, const KZString& name);
    void SetBlockGroupFlag(u32 index, bool BlockGroup::*flag, bool value);
    void SetBlockGroupToSelection(u32 index);

    // Keyframes (editorkeyframes.cpp). The first one is the root, where the blocks rest. It always stays first.

    void SetBlockTransformationMode(bool enabled);
    void AddKeyframe(const KZString& name);
    void DeleteKeyframe(u32 index);
    void ModifyKeyframe(u32 index, const KZString& name, f32 duration);
    void ChangeKeyframe(u32 index);
    void SwapKeyframe(i32 offset);
    // The text lists times and names, separated by commas or semicolons.
    void SetKeyframeEvents(const KZString& text);
    void ToggleSelectionForcedInKeyframe();
    // Also returns to the root.
    void SendKeyframeList();

    void Initialize() override;
    void Activate() override;
    void Deactivate() override;
    void OnLoadComplete() override;
    void Reset() override;
    void Shutdown() override;
    void FixedUpdate(f32 deltaTime) override;
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;
    void OnWindowClose() override;

    bool mShowGrid = true;
    bool mShowRoads = true;
    bool mShowVoxelWireframe = false;
    bool mGridLockedSelection = false; // A rectangle then ignores the blocks beyond the grid plane.
    u32 mBlockKindFilter = ~0u; // BlockAttributeFlags; all ones also accepts scenery, which has no flags
    i32 mGridHeight = 0;
    WorkshopPackage mWorkshopPackage;

protected:
    void OnWorldLoaded() override;
    bool SerializeWorld(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    static constexpr i32 cGridIncrements[] = {1, 5, 10, 15, 30};
    static constexpr i32 cNoAxis = -1;

    enum class SaveState : u8 { Idle, Requested, ReadyToWrite };
    // The level that was open when a load began.
    struct PreviousLevel {
        CommandHistoryManager::Bytes mCheckpoint;
        CommandHistoryManager mHistory;
        KZArray<BlockTransformEditorData> mKeyframes;
        u32 mCurrentKeyframe;
    };

    // editormode.cpp
    void ResetEditorState();
    void LoadLevel(const KZString& path);
    void StartWithoutFile();
    void WriteLevel();
    void StartPlayTest(const KZString& path);
    void StepHistory(i32 direction);
    void SendLevelState(bool isDirty);
    void ReportSelection();

    // editorview.cpp
    void CreateView();
    void DestroyView();
    KZRayPickResult GetCursorRay() const;
    Block* PickBlockAlongRay(KZRayPickResult& ray);
    void HoverOverBlock(Block* block, const KZRayPickResult& ray);
    void PlaceReticle();
    KZBoundingBox ComputeLevelBounds() const;
    void DrawOverlays();
    void DrawGizmo();
    void DrawBlockMarks();
    void DrawHover();

    // editorinput.cpp
    void HandleEditorInput();
    void HandleViewKeys();
    void HandleEditKeys();
    void HandleMouse(const KZMouseState& mouse);
    void HandleDrag();
    // Whether a drag may stamp the brush where it is.
    bool CanPaint() const;
    void PaintWithBrush();
    void PickUpHoveredBlock();
    void DragAlongAxis();
    void SelectHovered(bool replace);
    void SelectInRectangle(bool toUnselect);
    void ApplyUnselection();
    void StampBrushAtCursor();

    // editorblocks.cpp
    bool IsEligible(Block* block) const;
    BlockList GetDistinctSelection() const;
    void AddBlockToWorld(Block* block);
    // Deletes the blocks. With healRoads, the two neighbours of a deleted road block are connected.
    void RemoveBlocksFromWorld(const BlockList& blocks, bool healRoads);
    void UnmarkSelectedBlocks();
    void MoveBlockToCell(Block* block, const VoxelCoord& cell);
    void RotateSelection(const std::function<f32()>& getDegrees);
    void OnBlocksChanged();
    void RebuildVoxelCollision();
    void ScanSpawnNumbers();
    KZString GetNextSpawnName();

    // editorgroups.cpp
    BlockGroup* GetGroup(u32 index) const;
    void ApplyGroupFlags(const BlockGroup& group, bool visible, bool selectable);
    void ApplyBlockGroups();
    void JoinNewestCheckpoint();

    // editorkeyframes.cpp
    void StoreKeyframeOnBlock(Block* block);
    void StoreKeyframeOnBlocks();
    void ShowKeyframe(u32 index);
    void CommitKeyframes(bool returnToRoot);
    bool IsKeyframeNameFree(const KZString& name) const;

    KZSafePtr<KZAsset> mGlobalSettingsAsset, mSettingsAsset; // each with a reference

    SaveState mSaveState = SaveState::Idle;
    KZString mSavePath;
    bool mSwitchToGameplayAfterSave = false;
    bool mIsLevelChangeQueued = false;
    bool mIsLoadingFile = false;
    std::optional<PreviousLevel> mPreviousLevel;
    CommandHistoryManager mCommandHistory{this};
    bool mCheckpointRequested = false;

    EditorEditState mEditState = EditorEditState::Select;
    BlockList mSelectedBlocks;
    BlockBrush mBrush;
    VoxelCollision mVoxelCollision;
    std::unique_ptr<WorldGridPartition> mRoadGrid; // deleted by each change, and rebuilt by the next pick
    u32 mSpawnCounter = 0;

    KZArray<BlockTransformEditorData> mKeyframes; // never empty while there is a world
    u32 mCurrentKeyframe = 0;
    bool mBlockTransformationMode = false;

    // The selection that was last reported to the tool.
    KZSafePtr<RoadEdge> mReportedRoadEdge;
    BlockList mReportedBlocks;

    // The view.
    KZSafePtr<KZGameCamera> mCameraObject; // owned, with its three components
    EditorModeCameraComponent* mOrbitCamera = nullptr;
    FlightSimCameraComponent* mFlightCamera = nullptr;
    GameplayModeCameraComponent* mGameplayCamera = nullptr;
    EditorCameraMode mCameraExtentsMode = EditorCameraMode::Orbit;
    f32 mFieldOfView = 0.0f;           // for the other two cameras; the gameplay camera sets its own
    KZSafePtr<ReticleObject> mReticle; // owned
    std::unique_ptr<EditorOverlay> mOverlay;
    u32 mGridIncrementIndex = std::size(cGridIncrements) - 1;
    i32 mVisibilityGridHeight = 0; // in voxels
    bool mShowVisibilityGrid = false;
    bool mRoadModelFlag = false;

    // The mouse. The cursor and the rectangle are in screen space, and the two positions in pixels.
    KZVector2 mCursor;
    std::optional<Hover> mHover;
    i32 mHoveredAxis = cNoAxis;
    bool mOverlapKeyHeld = false; // The cursor then looks through blocks at the grid plane.
    bool mDragPainted = false;    // The brush has been stamped during this press.
    bool mCarrying = false;       // The brush holds blocks of the world.
    bool mPickTested = false;     // This press can no longer select a block.
    bool mButtonRearmed = true;   // The button has been up since blocks were picked up.
    KZVector2 mPressPosition, mLastDragPosition;
    std::optional<KZVector3> mPaintStart;  // where the press found the brush, until a drag has painted there
    KZVector3 mDragReference, mGrabbedTip; // of the gizmo, when the drag began
    KZVector2 mRectangleStart;
    BlockList mKeptBlocks;       // what was selected when the rectangle began
    BlockList mUnselectedBlocks; // what lies in a rectangle that unselects

    KZ_CLASS(EditorMode, GameWorldMode)
};

// Returns every command of the editor with its parameters.
KZArray<KZString> GetEditorCommandUsages();
