#pragma once

// What the level editor shows and changes of an object. Each kind of object has a record of its own, derived
// from this one; the message that brings the changes holds any of them.

#include "engine/fileio/kzrecord.h"

struct GameObjectEditorProperties : KZSerializable {
    KZArray<u32> mMsgTgtHandles; // the objects that it describes

    KZ_RECORD(GameObjectEditorProperties, KZSerializable, 0, 0x3E71F6CC, mMsgTgtHandles)
};
