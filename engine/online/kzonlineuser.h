#pragma once

// The local player as the online services know them. Their friends are the people they have played with.

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/kzstring.h"

// The user counts as logged on if the store works, even without a server.
enum class KZOnlineUserState : u32 { NotUpdated, NoUser, Offline, LoggedOn };

struct KZOnlineFriend {
    KZString mName = "Unknown";
    u64 mUserId = 0;
    KZOnlineUserState mState = KZOnlineUserState::NotUpdated;
};

class KZOnlineUser {
public:
    void Initialize();
    void Update(f32 deltaTime);

    // Returns 0 if there is no user.
    u64 GetUserId() const { return mUserId; }
    const KZString& GetPersonaName() const { return mPersonaName; }
    KZOnlineUserState GetState() const { return mState; }
    // The list is refreshed once per second.
    const KZArray<KZOnlineFriend>& GetFriends() const { return mFriends; }

private:
    u64 mUserId = 0;
    KZString mPersonaName;
    KZOnlineUserState mState = KZOnlineUserState::NotUpdated;
    KZArray<KZOnlineFriend> mFriends;
    f32 mRefreshTimer = 0.0f;
};
