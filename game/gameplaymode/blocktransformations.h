#pragma once

// Times the level's block transformations. It fires a transformation's events while the blocks move, and has the
// routes recalculated when they have arrived. It can also play all of a level's transformations in turn, which
// lets an author try them out.

#include "engine/core/kzruntimehandle.h"
#include "game/core/descriptions/blocktransform.h"

class BlockTransformations {
public:
    using List = KZArray<BlockTransformEditorData>;

    // Does nothing for an unknown name.
    void Start(const List& transformations, const KZString& name);
    void StartTest() { mIsTesting = true; }
    void FixedUpdate(const List& transformations, f32 deltaTime, RuntimeHandle sender);

    bool SerializeTest(KZSerializeContext* context, KZStream* stream, bool isWriting);
    bool SerializePendingEvents(KZSerializeContext* context, KZStream* stream, bool isWriting);

private:
    void UpdateTest(const List& transformations, f32 deltaTime, RuntimeHandle sender);

    bool mIsTesting = false;
    f32 mTestTime = 0.0f;
    u32 mTestIndex = 0;
    KZArray<BlockTransformEvent> mPendingEvents; // Their times count down.
};
