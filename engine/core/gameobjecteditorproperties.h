#pragma once

// What the level editor shows and changes of an object. Each kind of object has a record of its own, derived
// from this one; the message that brings the changes holds any of them.

#include "engine/core/kzruntimehandle.h"
#include "engine/fileio/kzrecord.h"

class KZMessageTarget;

struct GameObjectEditorProperties : KZSerializable {
    KZArray<RuntimeHandle> mMsgTgtHandles; // the objects that it describes

    void AddMessageTarget(const KZMessageTarget* target);

    KZ_RECORD(GameObjectEditorProperties, KZSerializable, 0, 0x3E71F6CC, mMsgTgtHandles)
};
