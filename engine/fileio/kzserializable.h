#pragma once

// The base classes of all reflected classes.
//
// KZTypedClass is an object that knows its class at run time. KZSerializable can also be written to and read
// from streams. A reflected class needs one line at the end of its body:
//     class KZMessageTarget : public KZSerializable {
//         ...
//         KZ_CLASS(KZMessageTarget, KZSerializable)
//     };
// A class with serialised members uses KZ_RECORD (kzrecord.h) instead, which includes KZ_CLASS.

#include "engine/fileio/kzclasstable.h"
#include "engine/fileio/kzclasstypes.h"
#include "engine/utilities/kzsafeptr.h"

class KZSerializeContext;
class KZStream;
class KZString;
struct KZRecordType;

// Gives a class the run-time type and the memory category from its row in the class table. A nested class
// uses its full name.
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

    // The object manager calls this as the last step of registering the object.
    virtual void Initialize() {}

    virtual const KZClassType* GetClassType() const { return nullptr; }
    virtual u32 GetTypeHash() const { return 0; }

    // Returns true if the object is of the class or of a derived class.
    virtual bool IsA(u32 /*typeHash*/) const { return false; }
    bool IsA(const KZClassType* type) const { return type && IsA(type->mTypeHash); }

    // This is cUnregistered until the object manager registers the object, and the type hash afterwards.
    u32 mStateWord = cUnregistered;
};

class KZSerializable : public KZTypedClass {
public:
    // Adds every object that the record owns to the object manager's delete list and sets the pointers to
    // null. A record's destructor does not do this.
    virtual void DestroyOwnedObjects();

    // Writes the object at the stream's position, or reads it from there. Call it through
    // KZSerializeContext::SerializeObject, which runs the steps around it.
    virtual bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting);

    // Writes or reads a single member without a header. A dotted name such as "mSettings.mOffset.x" selects a
    // part of a record, vector or colour. Returns false if no member has the name.
    virtual bool SerializeMemberByName(KZSerializeContext* context, const KZString& name, KZStream* stream,
                                       bool isWriting);

    virtual bool PreSerialize(KZSerializeContext* /*context*/, bool /*isWriting*/) { return true; }
    virtual bool PostSerialize(KZSerializeContext* /*context*/, bool /*isWriting*/) { return true; }

    // Called after each member that SerializeMemberByName has handled itself.
    virtual void OnMemberSerialized(KZSerializeContext* /*context*/, const KZString& /*name*/,
                                    void* /*member*/, bool /*isWriting*/, bool /*ok*/) {}

    // Called once for each object when the whole pass has ended. This is the place to resolve the names in a
    // record.
    virtual bool OnSerializeComplete(KZSerializeContext* /*context*/, bool /*isWriting*/) { return true; }

    // Returns the list of serialised members, or null if the class has none.
    virtual const KZRecordType* GetRecordType() const { return nullptr; }
    static const KZRecordType* RecordType() { return nullptr; }

    KZ_CLASS(KZSerializable, KZTypedClass)
};

// Creates an object of the class, or returns null if the hash is unknown or the class is abstract. The object
// manager normally creates and deletes these objects. A program without one installs its own hooks, or the
// ones below, which delete objects immediately.
KZTypedClass* CreateSerializableByTypeHash(u32 typeHash);
void DestroySerializableObject(KZTypedClass* object);
void SetSerializableHooks(KZTypedClass* (*create)(const KZClassType* type),
                          void (*destroy)(KZTypedClass* object));
void SetPlainSerializableHooks();
