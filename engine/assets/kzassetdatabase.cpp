// The database part of KZAssetManager. It lists every asset that the program may load, by name and id.

#include "engine/assets/kzassetmanager.h"
#include "engine/messages/kzpost.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzwildcard.h"

#include <algorithm>

namespace {

constexpr u32 cRadVersion = 1;

// Returns null for an unknown hash. ReadRad adds the entry even then, because ids follow the order
// of adding and a skipped entry would shift all later ones.
const KZClassType* FindClass(u32 hash) {
    const KZClassType* type = KZClassTypes::FindByTypeHash(hash);
    KZ_ASSERT(type, "Failed to find the class type for %d", hash);
    return type;
}

// Extensions are stored in lower case, and FindAssetIdsByExtension lowers its argument in the same
// way, so lookups ignore case.
KZString GetExtensionKey(const KZFileName& fileName) {
    KZString extension = fileName.GetExtension();
    extension.ToLower();
    return extension;
}

} // namespace

// Reads the version and the entry count, then the name, class hash and dependency ids of each
// entry. Entries added before a failed read stay in the table.
bool KZAssetManager::ReadRad() {
    static const KZFileName cRadName = "rad.radbin";
    KZStream stream;
    if (!stream.Open(cRadName, false)) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error, "Failed to open the rad: %s",
                    cRadName.GetUtf8Ptr());
        return false;
    }
    if (!stream.VerifyTrailingDigest()) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                    "ERROR: Failed to validate the hash for %s!", cRadName.GetUtf8Ptr());
        return false;
    }

    u32 version = 0;
    stream.ReadU32(&version);
    // The version is read in native byte order first. Version 1 from a file of the other order
    // arrives as 0x01000000, which is above 0xFFFF, so it is swapped back to 1 and all later reads
    // swap too.
    const bool swap = version > 0xFFFF;
    if (swap) {
        KZEndianSwap(sizeof version, &version);
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Warning,
                    "Swapping bytes while reading in the RAD");
    }
    if (!KZ_ASSERT(version == cRadVersion, "Invalid version number found for the RAD ( got %d expected %d )!",
                   version, cRadVersion))
        return false;
    u32 count = 0;
    if (!stream.ReadU32(&count, swap))
        return false;
    if (!KZ_ASSERT(count < cMaxNumRADEntries, "We need to increase cMaxNumRADEntries (%d >= %d)", count,
                   cMaxNumRADEntries))
        return false;

    for (u32 i = 0; i < count; ++i) {
        KZString fileName;
        u32 classHash = 0;
        u32 numDependencies = 0;
        // The dependency count sizes an array, so it is first limited to what the stream can still
        // hold. With 40 bytes left, at most 10 ids are accepted.
        if (!stream.ReadString(&fileName, swap) || !stream.ReadU32(&classHash, swap) ||
            !stream.ReadU32(&numDependencies, swap) || numDependencies > stream.GetBytesLeft() / sizeof(u32))
            return false;
        KZArray<u32> dependencies(numDependencies);
        for (u32& id : dependencies) {
            stream.ReadU32(&id, swap);
            // Compared with count and not with i, because an entry may depend on one that comes
            // later in the file.
            KZ_ASSERT(id < count, "Invalid dependency asset id ( %d )!", id);
        }
        AddRadEntry(fileName, FindClass(classHash), std::move(dependencies));
    }
    return true;
}

// Gives the entry the next free id, or returns cNoRadId if the table is full.
u32 KZAssetManager::AddRadEntry(const KZFileName& fileName, const KZClassType* type,
                                KZArray<u32> dependencies, bool inDocumentsFolder) {
    {
        KZScopedLock lock(mLock);
        const u32 id = mNumRadEntries;
        if (id < cMaxNumRADEntries) {
            RadEntry& entry = mRadEntries[id];
            entry.mFileName = fileName;
            entry.mClassType = type;
            entry.mDependencies = std::move(dependencies);
            entry.mInDocumentsFolder = inDocumentsFolder;
            // If the name is already present, it keeps its first id here, while the new entry
            // still gets its own slot and its place in the extension list.
            mRadIdsByName.try_emplace(fileName, id);
            mRadIdsByExtension[GetExtensionKey(fileName)].push_back(id);
            mNumRadEntries = id + 1; // this publishes the entry to other threads
            return id;
        }
    }
    // Reported outside the block above, so mLock is no longer held.
    KZ_FAIL("We need to increase cMaxNumRADEntries (%d >= %d)", cMaxNumRADEntries, cMaxNumRADEntries);
    return cNoRadId;
}

// Repeatedly removes the entries whose dependencies have all been removed. Each remaining entry is in a cycle
// or depends on one.
void KZAssetManager::MarkDependencyCycles() {
    // The lists are read and cleared without mLock, so no other thread may use them during this
    // call.
    const u32 count = mNumRadEntries;
    // Counts each entry's dependencies that have not been removed yet. If 0 depends on 1, 1 and 2
    // on each other, and 3 on nothing, the counts are 1, 1, 1 and 0. Only 3 is removed, so 0 is
    // marked as well, although it is merely a user of the cycle.
    KZArray<u32> numOpen(count);
    KZArray<KZArray<u32>> users(count);
    KZArray<u32> free;
    for (u32 id = 0; id < count; ++id) {
        for (const u32 dependency : mRadEntries[id].mDependencies) {
            // An id outside the table is not counted, as nothing could ever remove it and its user
            // would be marked wrongly.
            if (dependency < count) {
                users[dependency].push_back(id);
                ++numOpen[id];
            }
        }
        if (numOpen[id] == 0)
            free.push_back(id);
    }
    // The array grows during the loop, so it is walked by index and its size is read again on each
    // pass. Iterators would be invalidated by push_back.
    for (size_t i = 0; i < free.size(); ++i) {
        for (const u32 user : users[free[i]]) {
            if (--numOpen[user] == 0)
                free.push_back(user);
        }
    }
    for (u32 id = 0; id < count; ++id) {
        if (numOpen[id] > 0) {
            mRadEntries[id].mHasCycle = true;
            mRadEntries[id].mDependencies.clear(); // otherwise they would keep each other alive
        }
    }
}

// Includes indirect dependencies. Every entry counts as depending on itself.
bool KZAssetManager::DependsOn(u32 id, u32 other) const {
    // Marks the entries already expanded, so shared dependencies are walked once and a cycle
    // cannot loop forever. Ids beyond its size are compared with `other` but not expanded.
    KZArray<u8> isSeen(mNumRadEntries);
    for (KZArray<u32> open = {id}; !open.empty();) {
        const u32 next = open.back();
        open.pop_back();
        if (next == other)
            return true;
        if (next < isSeen.size() && !std::exchange(isSeen[next], true))
            std::ranges::copy(GetDependencies(next), std::back_inserter(open));
    }
    return false;
}

KZAssetManager::RadEntry* KZAssetManager::GetRADEntry(u32 id) const {
    const u32 count = mNumRadEntries;
    return KZ_ASSERT(id < count, "Invalid RAD id: %d >= %d", id, count) ? &mRadEntries[id] : nullptr;
}

KZArray<u32> KZAssetManager::GetDependencies(u32 id) const {
    const RadEntry* entry = GetRADEntry(id);
    if (!entry)
        return {};
    // The list is copied under the lock because SetDependencies may swap it on another thread.
    KZScopedLock lock(mLock);
    return entry->mDependencies;
}

// If the asset is in use, its references move from the old dependencies to the new ones.
void KZAssetManager::SetDependencies(u32 id, KZArray<u32> dependencies) {
    RadEntry* entry = GetRADEntry(id);
    if (!entry)
        return;
    // A cycle would arise if a new dependency already leads back to this entry. If 5 depends on 7,
    // giving 7 the dependency 5 is refused, because the walk from 5 reaches 7. Listing the entry
    // itself is refused too.
    if (std::ranges::any_of(dependencies, [&](u32 dependency) { return DependsOn(dependency, id); })) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                    "The new dependencies of %s would form a cycle, so it keeps its old ones.",
                    entry->mFileName.GetUtf8Ptr());
        return;
    }
    const KZAsset* asset = entry->mAsset;
    // An asset without references has not requested its dependencies, so there is nothing to move.
    // Its first AddRef will use the new list.
    const bool inUse = asset && asset->GetRefCount() > 0;
    // New dependencies are requested before old ones are released, so one that is in both lists
    // never drops to zero in between. Going from {3, 4} to {4, 5}, asset 4 gains a reference here
    // and loses one below.
    if (inUse) {
        for (const u32 dependency : dependencies)
            RequestAssetById(dependency, nullptr);
    }
    {
        KZScopedLock lock(mLock);
        // After the swap the parameter holds the old list, which the loop below releases.
        entry->mDependencies.swap(dependencies);
    }
    if (inUse) {
        for (const u32 dependency : dependencies)
            ReleaseAsset(dependency);
    }
}

u32 KZAssetManager::FindAssetId(const KZFileName& fileName) const {
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose, "Looking for Asset: %s",
                fileName.GetUtf8Ptr());
    KZScopedLock lock(mLock);
    const auto found = mRadIdsByName.find(fileName);
    return found == mRadIdsByName.end() ? cNoRadId : found->second;
}

// Appends to `ids` without clearing it, in the order in which the entries were added. An unknown
// extension adds nothing.
void KZAssetManager::FindAssetIdsByExtension(const KZString& extension, KZArray<u32>* ids,
                                             const KZString& namePrefix) const {
    if (!KZ_ASSERT(ids, "You must pass in a pointer to a valid asset id array!"))
        return;
    KZString key = extension;
    key.ToLower();
    KZScopedLock lock(mLock);
    const auto found = mRadIdsByExtension.find(key);
    if (found == mRadIdsByExtension.end())
        return;
    for (const u32 id : found->second) {
        if (mRadEntries[id].mFileName.GetView().starts_with(namePrefix.GetView()))
            ids->push_back(id);
    }
}

void KZAssetManager::RequestAssetsByExtension(KZArray<KZAsset*>* assets, const KZString& extension,
                                              KZAssetLoader* loader, u16 priority,
                                              KZAllocationCategory category, bool useCompiledDirectory,
                                              const KZString& namePrefix) {
    // The ids are collected first, so mLock is not held while the assets are requested. Requests
    // that return null are left out, so fewer assets than ids may be appended.
    KZArray<u32> ids;
    FindAssetIdsByExtension(extension, &ids, namePrefix);
    for (const u32 id : ids) {
        if (KZAsset* asset = RequestAssetById(id, loader, priority, category, useCompiledDirectory))
            assets->push_back(asset);
    }
}

void KZAssetManager::GetAssetNamesByExtension(const KZString& extension, KZArray<KZString>* names,
                                              const KZString& namePrefix) const {
    KZArray<u32> ids;
    FindAssetIdsByExtension(extension, &ids, namePrefix);
    for (const u32 id : ids)
        names->push_back(mRadEntries[id].mFileName);
}

void KZAssetManager::GetAllAssetNames(const KZString& pattern, KZArray<KZString>* names) const {
    // Needs no lock to read the names, because AddRadEntry raises the count only after it has
    // filled the entry.
    for (u32 id = 0; id < mNumRadEntries; ++id) {
        const KZFileName& name = mRadEntries[id].mFileName;
        if (!name.IsEmpty() && (pattern.IsEmpty() || WildcardMatch(name.GetUtf8Ptr(), pattern.GetUtf8Ptr())))
            names->push_back(name);
    }
}

// Adds or updates one entry along with its sub assets. Mismatched lists or an unsafe name reject
// the whole call before anything changes. If subAssetsInDocumentsFolder is given, it needs one
// element for each sub asset.
void KZAssetManager::UpdateRadEntry(const KZFileName& fileName, u32 classHash,
                                    const KZArray<KZString>& subAssetNames,
                                    const KZArray<u32>& subAssetClassHashes, bool inDocumentsFolder,
                                    const KZArray<bool>* subAssetsInDocumentsFolder) {
    const u32 count = static_cast<u32>(subAssetNames.size());
    if (!KZ_ASSERT(count == subAssetClassHashes.size(),
                   "Invalid params passed to UpdateRadEntry! The sub asset lists need to be the same size!"))
        return;
    const auto isSafe = [](const KZFileName& name) { return name.IsSafeRelative(); };
    if (!isSafe(fileName) || !std::ranges::all_of(subAssetNames, isSafe)) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                    "Refused the RAD entry for %s: it names a file outside the asset folder.",
                    fileName.GetUtf8Ptr());
        return;
    }
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Info,
                "Updating the RAD entry for %s. We are giving it %d dependencies.", fileName.GetUtf8Ptr(),
                count);

    u32 id = FindAssetId(fileName);
    const bool isNew = id == cNoRadId;
    if (isNew) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Info, "Adding %s to the RAD",
                    fileName.GetUtf8Ptr());
        // Added without dependencies at first, so that new and existing entries both get theirs
        // through SetDependencies and its cycle check.
        id = AddRadEntry(fileName, FindClass(classHash), {}, inDocumentsFolder);
    }
    KZArray<u32> dependencies;
    for (u32 i = 0; i < count; ++i) {
        u32 dependency = FindAssetId(subAssetNames[i]);
        // A sub asset that is already listed keeps its class, folder and dependencies. A name that
        // occurs twice in the list is added once, since the second lookup finds it.
        if (dependency == cNoRadId) {
            KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Info,
                        "Adding %s to the RAD as a sub asset of %s", subAssetNames[i].GetUtf8Ptr(),
                        fileName.GetUtf8Ptr());
            dependency = AddRadEntry(subAssetNames[i], FindClass(subAssetClassHashes[i]), {},
                                     subAssetsInDocumentsFolder && (*subAssetsInDocumentsFolder)[i]);
        }
        dependencies.push_back(dependency);
    }
    SetDependencies(id, std::move(dependencies));
    // Posted after the dependencies are set, so a receiver that requests the asset finds them in
    // place. Updating an existing entry posts nothing.
    if (isNew) {
        KZPostDelayed<MessageType::AssetAdded>(cNextUpdate, GetHandle(), cSubscribers, KZString(fileName),
                                               id);
    }
}
