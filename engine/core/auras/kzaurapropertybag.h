#pragma once

// The auras on a game object, and the properties that they change.
//
// Until the auras are built a bag has neither.

#include "engine/core/kzruntimehandle.h"
#include "engine/fileio/kzserializable.h"

class KZMessage;

class KZAuraPropertyBag : public KZSerializable {
public:
    // False, and nothing written, for a property that the bag lacks.
    bool GetValue(u8 /*propertyId*/, f32* /*out*/) { return false; }

    void ApplyAuraStack(KZMessage* /*message*/) {}
    void RemoveAuraStacks(const KZString& /*auraName*/, f32 /*stacks*/) {}
    void RemoveAllAuras() {}
    void Update(f32 /*deltaTime*/) {}

    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

    RuntimeHandle mOwnerHandle = cNoHandle;
    u32 mTargetMask = 0; // which auras may land on the object

    KZ_CLASS(KZAuraPropertyBag, KZSerializable)
};
