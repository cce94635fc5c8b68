#pragma once

// The pieces that levels are built of.

#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"
#include "engine/math/kzvector.h"
#include "engine/utilities/kzstringpair.h"

// The first of Road, Spawn, Buildable, PowerCoreHousing and Light that is set decides the block's class.
KZ_FLAGS(BlockAttributeFlags, u32, PowerCoreHousing = 0x01, Walkable = 0x02, Buildable = 0x04, Road = 0x10,
         Spawn = 0x20, Light = 0x80,
         EditorOnly = 0x100, // Outside the editor, the block is kept out of the world's grid.
         PointerTarget = 0x200);

KZ_ENUM(WalkableOverride, u16, AsDescription, Walkable, NotWalkable);
KZ_ENUM(LightType, u8, Point);

struct BlockDescription : KZSerializable {
    u32 mId = 0; // levels refer to the block type by this id
    BlockAttributeFlags mAttributeFlags{};
    KZString mBlockMidAssetName;
    KZArray<KZVector3> mGridVoxels; // the cells that it fills, in its own frame
    KZString mAuraBoneAttachment;
    KZArray<KZStringPair> mEventMap; // maps animation events to the named events that they trigger
    KZString mOnLoadAnimationBucketName;
    bool mRestartOnReload = false; // has no effect
    KZString mStringTags;

    // These members are used by the editor.
    KZString mNameLocalized;
    KZString mBlockEditorThumbnail;
    bool mHideInEditor = false;
    bool mIsEditorOnlyMid = false; // Outside the editor, the block is kept out of the world's grid.

    KZ_RECORD(BlockDescription, KZSerializable, 5, 0xAEFC07CB, mAttributeFlags, mAuraBoneAttachment,
              mBlockEditorThumbnail, mBlockMidAssetName, mEventMap, mGridVoxels, mHideInEditor, mId,
              mIsEditorOnlyMid, mNameLocalized, mOnLoadAnimationBucketName, mRestartOnReload, mStringTags)
};
