#pragma once

// The achievements, one for each valid ".achievement" asset. An achievement whose tasks are all met when
// Evaluate runs is announced once, with the message AchievementAccomplished.

#include "engine/online/kzonlinefeature.h"

struct KZAchievementDescription;

class KZAchievement : public KZSerializable {
public:
    // Returns whether it is achieved.
    bool Evaluate();

    bool mIsAchieved = false;
    const KZAchievementDescription* mDescription = nullptr; // owned by its asset

private:
    void OnAchieved() const;

    KZ_CLASS(KZAchievement, KZSerializable)
};

class KZAchievements : public KZOnlineFeature {
public:
    ~KZAchievements() override;

    void Evaluate();
    // The achievements are in the order of their assets. The list is empty until those have loaded.
    const KZArray<KZAchievement*>& GetAchievements() const { return mAchievements; }
    void Clear();

    void Initialize() override;
    void OnLoadComplete() override;
    void Update(f32) override {}

protected:
    bool mDescriptionsProcessed = false;

private:
    KZArray<KZAsset*> mDescriptionAssets; // this object holds a reference to each
    KZArray<KZAchievement*> mAchievements;

    KZ_CLASS(KZAchievements, KZOnlineFeature)
};

// Remembers the achievements in the online store.
class KZSteamAchievements : public KZAchievements {
public:
    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void Update(f32 deltaTime) override;

private:
    void UpdateAchievementsFromStats();

    bool mUpdatePending = true;

    KZ_CLASS(KZSteamAchievements, KZAchievements)
};

// This is for another platform and is never created here.
class KZAchievementsGameCenter : public KZAchievements {
    KZ_CLASS(KZAchievementsGameCenter, KZAchievements)
};
