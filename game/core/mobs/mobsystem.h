#pragma once

// The mobs as a population: their descriptions, the list of those alive, the spawn groups that bring new
// ones, and their movement in fixed steps. Everything here belongs to the Update job; parallel slices may
// call the getters and the queries.

#include "engine/assets/kzassetloader.h"
#include "game/core/mobs/mob.h"
#include "game/core/mobs/spawngroup.h"
#include "game/core/paths/movergrid.h"
#include "game/core/world/objectquadtree.h"

class DrawBeamContainer;
struct SpawnFlyingMobsEvent;
struct SpawnGroundMobsEvent;

class MobSystem : public KZAssetLoader {
public:
    ~MobSystem() override;

    void RequireAssets();
    // Looks a description up by its exact mMobName. Returns null for an unknown name.
    MobDescription* GetMobDescription(const KZString& name) const;
    // Returns them in the order in which they were loaded.
    const KZArray<MobDescription*>& GetMobDescriptions() const { return mDescriptions; }

    // Builds a new mob and lists it. One that cannot be built is logged and deleted.
    bool InitializeMob(Mob* mob, const KZString& mobName);
    // Returns the mobs in the order in which they spawned. The list includes dying mobs, and may hold null entries.
    const KZArray<KZSafePtr<Mob>>& GetMobs() const { return mMobs; }
    // These append to a list of plain or safe pointers, and use the positions of the last movement step. Mobs
    // that have died since then are found too.
    template <class List>
    void GetMobsInRadius(const KZVector3& centre, f32 radius, List& out) const {
        GetMobsInRing(centre, 0.0f, radius, out);
    }
    template <class List>
    void GetMobsInRing(const KZVector3& centre, f32 innerRadius, f32 outerRadius, List& out) const {
        std::erase_if(out, [](const auto& mob) { return !mob; });
        mPartition.QueryRing(centre, innerRadius, outerRadius, out);
    }
    // Calls the function with each of those mobs that belongs to one of the players, and with its squared distance.
    // It reads none of the mobs, which lie scattered in memory.
    template <class Function>
    void ForEachMobInRadius(const KZVector3& centre, f32 radius, u32 players,
                            const Function& function) const {
        mPartition.ForEachInRadius(centre, radius, [&](Mob* mob, u32 index, f32 squaredDistance) {
            if (mPartitionPlayers[index] & players)
                function(mob, squaredDistance);
        });
    }
    // A mob calls this when its health is gone. The next Update reports its death, unless it is healed first.
    void OnHealthGone(Mob* mob) { mMobsWithoutHealth.emplace_back(mob); }
    // A mob calls this when it is deleted.
    void RemoveFromPartition(const Mob* mob) { mPartition.Remove(mob, mob->mPartitionIndex); }
    void DespawnAllMobs();

    void AddGroundSpawnGroup(const SpawnGroundMobsEvent& event);
    void AddFlyingSpawnGroup(const SpawnFlyingMobsEvent& event);
    const KZArray<SpawnGroup>& GetSpawnGroups() const { return mSpawnGroups; }
    // Whether a spawn group still has mobs to bring.
    bool HasPendingSpawns() const;
    void ClearSpawnGroups() { mSpawnGroups.clear(); }
    // Whether every spawn is repeated at the second player's spawn points.
    void SetMirrorSpawns(bool mirror) { mMirrorSpawns = mirror; }

    bool SpawnTeleportBeam(const KZVector3& position);
    void DrawDebugHealth(KZGameCamera* camera, KZDebugPrimitiveDrawable* primitives) const;
    void Reset();

    // Takes game time, and advances the spawn groups on the authority.
    void FixedUpdate(f32 deltaTime);
    // Reports the mobs whose health is gone.
    void Update(f32 deltaTime);
    // Returns the game time since the mobs' last step.
    f32 GetStepTime() const { return mStepTime; }
    // Runs AsyncUpdate with the frame's time before it returns. Call it once a frame, after the game objects'
    // parallel updates.
    void QueueAsyncUpdate();
    // Takes real time, moves the mobs in whole steps and refills the partition.
    void AsyncUpdate(f32 deltaTime);

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void OnLoadComplete() override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    void NotePartitionIndex(Mob* mob, u32 index);
    void SubscribeRelayLast();
    void Relay(KZMessage* message);
    void UpdateSpawnGroups(f32 deltaTime);
    bool IsWaveCleared(SpawnGroup* group) const;

    KZArray<KZAsset*> mAssets; // Each entry holds a reference, and so does the beam's asset.
    KZAsset* mBeamAsset = nullptr;
    DrawBeamBehaviorDescription* mBeamDescription = nullptr;
    KZArray<KZSafePtr<DrawBeamContainer>> mBeams;
    KZMap<KZString, MobDescription*> mDescriptionsByName;
    KZArray<MobDescription*> mDescriptions;

    KZArray<KZSafePtr<Mob>> mMobs;
    KZArray<KZSafePtr<Mob>> mMobsWithoutHealth; // Some may be listed twice, or have been healed.
    ObjectQuadTree<Mob, Mob*> mPartition;
    KZArray<u32> mPartitionPlayers; // the player permissions of each mob in the partition
    MoverGrid mGrid;
    KZArray<SpawnGroup> mSpawnGroups;
    f32 mStepTime = 0.0f; // game time that the movement steps have not used yet
    bool mMirrorSpawns = false;

    KZ_CLASS(MobSystem, KZAssetLoader)
};

extern MobSystem* gMobSystem;
