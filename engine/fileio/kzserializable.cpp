#include "engine/fileio/kzserializable.h"

#include "engine/fileio/kzserializecontext.h"

#include <cstdint>

static KZTypedClass* (*sCreate)(const KZClassType* type) = nullptr;
static void (*sDestroy)(KZTypedClass* object) = nullptr;

void KZTypedClass::Validate() const {
    const auto address = reinterpret_cast<std::uintptr_t>(this);
    if (!KZ_ASSERT(mStateWord != cUnregistered,
                   "This object ( %#lx ) does not appear to have been initialized. Ensure that it was "
                   "instantiated using KZCreate and NOT new",
                   address))
        return;
    KZ_ASSERT(
        mStateWord == GetTypeHash(),
        "Type hash ( %d ) does not equal stored type hash ( %d )!  This object ( %#lx ) may be corrupted!",
        GetTypeHash(), mStateWord, address);
}

KZTypedClass* CreateSerializableByTypeHash(u32 typeHash) {
    const KZClassType* type = KZClassTypes::FindByTypeHash(typeHash);
    if (!type || type->mIsAbstract || !KZ_ASSERT(sCreate, "We don't have an object manager yet!"))
        return nullptr;
    return sCreate(type);
}

void DestroySerializableObject(KZTypedClass* object) {
    if (object && KZ_ASSERT(sDestroy, "We don't have an object manager yet!"))
        sDestroy(object);
}

void SetSerializableHooks(KZTypedClass* (*create)(const KZClassType* type),
                          void (*destroy)(KZTypedClass* object)) {
    sCreate = create;
    sDestroy = destroy;
}

void SetPlainSerializableHooks() {
    SetSerializableHooks([](const KZClassType* type) { return type->NewInstance(); },
                         [](KZTypedClass* object) {
                             object->ReleaseSafePointers();
                             if (object->IsA(KZSerializable::cTypeHash))
                                 static_cast<KZSerializable*>(object)->DestroyOwnedObjects();
                             delete object;
                         });
}
