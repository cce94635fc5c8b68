// The part of KZAssetManager that locates an asset's data. It reads pack maps and chooses between a pack and
// a loose file.

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzpackfileasset.h"
#include "engine/assets/kzremoteassetsource.h"
#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzrecord.h"
#include "engine/math/kzdigest.h"
#include "engine/messages/kzpost.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <algorithm>
#include <functional>

namespace {

constexpr u64 cMaxPackFileMemory = 0xFFFFFFFF;
const char* const cMapEnding = "0000.kzz";
constexpr u32 cMapEndingLength = 8;

// Works for the name of any pack of the map, too.
KZFileName GetPackName(const KZFileName& mapName, u32 number) {
    return KZFormat("%s%04d.kzz", mapName.Left(mapName.GetLength() - cMapEndingLength).GetUtf8Ptr(), number);
}

bool ReadMapHeader(KZStream* stream, u8* hasRadEntries, u16* numPacks) {
    u64 mapTime = 0;
    return stream->ReadU8(hasRadEntries) && stream->ReadU64(&mapTime) && stream->ReadU16(numPacks);
}

bool OpenWhole(KZStream* stream, const KZFileName& name) {
    return stream->Open(name, false) && stream->VerifyTrailingDigest();
}

// Reads the map and all of its packs, whose digests make up the version. Names the first one that is missing or damaged in
// the log.
bool IsModWhole(const KZFileName& mapName, KZString* version) {
    KZStream map;
    u8 hasRadEntries = 0;
    u16 numPacks = 0;
    std::string digests;
    KZFileName name = mapName;
    bool isWhole = OpenWhole(&map, name) && ReadMapHeader(&map, &hasRadEntries, &numPacks);
    for (u32 pack = 1; isWhole && pack <= numPacks; ++pack) {
        KZStream stream;
        name = GetPackName(mapName, pack);
        isWhole = OpenWhole(&stream, name);
        if (isWhole)
            digests.append(reinterpret_cast<const char*>(stream.GetBuffer()) + stream.GetSize() - cDigestSize,
                           cDigestSize);
    }
    *version = KZFormat("%08x", KZHashName(digests));
    if (!isWhole)
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                    "The pack %s is damaged or missing, so the game goes on without this mod.",
                    name.GetUtf8Ptr());
    return isWhole;
}

// Each option overrides the previous one. Without any option, a loose file is preferred if it exists.
bool PrefersPack(const std::function<bool()>& isLooseFileNewer) {
    bool prefersPack = gpCommandLineArgs->IsSpecified(KZOption::PreferPackFiles);
    if (gpCommandLineArgs->IsSpecified(KZOption::PreferLocalFiles))
        prefersPack = false;
    if (gpCommandLineArgs->IsSpecified(KZOption::PreferLatestFiles))
        prefersPack = !isLooseFileNewer();
    return prefersPack;
}

} // namespace

void KZAssetManager::MountPackFiles(const KZFileName& folder, bool recurse) {
    KZArray<KZFileName> maps;
    KZFile::GetFileNames(&maps, folder, "kzz", recurse, true);
    for (KZFileName& map : maps) {
        const bool isMod = KZPackFileAsset::IsOfMod(map);
        if (isMod && map.EndsWith("0001.kzz") && !KZFile::Exists(GetPackName(map, 0)))
            map = GetPackName(map, 0); // IsModWhole reports that it is missing.
        KZString version;
        if (!map.EndsWith(cMapEnding) || (isMod && !IsModWhole(map, &version)))
            continue;
        mModVersions[map] = version;
        const u32 firstNewId = mNumRadEntries;
        KZ_ASSERT(ReadPackFileMap(map), "Failed to parse a pack file map (%s)!", map.GetUtf8Ptr());
        if (!isMod) // Nobody has looked for assets yet.
            continue;

        for (u32 id = firstNewId; id < mNumRadEntries; ++id) {
            if (mRadEntries[id].mClassType != KZPackFileAsset::ClassType())
                KZPostDelayed<MessageType::AssetAdded>(cNextUpdate, GetHandle(), cSubscribers,
                                                       KZString(mRadEntries[id].mFileName), id);
        }
        // The game may already use an asset that the mod replaces.
        for (u32 id = 0; id < firstNewId; ++id) {
            const KZAsset* asset = mRadEntries[id].mAsset;
            PackedFile file;
            if (asset && FindPackedFile(asset->GetFileName(), &file) && file.mPackId >= firstNewId &&
                ShouldUsePack(*asset, file.mFileTime))
                RequestReload(asset->GetFileName());
        }
    }
}

// A map lists a set of packs and their files, which are stored back to back in each pack. It may also contain
// database entries for the files. If the map is truncated, the part already read is kept.
bool KZAssetManager::ReadPackFileMap(const KZFileName& mapName) {
    KZStream stream;
    if (!stream.Open(mapName, false)) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error, "Failed to open the pack file map: %s",
                    mapName.GetUtf8Ptr());
        return false;
    }
    if (!stream.VerifyTrailingDigest()) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                    "ERROR: Failed to validate the hash for %s!", mapName.GetUtf8Ptr());
        return false;
    }

    u8 hasRadEntries = 0;
    u16 numPacks = 0;
    if (!ReadMapHeader(&stream, &hasRadEntries, &numPacks))
        return false;
    for (u32 pack = 1; pack <= numPacks; ++pack) {
        const KZFileName packName = GetPackName(mapName, pack);
        u32 packId = FindAssetId(packName);
        if (packId == cNoRadId)
            packId = AddRadEntry(packName, KZPackFileAsset::ClassType());
        if (packId == cNoRadId)
            return false;

        u16 numFiles = 0;
        KZString label;
        u8 preload = 0;
        u32 packSize = 0;
        if (!stream.ReadU16(&numFiles) || !stream.ReadString(&label) || !stream.ReadU8(&preload) ||
            !stream.ReadU32(&packSize))
            return false;
        {
            KZScopedLock lock(mLock);
            mPackSizes[packName] = packSize;
        }
        u64 offset = 0;
        for (u32 i = 0; i < numFiles; ++i) {
            KZString name;
            if (!stream.ReadString(&name) || !KZFileName(name).IsSafeRelative() ||
                (hasRadEntries && !ReadPackedRadEntry(&stream, name)))
                return false;
            PackedFile file{packId, static_cast<u32>(offset)};
            if (!stream.ReadU32(&file.mPackedSize) || !stream.ReadU32(&file.mUnpackedSize) ||
                !stream.ReadU64(&file.mFileTime))
                return false;
            offset += file.mPackedSize;
            if (!KZ_ASSERT(offset <= packSize, "We blew out of the end of our pack file! (%d > %d)",
                           static_cast<u32>(offset), packSize))
                return false;
            AddPackedFile(name, file);
        }
    }
    return true;
}

// A mod replaces files of the game on purpose, but those of another mod by mistake.
void KZAssetManager::AddPackedFile(const KZFileName& name, const PackedFile& file) {
    u32 earlierPackId = 0;
    {
        KZScopedLock lock(mLock);
        PackedFile& known = mPackedFiles.try_emplace(name, file).first->second;
        earlierPackId = known.mPackId;
        if (KZCompareFileTime(file.mFileTime, known.mFileTime) > 0)
            known = file;
    }
    const KZFileName earlierMod = mRadEntries[earlierPackId].mFileName.GetDirectory();
    const KZFileName mod = mRadEntries[file.mPackId].mFileName.GetDirectory();
    if (!earlierMod.IsEmpty() && !mod.IsEmpty() && earlierMod != mod)
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                    "The mods %s and %s both have the file %s, and the game uses the newer one for both.",
                    earlierMod.GetUtf8Ptr(), mod.GetUtf8Ptr(), name.GetUtf8Ptr());

    u64 looseTime = 0;
    if (!mod.IsEmpty() && KZFile::GetLastWriteTime(mCompiledAssetDirectory + name + "bin", &looseTime) &&
        !PrefersPack([&] { return KZCompareFileTime(looseTime, file.mFileTime) > 0; }))
        KZLogPrintf(
            KZLogCategory::AssetLoading, KZLogLevel::Warning,
            "The mod %s and the game both have the file %s, and the game uses its own for both. Rename the "
            "mod's, or start the game with -preferpackfiles to replace the game's.",
            mod.GetUtf8Ptr(), name.GetUtf8Ptr());
}

bool KZAssetManager::ReadPackedRadEntry(KZStream* stream, const KZFileName& fileName) {
    u32 classHash = 0;
    u32 numSubAssets = 0;
    if (!stream->ReadU32(&classHash) || !stream->ReadU32(&numSubAssets))
        return false;
    const KZClassType* type = KZClassTypes::FindByTypeHash(classHash);
    KZ_ASSERT(type, "Failed to find the class type for %d", classHash);

    const u32 id = FindAssetId(fileName);
    KZArray<u32> dependencies;
    if (id != cNoRadId)
        dependencies = GetDependencies(id);
    for (u32 i = 0; i < numSubAssets; ++i) {
        KZString subAssetName;
        if (!stream->ReadString(&subAssetName))
            return false;
        const u32 subAsset = FindAssetId(subAssetName);
        if (!KZ_ASSERT(subAsset != cNoRadId, "Failed to find a subasset (%s) of %s!",
                       subAssetName.GetUtf8Ptr(), fileName.GetUtf8Ptr()))
            continue;
        if (std::find(dependencies.begin(), dependencies.end(), subAsset) == dependencies.end())
            dependencies.push_back(subAsset);
    }
    if (id == cNoRadId)
        AddRadEntry(fileName, type, std::move(dependencies));
    else
        SetDependencies(id, std::move(dependencies));
    return true;
}

bool KZAssetManager::FindPackedFile(const KZFileName& fileName, PackedFile* file) const {
    KZScopedLock lock(mLock);
    const auto found = mPackedFiles.find(fileName);
    if (found == mPackedFiles.end())
        return false;
    *file = found->second;
    return true;
}

KZString KZAssetManager::GetMatchVersion(const KZFileName& missionName) const {
    PackedFile file;
    if (IsOfGame(missionName) || !FindPackedFile(missionName, &file))
        return mOwnVersion;
    const auto version = mModVersions.find(GetPackName(mRadEntries[file.mPackId].mFileName, 0));
    return version == mModVersions.end() ? mOwnVersion : mOwnVersion + version->second;
}

bool KZAssetManager::GetPackedFileTime(const KZFileName& fileName, u64* time) const {
    PackedFile file;
    const bool isPacked = FindPackedFile(fileName, &file);
    *time = file.mFileTime;
    return isPacked;
}

bool KZAssetManager::IsNewerThanPackedFile(const KZAsset& asset, u64 packedTime) const {
    if (gpCommandLineArgs->IsSpecified(KZOption::AssetsFromAmp))
        return KZCompareFileTime(gpRemoteAssetSource->GetAssetLastWriteTime(asset), packedTime) > 0;
    const KZFileName path = BuildFullPath(asset);
    u64 localTime = 0;
    if (!KZFile::GetLastWriteTime(path, &localTime)) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Info,
                    "IsNewerThanPackedFile(): Unable to find the child file: %s", path.GetUtf8Ptr());
        return false;
    }
    return KZCompareFileTime(localTime, packedTime) > 0;
}

bool KZAssetManager::ShouldUsePack(const KZAsset& asset, u64 packedTime) const {
    return PrefersPack([&] { return IsNewerThanPackedFile(asset, packedTime); }) ||
           !KZFile::Exists(BuildFullPath(asset));
}

// Counts a pack against the memory budget when it first loads. Returns false if the pack must wait.
bool KZAssetManager::AdmitPack(KZPackFileAsset* pack) {
    if (pack->mPackSize == 0) {
        KZScopedLock lock(mLock);
        const auto size = mPackSizes.find(pack->GetFileName());
        if (size != mPackSizes.end())
            pack->mPackSize = size->second;
    }
    KZ_ASSERT(pack->mPackSize != 0, "We couldn't get the size of the pack file %s!",
              pack->GetFileName().GetUtf8Ptr());
    if (pack->GetState() >= KZAssetState::FileIO)
        return true;
    if (mPackFileMemory.fetch_add(pack->mPackSize) + pack->mPackSize > cMaxPackFileMemory) {
        mPackFileMemory -= pack->mPackSize;
        return false;
    }
    ++mNumPackFilesLoaded;
    return true;
}

void KZAssetManager::DismissPack(const KZPackFileAsset& pack) {
    if (pack.GetState() < KZAssetState::FileIO) // the pack was never admitted
        return;
    mPackFileMemory -= pack.mPackSize;
    --mNumPackFilesLoaded;
}

// Makes the asset wait for the pack that contains it. Returns false if it should be read from a loose file.
bool KZAssetManager::WaitForPack(KZAsset* asset) {
    PackedFile file;
    if (!FindPackedFile(asset->GetFileName(), &file) || !ShouldUsePack(*asset, file.mFileTime))
        return false;
    const RadEntry& packEntry = mRadEntries[file.mPackId];
    if (!packEntry.mAsset && !KZFile::Exists(packEntry.mFileName)) {
        KZLogPrintf(
            KZLogCategory::AssetLoading, KZLogLevel::Error,
            "We are missing a pack file (%s) for %s! We will try to load from compiled assets instead.",
            packEntry.mFileName.GetUtf8Ptr(), asset->GetFileName().GetUtf8Ptr());
        return false;
    }
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose,
                "Requesting asset (%s) from a pack file (%s)", asset->GetFileName().GetUtf8Ptr(),
                packEntry.mFileName.GetUtf8Ptr());
    KZAsset* pack = RequestAssetById(file.mPackId, nullptr, asset->GetPriority(), asset->mMemoryCategory);
    asset->mPackFile = KZCheckedCast<KZPackFileAsset>(pack);
    if (!asset->mPackFile) { // the database has another kind of asset under this name
        ReleaseAsset(file.mPackId);
        return false;
    }
    asset->mPackOffset = file.mOffset;
    asset->mPackedSize = file.mPackedSize;
    asset->mUnpackedSize = file.mUnpackedSize;
    asset->SetState(KZAssetState::WaitingForPackFile);
    return true;
}

void KZAssetManager::ReleasePack(KZAsset* asset) {
    if (KZPackFileAsset* pack = std::exchange(asset->mPackFile, nullptr))
        ReleaseAsset(pack->GetRadId());
}
