#pragma once

// The people at this machine, one or two, each with the devices that are theirs. The first one has a profile,
// in which the game keeps its progress, and exists once the bindings file has loaded.

#include "engine/core/kzmanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/deviceio/kzinputtable.h"

// What the game keeps about a user is in its own class, UserProfile.
class KZUserProfile : public KZMessageTarget {
public:
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;
    // Reads or writes the user's file. False when that failed.
    virtual bool SerializeProfile(u64 userId, bool isSaving, bool isShared);

    KZ_CLASS(KZUserProfile, KZMessageTarget)
};

class KZUser : public KZTypedClass {
public:
    ~KZUser() override;
    void SerializeProfile(bool isSaving, bool isShared);

    u32 mIndex = 0;
    u32 mPlayerSlot = 0; // 1 or 2 in play
    u32 mDevices = cAnyDevice;
    KZSafePtr<KZUserProfile> mProfile; // owned; null for the second user

    KZ_CLASS(KZUser, KZTypedClass)
};

class KZUserManager : public KZManager {
public:
    KZUserManager();

    // Null for a user that there is not, or not any more.
    KZUser* GetUser(i32 index) const;
    i32 GetUserCount() const { return static_cast<i32>(mUsers.size()); }
    KZUser* CreateUser();
    // 1 for the first user, 2 for another one, 0 for a device that is nobody's.
    u32 GetPlayerForDeviceMask(u32 devices) const;

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void OnAssetLoaded(KZAsset* asset, bool success) override;
    void OnLoadComplete() override;
    void Reset() override;
    void Shutdown() override;

private:
    KZArray<KZUser*> mUsers; // a user who has gone leaves null

    KZ_CLASS(KZUserManager, KZManager)
};

extern KZUserManager* gpUserManager;
