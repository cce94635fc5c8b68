#pragma once

// The one or two users at this machine, each with their own devices. The first user is created once the
// bindings file has loaded, and has the profile in which the game stores its progress. That is loaded as soon as
// the online store is open.

#include "engine/core/kzmanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/deviceio/kzinputtable.h"

// Base class for a user's profile. The game stores its own data in the derived class UserProfile.
class KZUserProfile : public KZMessageTarget {
public:
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;
    // Reads or writes the user's file. Returns false on failure.
    virtual bool SerializeProfile(u64 userId, bool isSaving, bool isShared);

    KZ_CLASS(KZUserProfile, KZMessageTarget)
};

class KZUser : public KZTypedClass {
public:
    ~KZUser() override;
    void SerializeProfile(bool isSaving, bool isShared);

    u32 mIndex = 0;
    u32 mPlayerSlot = 0; // 1 or 2 during play
    u32 mDevices = cAnyDevice;
    KZSafePtr<KZUserProfile> mProfile; // owned; null for the second user

    KZ_CLASS(KZUser, KZTypedClass)
};

class KZUserManager : public KZManager {
public:
    KZUserManager();

    // Returns null if the user does not exist or has left.
    KZUser* GetUser(i32 index) const;
    i32 GetUserCount() const { return static_cast<i32>(mUsers.size()); }
    KZUser* CreateUser();
    // Returns 1 for the first user, 2 for any other, and 0 for an unassigned device.
    u32 GetPlayerForDeviceMask(u32 devices) const;

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    bool IsLoaded() override { return KZManager::IsLoaded() && mHasLoadedProfile; }
    void OnAssetLoaded(KZAsset* asset, bool success) override;
    void OnLoadComplete() override;
    void Update(f32 deltaTime) override;
    void Reset() override;
    void Shutdown() override;

private:
    void LoadProfile();

    bool mHasLoadedProfile = false;
    KZArray<KZUser*> mUsers; // null for users who have left

    KZ_CLASS(KZUserManager, KZManager)
};

extern KZUserManager* gpUserManager;
