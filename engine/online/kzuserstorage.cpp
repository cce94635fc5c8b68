/*
 * Keeps a registry of remote storage contexts, keyed by file name, and reads or writes their files
 * through SerializeFile. SerializeRemoteStorageContext looks in mContexts first and passes a new
 * context to RegisterContext, which checks the name before it touches the disk. AddAsset changes a
 * context's list and then writes its file, so the two stay in step. A context that is refused,
 * replaced or cleared goes to the object manager's delete list.
 */
#include "engine/online/kzuserstorage.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzfile.h"
#include "engine/messages/kzremotestoragecontext.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/utilities/debug/kzlog.h"

#include <cinttypes>

namespace {

// For the id 0 there must be an online manager with a current user, because both are dereferenced.
u64 ResolveUserId(u64 userId) {
    return userId ? userId : gpOnlineManager->GetCurrentUser()->GetUserId();
}

void CreateFoldersOf(const KZFileName& path) {
    if (const KZFileName folder = path.GetDirectory(); !folder.IsEmpty() && path.IsSafeRelative())
        KZFile::CreateDirectories(folder);
}

} // namespace

KZUserStorage::~KZUserStorage() = default;

KZFileName KZUserStorage::GetRemoteFilePath(const KZString& name, u64 userId, bool createFolders) {
    const KZString folder = KZFormat("remote\\%" PRIu64 "\\", ResolveUserId(userId));
    KZFileName path = name;
    // The folder is added only where it is missing, so the result can be passed in again. For user
    // 7, "a.context" becomes "remote\7\a.context", which then stays as it is.
    if (!path.StartsWith(folder))
        path = folder + path;
    if (createFolders)
        CreateFoldersOf(path);
    return path;
}

KZString KZUserStorage::StripRemotePrefix(const KZString& path) {
    u32 first = 0, second = 0;
    // The second search starts behind the first backslash. In "remote\7\a\b.context" they are
    // found at 6 and 8, so the result is "a\b.context". A path with fewer than two backslashes
    // comes back unchanged.
    if (!KZ_ASSERT(path.Find("\\", &first) && path.Find("\\", &second, first + 1),
                   "Unexpected remote context path"))
        return path;
    return path.Mid(second + 1);
}

KZRemoteStorageContext* KZUserStorage::RegisterContext(KZRemoteStorageContext* context, bool write,
                                                       bool plainPath) {
    const KZFileName name = context->mFileName;
    // GetRemoteFilePath leaves a name alone only if it already starts with the owner's folder, so
    // equality tests for that. It must not create folders here, as the name has not been checked
    // yet.
    const bool isInOwnersFolder = GetRemoteFilePath(name, context->mUserID, false) == name;
    const bool isAllowed = name.IsSafeRelative() && (!write || plainPath || isInOwnersFolder);
    if (!isAllowed)
        KZLogPrintf(KZLogCategory::Online, KZLogLevel::Error, "Unexpected remote context path: %s",
                    name.GetUtf8Ptr());
    else if (write)
        CreateFoldersOf(name);
    // A refused name never reaches SerializeFile. After a null result the caller must drop its
    // pointer, since the context is due for deletion.
    if (!isAllowed || !context->SerializeFile(name, write)) {
        gpObjectManager->AddToDeleteList(context);
        return nullptr;
    }

    // try_emplace keeps an existing entry. That object then takes over the new contents, so
    // pointers to it that others hold stay valid.
    KZRemoteStorageContext* registered = mContexts.try_emplace(name, context).first->second;
    if (registered != context) {
        registered->mAssets = context->mAssets;
        registered->mUserID = context->mUserID;
        gpObjectManager->AddToDeleteList(context);
    }
    return registered;
}

KZRemoteStorageContext* KZUserStorage::SerializeRemoteStorageContext(const KZFileName& name, u64 userId,
                                                                     bool write, bool plainPath) {
    const KZFileName fileName = plainPath || name.Find(".context") ? name : KZFileName(name + ".context");
    // This comes before the registry lookup, so reading also returns null for a registered context
    // whose file is gone.
    if (!write && !KZFile::Exists(fileName))
        return nullptr;
    if (const auto found = mContexts.find(fileName); found != mContexts.end())
        return found->second->SerializeFile(fileName, write) ? found->second.Get() : nullptr;

    auto* context = KZCreate<KZRemoteStorageContext>();
    context->mFileName = fileName;
    context->mUserID = ResolveUserId(userId);
    return RegisterContext(context, write, plainPath);
}

void KZUserStorage::AddAsset(KZRemoteStorageContext* context, const KZFileName& asset, u64 handle,
                             i32 size) const {
    const KZFileName name = asset.StartsWith("remote\\") ? asset : GetRemoteFilePath(asset, 0, true);
    KZRemoteStorageAsset* entry = context->FindAsset(name);
    // Without a handle there is nothing to update: a known asset keeps its handle and size, and
    // the file is not rewritten. A new asset is still added with the handle 0.
    if (entry && handle == 0)
        return;
    if (entry) {
        KZLogPrintf(KZLogCategory::Online, KZLogLevel::Verbose,
                    "Updating context (%s) - \nasset name: %s,\nasset handle: %" PRIu64 "\nsize: %d",
                    context->mFileName.GetUtf8Ptr(), name.GetUtf8Ptr(), handle, size);
    } else {
        KZ_ASSERT(!FindContextWithAsset(name),
                  "You are trying to add an asset that exists within another "
                  "context. This behavior is unsupported.");
        KZLogPrintf(KZLogCategory::Online, KZLogLevel::Verbose,
                    "Adding new asset to context (%s) - \nasset name: %s,\nasset handle: %" PRIu64,
                    context->mFileName.GetUtf8Ptr(), name.GetUtf8Ptr(), handle);
        entry = &context->mAssets.emplace_back();
        entry->mAssetName = name;
    }
    entry->mRemoteAssetHandle = handle;
    entry->mAssetSize = size;
    context->SerializeFile(KZString(context->mFileName), true);
}

KZRemoteStorageContext* KZUserStorage::FindContextWithAsset(const KZString& name) const {
    for (const auto& [fileName, context] : mContexts) {
        if (context->ContainsAsset(name))
            return context;
    }
    return nullptr;
}

void KZUserStorage::ClearContexts() {
    // The exchange empties mContexts before the first context is handed over, so a lookup during
    // the loop finds none of them.
    for (const auto& [fileName, context] : std::exchange(mContexts, {}))
        gpObjectManager->AddToDeleteList(context);
}
