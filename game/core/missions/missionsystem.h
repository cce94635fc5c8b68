#pragma once

// Runs one mission: loads its description, script, named events and master keys, plays the script from the
// fixed step, counts the waves, and sells master-key events. It declares neither victory nor defeat; the
// gameplay mode does that once the script is complete. Update job only.

#include "engine/assets/kzassetloader.h"
#include "engine/fileio/kzfilename.h"
#include "game/core/descriptions/towerdescription.h"
#include "game/core/missions/scriptchange.h"

class EventsSystem;
struct CameraActionSettings;
struct KZMessageData_MasterKeyEventActivation;
struct MasterKeyDescription;
struct MasterKeyEventDescription;
struct MissionCameraSettings;
struct MissionDescription;
struct MissionScriptDescription;
struct MissionScriptEvent;
struct WaitMissionEvent;

struct MissionWaveInfo {
    f32 mStartTime = 0.0f;    // in seconds of mission time
    KZString mLabel;          // the wave's number, from 1
    KZArray<KZString> mIcons; // one recon icon for each kind of mob
};

class MissionSystem : public KZAssetLoader {
public:
    MissionSystem();
    ~MissionSystem() override;

    // Whatever is in memory already can be used as soon as this returns, so that the script of a restored
    // checkpoint misses no step.
    void LoadMission(const KZFileName& missionAsset);
    void Reset();
    // Takes one step of game time. The mission starts itself unless the game is online or has the option "zel".
    void Update(f32 deltaTime);

    // These are null until they are loaded, and if the mission has none.
    MissionDescription* GetMissionDescription() const;
    MasterKeyDescription* GetMasterKeyDescription() const;
    const MissionScriptDescription* GetScript() const { return mScriptDescription; }
    const EventsSystem& GetEvents() const { return *mEventsSystem; }

    bool IsPlaying() const { return mIsPlaying; }
    bool IsScriptComplete() const { return mScriptComplete; }
    bool IsWaitingForTowerBuild() const;
    // The towers that the script waits for.
    u32 CountMissingTowers() const;
    // The mission's clock stands still while the script waits for towers.
    f32 GetElapsedTime() const { return mElapsedTime; }
    // The number of waves that have started.
    u32 GetWaveNumber() const { return mWaveNumber; }
    u32 GetNextEventIndex() const { return mNextEventIndex; }
    // All waves of the script.
    const KZArray<MissionWaveInfo>& GetWaveInfos() const { return mWaveInfos; }

    bool IsTowerAvailable(const KZString& towerTypeName) const;
    // Both append the names of boost towers, then those of towers, and return the list's new size.
    u32 GetAvailableTowers(KZArray<KZString>* names) const;
    static u32 GetAllTowers(KZArray<KZString>* names);

    bool IsMasterKeyEventActivated(u32 index) const;
    const KZArray<u32>& GetActivatedMasterKeyEvents() const { return mActivatedMasterKeyEvents; }
    // Asks the authority to sell the event to a player at this machine.
    void RequestMasterKeyEventActivation(u32 index, u32 playerId);

    // The name of the mission's leaderboard and resume file.
    KZString GetLeaderboardName() const;
    // The mission's camera settings if it has any, and the game's otherwise.
    static void GetCameraSettings(CameraActionSettings* settings, const MissionCameraSettings* mission);
    // The ambient sound plays on while a checkpoint replaces the mission system. The gameplay mode stops it when
    // it is left.
    static void StopAmbientSound();

    bool IsLoaded() override;
    void OnLoadComplete() override;
    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

    // The player's choices, which the gameplay mode copies in.
    KZString mGameType;
    KZString mDifficulty;

private:
    KZAsset* Require(const KZString& fileName);
    void ProcessMissionAssets();
    void PrepareScript();
    void OnScriptReloaded();
    void FindPlaceBehind(const WaitMissionEvent& wait);
    void HandleStart();
    void PlayAmbientSound() const;
    void RunScriptEvent(MissionScriptEvent* event);
    const MasterKeyEventDescription* FindInactiveMasterKeyEvent(u32 index) const;
    void HandleRequestMasterKeyEventActivation(const KZMessageData_MasterKeyEventActivation& request);
    void HandleActivateMasterKeyEvent(const KZMessageData_MasterKeyEventActivation& activation);

    KZArray<KZSafePtr<KZAsset>> mAssets; // each holds a reference
    KZSafePtr<KZAsset> mMissionAsset, mScriptAsset, mMasterKeyAsset;
    KZSafePtr<MissionDescription> mMissionDescription;
    KZSafePtr<MissionScriptDescription> mScriptDescription;
    KZSafePtr<MasterKeyDescription> mMasterKeyDescription;
    KZSafePtr<EventsSystem> mEventsSystem; // owned

    bool mIsPlaying = false;
    bool mScriptComplete = false;
    bool mScriptPrepared = false;
    bool mIsRestored = false;                    // and has not gone on since
    KZOwned<WaitMissionEvent> mCurrentWaitEvent; // a copy of the script's event
    u32 mNextEventIndex = 0;
    u32 mWaveNumber = 0;
    f32 mElapsedTime = 0.0f;
    KZArray<MissionWaveInfo> mWaveInfos;
    KZArray<ScriptStep> mScriptSteps; // of the script as it was prepared
    KZArray<TowerAvailabilityData> mTowerAvailability;
    KZArray<u32> mActivatedMasterKeyEvents;

    KZ_CLASS(MissionSystem, KZAssetLoader)
};
