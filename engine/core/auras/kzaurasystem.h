#pragma once

// What stands behind auras: their descriptions by name, the two messages that add and take stacks, and each
// frame an index of where everything is, for auras that act on their surroundings.

#include "engine/assets/kzassetloader.h"
#include "engine/core/auras/kzspatialpartition.h"
#include "engine/utilities/kzcriticalsection.h"

class KZAsset;
class KZAuraDescription;
class KZSerializedDataAsset;

// What an aura's damage does to shields.
struct KZAuraShieldValues {
    f32 mBonusDamage = 0.0f;
    f32 mPenetrationPercentage = 0.0f;
    f32 mEffectiveness = 100.0f;
};

class KZAuraSystem : public KZAssetLoader {
public:
    KZAuraSystem();
    ~KZAuraSystem() override;

    // Asks for every ".aura" asset.
    void StartUp();
    void Shutdown();

    // Thread-safe. See GetAuraDescription.
    KZAuraDescription* FindDescription(const KZString& name);
    // The loaded asset that holds the description, or null.
    KZAsset* FindDescriptionAsset(const KZAuraDescription* description) const;

    // Once a frame, in the Update job after the game objects: takes down where they are, and adds the job
    // that builds the next frame's index of it.
    void QueueAsyncUpdate();
    void AsyncUpdate(f32 deltaTime);
    // Appends the handles of the positioned objects that stood within the radius in the last frame. Particle
    // effects do not count, as they must not change the game.
    void QueryRadius(const KZVector3& centre, f32 radius, KZArray<RuntimeHandle>& out) const;

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void OnLoadComplete() override;

private:
    KZArray<KZAsset*> mDescriptionAssets; // each holds a reference taken for the system
    KZCriticalSection mAssetsByNameLock{"KZAuraSystem"};
    KZHashMap<KZString, KZSafePtr<KZSerializedDataAsset>> mAssetsByName; // as callers have spelt it
    KZArray<KZSpatialPartition::Entry> mPositions;
    KZSpatialPartition mPartitions[2]; // one is read while the other is built

    KZ_CLASS(KZAuraSystem, KZAssetLoader)
};

extern KZAuraSystem* gpAuraSystem;

// The loaded description of that name, or null after the asset manager has said what is wrong.
KZAuraDescription* GetAuraDescription(const KZString& name);

// Both are delivered at once, on the calling thread. Without shield values an aura leaves shields as they
// are.
void SendAuraStackMessage(RuntimeHandle destination, const KZString& auraName, f32 stacks,
                          RuntimeHandle source, const KZAuraShieldValues* shield, RuntimeHandle auraSource,
                          bool allowStacking);
void SendAuraRemoveMessage(RuntimeHandle destination, const KZString& auraName, f32 stacks,
                           RuntimeHandle source);
