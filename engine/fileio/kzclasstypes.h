#pragma once

// The registry of reflected classes: by type hash and by name, with a factory for each class that can be
// made. It is filled before the job threads start and only read afterwards.

#include "engine/fileio/kzclasstable.h"

#include <array>

class KZString;
class KZTypedClass;

struct KZClassType {
    u32 mTypeHash;
    KZTypedClass* (*mFactory)(); // allocates and constructs, nothing more; null for a class that has none
    const char* mName;
    u32 mBaseTypeHash; // 0 below KZTypedClass
    bool mIsAbstract;

    // A new object, or null: silently for an abstract class, with an assertion for one that has no factory.
    KZTypedClass* NewInstance() const;
};

class KZClassTypes {
public:
    static void Create();
    static void Destroy();

    static const KZClassType* FindByTypeHash(u32 typeHash);
    // The first match in ascending order of the hashes as signed numbers. Null for none and for an empty
    // name.
    static const KZClassType* FindByName(const KZString& name, bool caseInsensitive = false);

    // Whether the class is the base or descends from it, by the registry alone.
    static bool IsDerivedFrom(u32 typeHash, u32 baseTypeHash);

    // Gives classes their factories. Each folder calls this for its own classes, before anything makes
    // objects:  KZClassTypes::InstallFactories<Tower, BoostTower>();
    template <class... Classes>
    static void InstallFactories() {
        ((sRecords[Classes::cClassIndex].mFactory = []() -> KZTypedClass* { return new Classes; }), ...);
    }

    static std::array<KZClassType, KZClassTable::cNumRows> sRecords; // in the order of the table
};
