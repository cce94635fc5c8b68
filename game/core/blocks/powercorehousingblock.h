#pragma once

// The block that holds the power cores, one on each of the bones l_core_01, l_core_02 and so on. Its path graph
// and the spawn messages find it by GetName, which is empty until it is set. During a mission its effects run only while
// it holds a core.

#include "game/core/blocks/block.h"

class PowerCoreHousingBlock : public Block {
public:
    static constexpr u16 cMostCores = 255; // A level that claims more is refused.

    u16 mMaxCores = 24;
    u16 mInitialCores = 24;

    // A slot is the index of a core's bone. The result is 0 when the housing is full.
    u16 TakeFreeSlot();
    // Takes the slot that a restored or replicated core sits on. Does nothing when it is not free.
    void TakeSlot(u16 slot);
    void ReturnSlot(u16 slot);
    u32 GetNumFreeSlots() const { return static_cast<u32>(mFreeCoreSlots.size()); }
    // Makes every slot free.
    void InitializeCoreSlots();

    // The world position of the bone l_buildpos, around which mobs walk. Without that bone it is the world's origin.
    KZVector3 GetBuildPosition() const;
    // Sets the position of that bone within the model. Tools call it, since their blocks have no drawables.
    void SetBuildOffset(const KZVector3& offset);

    void Initialize() override { SetName(KZString()); }
    bool InitializeBlock(BlockDescription* description) override;
    bool IsAnimating() const override { return true; }
    BlockEditorProperties* CreateEditorProperties(const KZVector3Int<i32>& gridCoordinates) const override;
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    KZArray<u16> mFreeCoreSlots; // used as a stack
    bool mSlotsPending = true;
    bool mHasBuildOffset = false;
    bool mHasCores = true;
    KZVector3 mBuildOffset;

    KZ_CLASS(PowerCoreHousingBlock, Block)
};
