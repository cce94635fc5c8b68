#pragma once

// The roots of all reflected classes.
//
// KZTypedClass: an object that knows its class at run time. KZSerializable: one that streams can hold. A
// class joins by one line at the end of its body:
//     class KZMessageTarget : public KZSerializable {
//         ...
//         KZ_CLASS(KZMessageTarget, KZSerializable)
//     };
// A class whose members are stored uses KZ_RECORD of kzrecord.h instead, which includes this.

#include "engine/fileio/kzclasstable.h"
#include "engine/fileio/kzclasstypes.h"
#include "engine/utilities/kzsafeptr.h"

class KZSerializeContext;
class KZStream;
class KZString;
struct KZRecordType;

// The run-time type and the memory of a class, as its row of the class table gives them. A nested class goes
// by its full name.
#define KZ_CLASS(Class, Base)                                                                               \
public:                                                                                                     \
    static constexpr std::string_view cClassName = #Class;                                                  \
    static constexpr u32 cClassIndex = KZClassTable::Find(cClassName);                                      \
    static constexpr u32 cTypeHash = KZClassTable::cRows[cClassIndex].mTypeHash;                            \
    static_assert(KZClassTable::cRows[cClassIndex].mBase == Base::cClassName, "not its base in the table"); \
    static const KZClassType* ClassType() {                                                                 \
        return &KZClassTypes::sRecords[cClassIndex];                                                        \
    }                                                                                                       \
    const KZClassType* GetClassType() const override {                                                      \
        return ClassType();                                                                                 \
    }                                                                                                       \
    u32 GetTypeHash() const override {                                                                      \
        return cTypeHash;                                                                                   \
    }                                                                                                       \
    using KZTypedClass::IsA;                                                                                \
    bool IsA(u32 typeHash) const override {                                                                 \
        return typeHash == cTypeHash || Base::IsA(typeHash);                                                \
    }                                                                                                       \
    KZ_MEMORY_OF(KZClassTable::cRows[cClassIndex].mCategory);

class KZTypedClass : public KZSafePtrType {
public:
    static constexpr std::string_view cClassName = "KZTypedClass";
    static constexpr u32 cTypeHash = 0;
    static constexpr u32 cUnregistered = 9;

    // Asserts that the object manager knows this object, so that it was made by KZCreate and not by new.
    void Validate() const override;

    // Called by the object manager, last when it registers the object.
    virtual void Initialize() {}

    virtual const KZClassType* GetClassType() const { return nullptr; }
    virtual u32 GetTypeHash() const { return 0; }

    // Whether the object is of the class or of one derived from it.
    virtual bool IsA(u32 /*typeHash*/) const { return false; }
    bool IsA(const KZClassType* type) const { return type && IsA(type->mTypeHash); }

    // The type hash once the object manager has registered the object, cUnregistered before.
    u32 mStateWord = cUnregistered;
};

class KZSerializable : public KZTypedClass {
public:
    // Hands every owned object of the record to the object manager's delete list and leaves empty slots. A
    // record's destructor does not do this.
    virtual void DestroyOwnedObjects();

    // Writes the object at the stream's position, or reads it from there. Call it through
    // KZSerializeContext::SerializeObject, which runs the steps around it.
    virtual bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting);

    // Writes or reads one member in its own stored form, without a header. The name may go on into a record,
    // vector or colour: "mSettings.mOffset.x". False when no member has the name.
    virtual bool SerializeMemberByName(KZSerializeContext* context, const KZString& name, KZStream* stream,
                                       bool isWriting);

    virtual bool PreSerialize(KZSerializeContext* /*context*/, bool /*isWriting*/) { return true; }
    virtual bool PostSerialize(KZSerializeContext* /*context*/, bool /*isWriting*/) { return true; }

    // After each member that SerializeMemberByName handled itself.
    virtual void OnMemberSerialized(KZSerializeContext* /*context*/, const KZString& /*name*/,
                                    void* /*member*/, bool /*isWriting*/, bool /*ok*/) {}

    // Once for each object when the whole pass is over: the place to resolve what the record names.
    virtual bool OnSerializeComplete(KZSerializeContext* /*context*/, bool /*isWriting*/) { return true; }

    // The list of stored members; null for a class without one.
    virtual const KZRecordType* GetRecordType() const { return nullptr; }
    static const KZRecordType* RecordType() { return nullptr; }

    KZ_CLASS(KZSerializable, KZTypedClass)
};

// An object of the class, or null when the hash is unknown or the class is abstract. The object manager makes
// and deletes it; programs without one set hooks of their own, or these: objects that die at once.
KZTypedClass* CreateSerializableByTypeHash(u32 typeHash);
void DestroySerializableObject(KZTypedClass* object);
void SetSerializableHooks(KZTypedClass* (*create)(const KZClassType* type),
                          void (*destroy)(KZTypedClass* object));
void SetPlainSerializableHooks();
