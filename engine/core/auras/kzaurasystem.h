#pragma once

// The aura system loads the aura descriptions and handles the messages that add and remove stacks. Each frame
// it also builds a spatial index of all objects for auras that affect an area.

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

    // Starts loading every ".aura" asset.
    void StartUp();
    void Shutdown();

    // This is thread-safe. See GetAuraDescription.
    KZAuraDescription* FindDescription(const KZString& name);
    // Returns the loaded asset that holds the description, or null.
    KZAsset* FindDescriptionAsset(const KZAuraDescription* description) const;

    // Records the positions of the game objects and queues the job that builds the next frame's index. Call
    // it once per frame in the Update job, after the game objects have been updated.
    void QueueAsyncUpdate();
    void AsyncUpdate(f32 deltaTime);
    // Appends the handles of the 3D objects that were within the radius in the previous frame. Particle
    // effects are left out, because they must not affect the game.
    void QueryRadius(const KZVector3& centre, f32 radius, KZArray<RuntimeHandle>& out) const;

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void OnLoadComplete() override;

private:
    KZArray<KZAsset*> mDescriptionAssets; // the system holds a reference to each
    KZCriticalSection mAssetsByNameLock{"KZAuraSystem"};
    KZHashMap<KZString, KZSafePtr<KZSerializedDataAsset>> mAssetsByName; // as callers have spelt it
    KZArray<KZSpatialPartition::Entry> mPositions;
    KZSpatialPartition mPartitions[2]; // one is read while the other is built

    KZ_CLASS(KZAuraSystem, KZAssetLoader)
};

extern KZAuraSystem* gpAuraSystem;

// Returns the loaded description with that name. On failure the asset manager reports why, and the result is
// null.
KZAuraDescription* GetAuraDescription(const KZString& name);

// Both messages are delivered at once on the calling thread. An aura with null `shield` uses the default
// shield values.
void SendAuraStackMessage(RuntimeHandle destination, const KZString& auraName, f32 stacks,
                          RuntimeHandle source, const KZAuraShieldValues* shield, RuntimeHandle auraSource,
                          bool allowStacking);
void SendAuraRemoveMessage(RuntimeHandle destination, const KZString& auraName, f32 stacks,
                           RuntimeHandle source);
