#pragma once

// The description of an achievement and the tasks that earn it. A task may be of any class derived from
// KZAchievementTask.

#include "engine/fileio/kzrecord.h"

struct KZAchievementTask : KZSerializable {
    // Returns true if the task is currently met.
    virtual bool Evaluate() const { return false; }
    // Returns true if the task can be evaluated.
    virtual bool IsValid() const { return true; }

    KZ_RECORD(KZAchievementTask, KZSerializable, 0, 0xB747A35D)
};

struct KZMetaAchievementTask : KZAchievementTask {
    KZString mAchievementName;

    KZ_RECORD(KZMetaAchievementTask, KZAchievementTask, 4, 0x4A23E854, mAchievementName)
};

struct KZAchievementDescription : KZSerializable {
    KZString mAchievedIcon;
    KZString mAchievementID;
    KZString mDescriptionStringTableId;
    KZString mNameStringTableId;
    KZArray<KZOwned<KZAchievementTask>> mTaskDescriptions;
    KZString mUnAchievedIcon;

    bool IsValid() const;

    KZ_RECORD(KZAchievementDescription, KZSerializable, 1, 0xA255F986, mAchievedIcon, mAchievementID,
              mDescriptionStringTableId, mNameStringTableId, mTaskDescriptions, mUnAchievedIcon)
};
