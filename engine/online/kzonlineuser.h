#pragma once

// The player at this machine, as the online services know them. Friends are those they have played with.

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/kzstring.h"

// With a working store the user is logged on, whether or not there is a server.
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
    // The list is read again once a second.
    const KZArray<KZOnlineFriend>& GetFriends() const { return mFriends; }

private:
    u64 mUserId = 0;
    KZString mPersonaName;
    KZOnlineUserState mState = KZOnlineUserState::NotUpdated;
    KZArray<KZOnlineFriend> mFriends;
    f32 mRefreshTimer = 0.0f;
};
