#pragma once

// Base class for the properties of an object that the level editor shows and changes. Each kind of object
// derives its own record, and the message that carries an edit can hold any of them.

#include "engine/core/kzruntimehandle.h"
#include "engine/fileio/kzrecord.h"

class KZMessageTarget;

struct GameObjectEditorProperties : KZSerializable {
    KZArray<RuntimeHandle> mMsgTgtHandles; // the objects that it describes

    void AddMessageTarget(const KZMessageTarget* target);

    KZ_RECORD(GameObjectEditorProperties, KZSerializable, 0, 0x3E71F6CC, mMsgTgtHandles)
};
