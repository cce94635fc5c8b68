#pragma once

// The asset system of everything that shoots. It loads the descriptions of towers, boost towers, special
// weapons and projectiles, creates the objects and lists them. The lists may hold dead entries until the next
// Update.
//
// Look-ups, queries and AddLOSDebugLine may be used from parallel slices; all else belongs to the Update job.

#include "engine/assets/kzassetloader.h"
#include "engine/math/kzcolor.h"
#include "engine/utilities/kzcriticalsection.h"
#include "game/core/world/objectquadtree.h"

class BoostTower;
struct BoostTowerDescription;
class BuildableBlock;
class KZDebugPrimitiveDrawable;
class KZGameObject3D;
class Mob;
class Projectile;
struct ProjectileDescription;
class SpecialWeapon;
struct SpecialWeaponDescription;
class Tower;
struct TowerDescription;

class TowerSystem : public KZAssetLoader {
public:
    TowerSystem();
    ~TowerSystem() override;

    // The load step of the game's start-up.
    void LoadTowerAssets();

    // Descriptions. Each returns null for an unknown key.
    TowerDescription* GetTowerDescription(const KZString& name, u16 level) const;
    BoostTowerDescription* GetBoostTowerDescription(const KZString& name) const;
    SpecialWeaponDescription* GetSpecialWeaponDescription(const KZString& name) const;
    ProjectileDescription* GetProjectileDescription(const KZString& name) const;
    // Both append in the order of mSortValue. The second returns how many it appended.
    void GetTowerDescriptionsForLevel(u16 level, KZArray<TowerDescription*>* out) const;
    u32 GetBoostTowerDescriptions(KZArray<BoostTowerDescription*>* out) const;
    const KZArray<TowerDescription*>& GetTowerDescriptions() const { return mTowerDescriptions; }
    const KZArray<ProjectileDescription*>& GetProjectileDescriptions() const {
        return mProjectileDescriptions;
    }
    const KZArray<SpecialWeaponDescription*>& GetSpecialWeaponDescriptions() const {
        return mSpecialWeaponDescriptions;
    }
    // Adds a description of any of the four kinds, which the caller keeps owning. Logs and returns false when its key
    // is taken.
    bool AddDescription(KZSerializable* description, const KZString& assetName);

    // The largest values among all towers, by which the HUD scales its bars. They include the damage of weapon auras,
    // so compute them only once the aura system is loaded.
    void ComputeTowerStatMaxima();
    f32 GetMaxDamagePerCycle() const { return mMaxDamagePerCycle; }
    f32 GetMaxRange() const { return mMaxRange; }
    f32 GetMaxFiringCycleTime() const { return mMaxFiringCycleTime; }

    // Creation. A name may be that of a tower or of a boost tower. Out pointers may be null.
    // Ask before somebody pays: a mod's tower may lack its model. The log then names what is missing.
    bool CanCreateTower(const KZString& name, u16 level) const;
    bool CreateTower(const KZString& name, u16 level, u32 playerId, Tower** tower, BoostTower** boostTower);
    bool PlaceTowerOnBlock(const KZString& name, u16 level, u32 playerId, BuildableBlock* pad,
                           Tower** tower = nullptr, BoostTower** boostTower = nullptr);
    bool CreateSpecialWeapon(const KZString& name, SpecialWeapon** weapon = nullptr);
    bool CreateProjectile(const KZString& name, u32 playerId, Projectile** projectile = nullptr);
    // Both start a retraction, and return false when the occupant is retracting already.
    bool UpgradeTower(const KZString& name, u16 level, BuildableBlock* pad);
    bool SellTower(BuildableBlock* pad, bool sellAll);

    void DestroyTowers();
    void DestroySpecialWeapons();
    void DestroyProjectiles();
    void DestroyAllObjects();

    const KZArray<KZSafePtr<Tower>>& GetTowers() const { return mTowers; }
    const KZArray<KZSafePtr<BoostTower>>& GetBoostTowers() const { return mBoostTowers; }
    const KZArray<KZSafePtr<Projectile>>& GetProjectiles() const { return mProjectiles; }
    const KZArray<KZSafePtr<SpecialWeapon>>& GetSpecialWeapons() const { return mSpecialWeapons; }
    void GetTowersOfPlayer(u32 playerId, KZArray<Tower*>* towers, KZArray<BoostTower*>* boostTowers) const;
    SpecialWeapon* GetActiveSpecialWeapon() const;

    // Both append the objects that stood within the radius in the last frame.
    void QueryTowersInRadius(const KZVector3& centre, f32 radius, KZArray<Tower*>* out) const;
    void QueryBoostTowersInRadius(const KZVector3& centre, f32 radius, KZArray<BoostTower*>* out) const;

    // Every single-target weapon prefers the designated target and leaves the listed mobs alone.
    KZGameObject3D* GetDesignatedTarget() const;
    void SetDesignatedTarget(KZGameObject3D* target);
    bool IsListedMob(const KZGameObject3D* mob) const;

    // The game mode calls these once a frame.
    void Update(f32 deltaTime);
    // Refills the partitions before it returns. Call it after the game objects' parallel updates.
    void QueueAsyncUpdate();
    // Draws the towers' lightning, so it is needed in every build.
    void DrawDebug(KZDebugPrimitiveDrawable* drawable);
    // Tells the path system where every tower stands.
    void PostTowerPositions();

    bool IsDrawingLOS() const { return mDrawLOS; }
    void SetDrawLOS(bool draw) { mDrawLOS = draw; }
    // The cells of the world's grid that the towers' lines of sight pass through.
    bool IsDrawingLOSCells() const { return mDrawLOSCells; }
    void SetDrawLOSCells(bool draw) { mDrawLOSCells = draw; }
    void AddLOSDebugLine(const KZVector3& from, const KZVector3& to, const KZColor& color);

    void Reset();
    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void OnLoadComplete() override;
    void OnAssetLoaded(KZAsset* asset, bool success) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    struct DebugLine {
        KZVector3 mFrom, mTo;
        KZColor mColor;
    };

    void ProcessAsset(KZAsset* asset);
    void OnAssetAdded(const KZString& fileName);
    void OnAssetReloaded(u32 assetId);
    void PostDescriptionsChanged(const KZString& fileName);

    KZArray<KZSafePtr<KZAsset>> mAssets; // Each holds a reference.
    KZArray<TowerDescription*> mTowerDescriptions;
    KZArray<BoostTowerDescription*> mBoostTowerDescriptions;
    KZArray<ProjectileDescription*> mProjectileDescriptions;
    KZArray<SpecialWeaponDescription*> mSpecialWeaponDescriptions;
    f32 mMaxDamagePerCycle = 0.0f, mMaxRange = 0.0f, mMaxFiringCycleTime = 0.0f;

    KZArray<KZSafePtr<Tower>> mTowers;
    KZArray<KZSafePtr<BoostTower>> mBoostTowers;
    KZArray<KZSafePtr<Projectile>> mProjectiles;
    KZArray<KZSafePtr<SpecialWeapon>> mSpecialWeapons;
    KZArray<KZSafePtr<Mob>> mListedMobs;
    KZSafePtr<KZGameObject3D> mDesignatedTarget;
    ObjectQuadTree<Tower> mTowerPartition{20000.0f};
    ObjectQuadTree<BoostTower> mBoostTowerPartition{20000.0f};

    bool mDrawLOS = false;
    bool mDrawLOSCells = false;
    KZCriticalSection mDebugLineLock{"TowerSystem"};
    KZArray<DebugLine> mDebugLines;

    KZ_CLASS(TowerSystem, KZAssetLoader)
};

extern TowerSystem* gTowerSystem;
