/*
 * Builds the class records at compile time and keeps a sorted index of pointers to them.
 * MakeRecords turns the class table into sRecords without factories, which InstallFactories later
 * fills in place. Create must run before any lookup, as the Find functions assert and return null
 * without the index, and IsDerivedFrom relies on them.
 */
#include "engine/fileio/kzclasstypes.h"

#include "engine/allocator/kzcontainers.h"
#include "engine/fileio/kzserializable.h"
#include "engine/utilities/kzstring.h"

#include <algorithm>

namespace {

// The records, sorted by signed type hash. This is null while the registry is not initialised.
KZArray<const KZClassType*, KZAllocationCategory::Default>* sByTypeHash = nullptr;

// This must compare as signed, like the sort in Create, or the binary search would miss classes.
// Hashes from 0x80000000 up are negative and come first.
bool IsBefore(const KZClassType* type, i32 typeHash) {
    return static_cast<i32>(type->mTypeHash) < typeHash;
}

consteval std::array<KZClassType, KZClassTable::cNumRows> MakeRecords() {
    std::array<KZClassType, KZClassTable::cNumRows> records{};
    for (u32 i = 0; i < KZClassTable::cNumRows; ++i) {
        const KZClassRow& row = KZClassTable::cRows[i];
        const bool hasBase = row.mBase != KZTypedClass::cClassName;
        // A base hash of 0 is what ends the climb in IsDerivedFrom.
        const u32 baseTypeHash = hasBase ? KZClassTable::cRows[KZClassTable::Find(row.mBase)].mTypeHash : 0;
        records[i] = {row.mTypeHash, nullptr, row.mName.data(), baseTypeHash, row.mIsAbstract};
    }
    return records;
}

} // namespace

constinit std::array<KZClassType, KZClassTable::cNumRows> KZClassTypes::sRecords = MakeRecords();

KZTypedClass* KZClassType::NewInstance() const {
    if (mFactory)
        return mFactory();
    KZ_ASSERT(mIsAbstract, "There is no class %s to make an object of!", mName);
    return nullptr;
}

void KZClassTypes::Create() {
    // Dropping the old index first allows Create to be called again.
    Destroy();
    sByTypeHash = new KZArray<const KZClassType*, KZAllocationCategory::Default>;
    for (const KZClassType& record : sRecords)
        sByTypeHash->push_back(&record);
    std::ranges::sort(*sByTypeHash, {},
                      [](const KZClassType* type) { return static_cast<i32>(type->mTypeHash); });
}

void KZClassTypes::Destroy() {
    delete sByTypeHash;
    sByTypeHash = nullptr;
}

const KZClassType* KZClassTypes::FindByTypeHash(u32 typeHash) {
    if (!KZ_ASSERT(sByTypeHash, "Class types is null, did you Initialize it yet?"))
        return nullptr;
    const auto found =
        std::lower_bound(sByTypeHash->begin(), sByTypeHash->end(), static_cast<i32>(typeHash), IsBefore);
    // The search stops at the first hash that is not smaller, which may be the end or another
    // class.
    return found != sByTypeHash->end() && (*found)->mTypeHash == typeHash ? *found : nullptr;
}

const KZClassType* KZClassTypes::FindByName(const KZString& name, bool caseInsensitive) {
    if (!KZ_ASSERT(sByTypeHash, "Class types is null, did you Initialize it yet?") || name.IsEmpty())
        return nullptr;
    // The index is not ordered by name, so this compares one record after another.
    for (const KZClassType* type : *sByTypeHash) {
        if (KZStrCmp(type->mName, name.GetUtf8Ptr(), caseInsensitive) == 0)
            return type;
    }
    return nullptr;
}

bool KZClassTypes::IsDerivedFrom(u32 typeHash, u32 baseTypeHash) {
    // A class counts as derived from itself, even if it is not registered. For A based on B, the
    // hashes tried are A, B and then 0, which has no record.
    while (typeHash != baseTypeHash) {
        const KZClassType* type = FindByTypeHash(typeHash);
        if (!type)
            return false;
        typeHash = type->mBaseTypeHash;
    }
    return true;
}
