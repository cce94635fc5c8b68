// Reads any bytes as the file of a record and as the snapshot of a network object. What can be read as a
// record can also be written, and read again.

#include "engine/core/app/kzengineclasses.h"
#include "engine/fileio/kzserialize.h"
#include "game/gameclasses.h"
#include "game/core/descriptions/networkobjects.h"

#include <cstdlib>

static KZOwned<KZSerializable> Read(const u8* data, u64 size) {
    KZStream stream;
    stream.AttachBuffer(data, size);
    KZSerializeContext context;
    KZOwned<KZSerializable> record;
    if (!KZSerializeContext::SerializeVersion(&context, &stream, false) ||
        !KZSerialize(&context, &stream, false, &record)) {
        DestroySerializableObject(record);
        return nullptr;
    }
    return record;
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    static const bool isReady = [] {
        InstallGameFactories();
        InstallEngineFactories();
        KZClassTypes::Create();
        SetPlainSerializableHooks();
        return true;
    }();
    KZStream snapshot;
    snapshot.AttachBuffer(data, size);
    MobNetworkObject().SerializeSnapshot(KZSnapshotKind::Full, &snapshot, false);

    KZOwned<KZSerializable> record = Read(data, size);
    if (!isReady || !record)
        return 0;

    KZStream written;
    written.OpenGrowingBuffer();
    KZSerializeContext context;
    if (!KZSerializeContext::SerializeVersion(&context, &written, true) ||
        !KZSerialize(&context, &written, true, &record))
        std::abort();
    DestroySerializableObject(record);
    record = Read(written.GetBuffer(), written.GetSize());
    if (!record)
        std::abort();
    DestroySerializableObject(record);
    return 0;
}
