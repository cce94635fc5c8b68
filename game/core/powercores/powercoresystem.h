#pragma once

// Loads the power core descriptions, lists all cores and counts those that were lost. Everything here belongs
// to the Update job; parallel slices may call the getters and the queries.

#include "engine/assets/kzassetloader.h"
#include "game/core/powercores/powercore.h"
#include "game/core/world/objectquadtree.h"

class PowerCoreSystem : public KZAssetLoader {
public:
    ~PowerCoreSystem() override;

    void RequireAssets();
    PowerCoreDescription* GetPowerCoreDescription(const KZString& name) const;

    // Returns a new core on a free slot of the housing, or null after logging why there is none. The caller
    // sets its owner and then calls its SetUpOnce.
    static PowerCore* CreateCoreInHousing(PowerCoreHousingBlock* housing, u16& slot);
    // Initialises a new core from the first description and lists it.
    void AddCore(PowerCore* core);

    // May hold null entries.
    const KZArray<KZSafePtr<PowerCore>>& GetCores() const { return mCores; }
    KZArray<KZSafePtr<PowerCore>> GetCoresHeldBy(const KZGameObject* holder) const;
    // These append to a list of plain or safe pointers, and use the positions of the last frame.
    template <class List>
    void GetCoresInRadius(const KZVector3& centre, f32 radius, List& out) const {
        mPartition.QueryCircle(centre, radius, out);
    }
    template <class List>
    void GetCoresInRing(const KZVector3& centre, f32 innerRadius, f32 outerRadius, List& out) const {
        mPartition.QueryRing(centre, innerRadius, outerRadius, out);
    }

    // The cores of the players in the mask that no mob carries: they sit in a housing or drift home.
    u16 CountCoresInPlay(u32 playerMask) const;
    // The cores created, halved on request for a level that two players share.
    u16 GetCoreCount(bool halve) const { return halve ? mNumCreated / 2 : mNumCreated; }
    // The cores that player 1 or 2 has lost.
    u16 GetNumCoresExited(u32 playerId) const { return mNumExited[playerId == 2]; }
    void ResetCoreCounters();
    void DespawnAllCores();
    void Reset();

    void Update(f32 deltaTime);
    // Refills the partition before it returns. Call it once a frame, after the game objects' parallel updates.
    void QueueAsyncUpdate();

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void OnLoadComplete() override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    void OnCoreExited(RuntimeHandle handle);

    KZArray<KZAsset*> mAssets; // each holds a reference
    KZArray<PowerCoreDescription*> mDescriptions;
    KZArray<KZSafePtr<PowerCore>> mCores;
    ObjectQuadTree<PowerCore> mPartition;
    u16 mNumCreated = 0;
    u16 mNumExited[2] = {};

    KZ_CLASS(PowerCoreSystem, KZAssetLoader)
};

extern PowerCoreSystem* gPowerCoreSystem;
