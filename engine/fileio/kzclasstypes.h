#pragma once

// The registry of reflected classes. It finds them by type hash or name and holds the factory of each class
// that can be instantiated. It is filled before the job threads start and is read-only afterwards.

#include "engine/fileio/kzclasstable.h"

#include <array>

class KZString;
class KZTypedClass;

struct KZClassType {
    u32 mTypeHash;
    KZTypedClass* (*mFactory)(); // only allocates and constructs; may be null
    const char* mName;
    u32 mBaseTypeHash; // 0 if the base is KZTypedClass
    bool mIsAbstract;

    // Returns a new object, or null if the class has no factory. A missing factory asserts unless the class
    // is abstract.
    KZTypedClass* NewInstance() const;
};

class KZClassTypes {
public:
    static void Create();
    static void Destroy();

    static const KZClassType* FindByTypeHash(u32 typeHash);
    // Returns the first match in ascending order of signed type hash. Returns null if there is none or the
    // name is empty.
    static const KZClassType* FindByName(const KZString& name, bool caseInsensitive = false);

    // Returns true if the class is the base or derives from it. It needs no instance.
    static bool IsDerivedFrom(u32 typeHash, u32 baseTypeHash);

    // Installs the factories of the classes. Each folder calls this for its own classes before any object is
    // created:
    //     KZClassTypes::InstallFactories<Tower, BoostTower>();
    template <class... Classes>
    static void InstallFactories() {
        ((sRecords[Classes::cClassIndex].mFactory = []() -> KZTypedClass* { return new Classes; }), ...);
    }

    static std::array<KZClassType, KZClassTable::cNumRows> sRecords; // in the order of the table
};
