#pragma once

// How gamepads rumble, for each kind of event. These settings can be stored, but have no effect.

#include "engine/fileio/kzrecord.h"

struct KZGamepadFeedbackEventSettings : KZSerializable {
    f32 mDuration = 0.0f; // seconds
    u16 mEventType = 0;
    u16 mLeftMotorIntensity = 0;
    u16 mRightMotorIntensity = 0;

    KZ_RECORD(KZGamepadFeedbackEventSettings, KZSerializable, 0, 0x4E5ACB9A, mDuration, mEventType,
              mLeftMotorIntensity, mRightMotorIntensity)
};

struct KZGamepadFeedbackSettings : KZSerializable {
    bool mEnabled = false;
    KZArray<KZGamepadFeedbackEventSettings> mEventSettings;

    KZ_RECORD(KZGamepadFeedbackSettings, KZSerializable, 0, 0x5EAE05C4, mEnabled, mEventSettings)
};
