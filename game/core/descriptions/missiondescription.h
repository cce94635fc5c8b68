#pragma once

// The description of a mission: its level, script, starting resources, medals and place in the menus.

#include "engine/fileio/kzenum.h"
#include "engine/assets/kzassetreference.h"
#include "engine/fileio/kzrecord.h"
#include "engine/math/kzvector.h"
#include "game/core/descriptions/camerasettings.h"
#include "game/core/descriptions/towerdescription.h"

KZ_ENUM(MultiplayerMode, u8, SinglePlayer, TwoPlayers, OfflineTwoPlayers);
KZ_ENUM(TowerTypeArrayMeaning, u8, NoRestriction, Allowed, Excluded);

class KZSerializedDataAsset;
struct ScoreSystemSettings;

struct MissionDescription : KZSerializable {
    KZString mName;
    KZString mMapFileName;
    KZString mScriptFileName;           // a MissionScriptDescription asset
    KZArray<KZString> mEventsFileNames; // EventsDescription assets
    KZString mMasterKeyFileName;        // a MasterKeyDescription asset
    KZString mScoreSettingsAsset;       // a ScoreSystemSettings asset
    MultiplayerMode mMultiplayerMode{};
    MissionCameraSettings mMissionCameraSettings;
    KZString mAmbientSoundName;

    // What the players start with.
    i32 mStartingResourceCount = 0;
    i32 mStartingPowerCoreCount = 0;
    KZArray<KZOwned<SelectableTowerType>> mTowerTypes;
    TowerTypeArrayMeaning mTowerTypeArrayMeaning{};
    i32 mMaxTowerUpgradeAllowed = 0;
    KZArray<KZString> mAllowedCommandersAssets;
    KZArray<KZString> mModeLoadoutAssets;
    KZArray<KZString> mItemAssets;
    u32 mItemIndex = 0;

    // The scores that earn the medals.
    f32 mBronzeScoreThreshold = 0.0f, mSilverScoreThreshold = 0.0f, mGoldScoreThreshold = 0.0f;

    // Where the menus show it.
    KZString mChapterId;
    i32 mSortOrder = 0;
    bool mDisabled = false;
    KZString mNameStringTableId, mDescStringTableId, mJournalStringTableId;
    KZString mThumbnail;
    KZVector2 mUIMissionLocation; // has no effect
    bool mUseAlienInfoText = false;

    // Returns null if the settings were not loaded before the mission.
    ScoreSystemSettings* GetScoreSettings() const;

    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(MissionDescription, KZSerializable, 15, 0x5E4AF377, mAllowedCommandersAssets, mAmbientSoundName,
              mBronzeScoreThreshold, mChapterId, mDescStringTableId, mDisabled, mEventsFileNames,
              mGoldScoreThreshold, mItemAssets, mItemIndex, mJournalStringTableId, mMapFileName,
              mMasterKeyFileName, mMaxTowerUpgradeAllowed, mMissionCameraSettings, mModeLoadoutAssets,
              mMultiplayerMode, mName, mNameStringTableId, mScoreSettingsAsset, mScriptFileName,
              mSilverScoreThreshold, mSortOrder, mStartingPowerCoreCount, mStartingResourceCount, mThumbnail,
              mTowerTypeArrayMeaning, mTowerTypes, mUIMissionLocation, mUseAlienInfoText)

private:
    KZAssetReference<KZSerializedDataAsset> mScoreSettings;
};
