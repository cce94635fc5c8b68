#include "game/core/blocks/spawnblock.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "game/core/blocks/blockeditorproperties.h"

bool SpawnBlock::InitializeBlock(BlockDescription* description) {
    return InitializeAs(description, BlockAttributeFlags::Spawn, "spawn");
}

KZVector3 SpawnBlock::GetGroundPosition() const {
    const KZBoundingBox bounds = GetVoxelBounds();
    if (!bounds.IsValid())
        return GetPosition();
    const KZVector3 middle = bounds.GetCenter();
    return {middle.x, middle.y, bounds.mMax.z - cVoxelSize}; // Mobs walk on the floor of the top layer.
}

BlockEditorProperties* SpawnBlock::CreateEditorProperties(const KZVector3Int<i32>& gridCoordinates) const {
    auto* properties = KZCreate<SpawnBlockEditorProperties>();
    properties->FillFromTarget(this, gridCoordinates);
    return properties;
}

void SpawnBlock::HandleMessage(KZMessage* message) {
    if (const auto* properties = dynamic_cast<SpawnBlockEditorProperties*>(ReadEditorProperties(message))) {
        SetName(properties->mName);
        mIsEntry = properties->mIsEntry;
        mIsExit = properties->mIsExit;
        mPlayerPermissions = static_cast<i32>(properties->mPlayerPermissions);
    }
    Block::HandleMessage(message);
}

bool SpawnBlock::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    const auto field = [&](auto* member) { return KZSerialize(context, stream, isWriting, member); };
    u32 version = 1;
    KZString name = GetName();
    const bool ok = Block::Serialize(context, stream, isWriting) && field(&version) &&
                    (version == 0 || (field(&name) && field(&mIsEntry) && field(&mIsExit)));
    SetName(name);
    return ok;
}
