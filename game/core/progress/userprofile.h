#pragma once

// The player's saved progress: lifetime statistics, the choices made in the menus, and earned items, as one
// file in the user storage. A profile is loaded whole or not at all, and a file that could not be loaded is
// copied aside before a save replaces it.

#include "engine/deviceio/kzusermanager.h"

class UserProfile : public KZUserProfile {
public:
    static constexpr const char* cFileName = "profile\\user.profile";
    static constexpr const char* cLeaderboardName = "user.profile";

    // Loading posts UserProfileLoaded if it succeeds. A shared profile is attached to the player's entry on a
    // leaderboard of its own.
    bool SerializeProfile(u64 userId, bool isSaving, bool isShared) override;
    void CreateLeaderboardListener();

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;

private:
    bool Save(bool isShared);
    bool Load();
    bool LoadFile();
    bool Read(KZSerializeContext* context, KZStream* stream);
    bool ReadBody(KZSerializeContext* context, KZStream* stream);
    void OnFileShared(u64 handle);

    u64 mCustomDataHandle = 0;

    KZ_CLASS(UserProfile, KZUserProfile)
};
