#pragma once

// The engine's settings.

#include "engine/deviceio/kzgamepadfeedbacksettings.h"
#include "engine/fileio/kzrecord.h"
#include "engine/graphics/kzgraphicssettings.h"

struct KZAudioManagerSettings : KZSerializable {
    f32 mDialogueVolume = 0.0f;
    f32 mEffectsVolume = 0.0f;
    f32 mMasterVolume = 0.0f;
    bool mMusicEnabled = false;
    f32 mMusicIntensity = 0.0f;
    f32 mMusicVolume = 0.0f;

    KZ_RECORD(KZAudioManagerSettings, KZSerializable, 0, 0x440F6DAD, mDialogueVolume, mEffectsVolume,
              mMasterVolume, mMusicEnabled, mMusicIntensity, mMusicVolume)
};

struct KZEngineSettings : KZSerializable {
    KZAudioManagerSettings mAudioSettings;
    KZBloomSettings mBloomSettings;
    KZGamepadFeedbackSettings mGamepadFeedbackSettings;
    KZGraphicsSettings mGraphicsSettings;
    KZShadowsSettings mShadowsSettings;

    KZ_RECORD(KZEngineSettings, KZSerializable, 0, 0xAB4976DE, mAudioSettings, mBloomSettings,
              mGamepadFeedbackSettings, mGraphicsSettings, mShadowsSettings)
};
