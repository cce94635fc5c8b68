#include "engine/core/auras/kzaurapropertybag.h"

#include "engine/fileio/kzserialize.h"

bool KZAuraPropertyBag::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    u32 version = 3;
    u32 numAuras = 0;
    u32 numProperties = 0;
    return KZSerialize(context, stream, isWriting, &version) &&
           KZSerialize(context, stream, isWriting, &numAuras) &&
           KZSerialize(context, stream, isWriting, &mTargetMask) &&
           KZSerialize(context, stream, isWriting, &numProperties) && numAuras == 0 && numProperties == 0;
}
