/*
 * Creates the users, fills the input binding table from the bindings file and loads the first
 * user's profile. Initialize starts the load, OnAssetLoaded passes on the bindings, and
 * OnLoadComplete creates the first user. LoadProfile is tried there and again in each Update until
 * the online store is ready. IsLoaded stays false until that one attempt has been made. Users are
 * addressed by their slot in mUsers, which stays in place when a user leaves.
 */
#include "engine/deviceio/kzusermanager.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/deviceio/kzinputserializedbindings.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

KZUserManager* gpUserManager = nullptr;

namespace {

constexpr const char* cBindingsFile = "UI\\defaultkeys.bindings";
constexpr const char* cProfileClass = "UserProfile";

} // namespace

// Users.

bool KZUserProfile::Serialize(KZSerializeContext* /*context*/, KZStream* stream, bool isWriting) {
    u32 version = 1; // never checked
    return stream && stream->SerializeBytes(&version, sizeof version, isWriting);
}

// The base class has no file, so it reports success without doing anything.
bool KZUserProfile::SerializeProfile(u64 /*userId*/, bool /*isSaving*/, bool /*isShared*/) {
    return true;
}

KZUser::~KZUser() {
    gpObjectManager->AddToDeleteList(mProfile.Get());
}

void KZUser::SerializeProfile(bool isSaving, bool isShared) {
    // Without an online manager the user id is 0.
    const u64 userId = gpOnlineManager ? gpOnlineManager->GetCurrentUser()->GetUserId() : 0;
    // A user without a profile logs the same error as a profile that fails.
    if (!mProfile || !mProfile->SerializeProfile(userId, isSaving, isShared))
        KZLogPrintf(KZLogCategory::User, KZLogLevel::Error, "Failed to serialize user profile.");
}

// The manager.

KZUserManager::KZUserManager() {
    SetName("KZUserManager");
}

u32 KZUserManager::Initialize(const KZManagerInitParams* params) {
    const u32 result = KZManager::Initialize(params);
    AddRequiredAsset(cBindingsFile, 3);
    StartLoad();
    return result;
}

void KZUserManager::OnAssetLoaded(KZAsset* asset, bool /*success*/) {
    const auto* data = KZCheckedCast<KZSerializedDataAsset>(asset);
    // The success flag is ignored, as an asset without an object of the right class is skipped
    // here. The IsA test must come before the static_cast below.
    const KZSerializable* object = data ? data->GetObject() : nullptr;
    if (object && object->IsA(KZInputSerializedBindings::cTypeHash)) {
        for (const KZInputSerializedBindingItem& item :
             static_cast<const KZInputSerializedBindings*>(object)->mBindingList)
            gpInputBindingTable->AddInputToBinding(item.mGameFunctionName, item.mInputSourceName);
    }
    // The asset is released whether or not it held bindings, so it must not be null even after a
    // failed load.
    gpAssetManager->ReleaseAsset(asset->GetRadId());
}

// This also runs if the bindings could not be loaded.
void KZUserManager::OnLoadComplete() {
    if (mUsers.empty())
        CreateUser();
    LoadProfile();
}

void KZUserManager::Update(f32 /*deltaTime*/) {
    LoadProfile();
}

// Another program may hold the online store for a while.
void KZUserManager::LoadProfile() {
    if (mHasLoadedProfile || mUsers.empty() || (gpOnlineManager && !gpOnlineManager->IsReady()))
        return;
    // This is set before the attempt, so a failure is logged once and not repeated every frame,
    // and IsLoaded is not held up by it.
    mHasLoadedProfile = true;
    if (mUsers[0])
        mUsers[0]->SerializeProfile(false, false);
}

KZUser* KZUserManager::CreateUser() {
    // Takes the first empty slot, or adds one at the end. With slots {A, null} the new user gets
    // index 1, and with {A, B} index 2. The index is computed before push_back, which may
    // invalidate the iterator.
    const auto place = std::ranges::find(mUsers, nullptr);
    const auto index = static_cast<u32>(place - mUsers.begin());
    if (place == mUsers.end())
        mUsers.push_back(nullptr);
    auto* user = KZCreate<KZUser>();
    mUsers[index] = user;
    user->mIndex = index;
    if (mUsers.size() == 1) {
        // The class is found by name, so the engine needs no knowledge of the derived type. The
        // cast is unchecked: UserProfile must derive from KZUserProfile.
        KZTypedClass* profile = gpObjectManager->CreateObject(KZClassTypes::FindByName(cProfileClass));
        user->mProfile = static_cast<KZUserProfile*>(profile);
    }
    return user;
}

KZUser* KZUserManager::GetUser(i32 index) const {
    return index >= 0 && index < GetUserCount() ? mUsers[static_cast<u32>(index)] : nullptr;
}

// The first user with a matching bit wins. With devices 1 and 18, mask 16 gives 2. A first user
// who still has cAnyDevice takes every device bit.
u32 KZUserManager::GetPlayerForDeviceMask(u32 devices) const {
    const auto user = std::ranges::find_if(
        mUsers, [=](const KZUser* entry) { return entry && (entry->mDevices & devices); });
    if (user == mUsers.end())
        return 0;
    return user == mUsers.begin() ? 1 : 2;
}

// Empties the slots but keeps them, so GetUserCount does not change and GetUser returns null for
// them.
void KZUserManager::Reset() {
    for (KZUser*& user : mUsers)
        gpObjectManager->AddToDeleteList(std::exchange(user, nullptr));
}

void KZUserManager::Shutdown() {
    Reset();
    KZManager::Shutdown();
}
