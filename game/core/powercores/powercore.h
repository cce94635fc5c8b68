#pragma once

// What the players defend. A core is always in one place: in a housing, carried by a mob, loose and drifting
// home, or lost through an exit. The authority decides which, and the other machines follow its messages and
// snapshots. Everything here belongs to the Update job; parallel slices may call the getters.

#include "engine/assets/kzassetreference.h"
#include "engine/core/kzgameobject3d.h"
#include "game/core/descriptions/mobdescription.h"
#include "game/core/descriptions/networkobjects.h"

class KZSerializedDataAsset;
class PathMovementController;
class PowerCoreHousingBlock;

enum class PowerCoreState : i32 { Inactive, Held, Loose };

class PowerCore : public KZGameObject3D {
public:
    bool InitializePowerCore(PowerCoreDescription* description);
    const PowerCoreDescription* GetDescription() const { return mDescription; }
    PathMovementController* GetMovementController() const { return mPathMovement; }
    // The permission bits, by which cores are counted. The values 1 and 2 also name the owning player.
    void SetOwnerId(u32 owner);

    PowerCoreState GetState() const { return static_cast<PowerCoreState>(mNetworkObject.mCoreState); }
    // The housing or mob that holds the core, or cNoHandle.
    RuntimeHandle GetHolder() const { return mNetworkObject.mCarrierHandle; }
    bool IsLoose() const;
    bool IsInHousing() const;
    // Seconds until a loose core is home, and cNoPathTime for any other.
    f32 GetTimeToHousing() const;

    // Takes a slot of the housing and reports the core as recovered. Returns false when the housing is unknown
    // or full. A client waits for the host's snapshot instead.
    bool AttachToHousing(const KZString& housingName);
    void SetHousing(const KZString& name, u16 slot);
    void ReleaseHousingSlot();
    // Detaches the core from its parent; the caller attaches it again.
    void SetHeldBy(const KZGameObject3D* holder);
    void Drop();
    void ReachedExit();
    // Returns false for a core that is not loose, or whose housing has no room.
    bool TeleportToHousing();
    void Despawn();
    // Triggers the named event that the description maps the name to.
    void TextEvent(const char* eventName);

    KZNetworkObject* GetNetworkObject() override { return &mNetworkObject; }
    void OnNetworkObjectRegistered() override { mNetworkObject.SetOwner(this); }
    // The first call lists the core with the system and puts it on its slot.
    void SetUpOnce(u32 changedMembers) override;
    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void Reset() override;
    void Update(f32 deltaTime) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    void SetState(PowerCoreState state);
    void ApplyState();
    void SitIn(PowerCoreHousingBlock* housing);
    void ReportReturn();
    void OnCaptured(CoreCaptureState state);
    void FinishReading(u32 version);

    PowerCoreNetworkObject mNetworkObject;
    bool mInitialized = false;
    PathMovementController* mPathMovement = nullptr;
    KZSafePtr<PowerCoreDescription> mDescription;
    KZAssetReference<KZSerializedDataAsset> mModelAsset;
    KZSafePtr<PowerCoreHousingBlock> mHousing;
    PowerCoreState mLocalState = PowerCoreState::Inactive; // the state last applied to the components
    KZDeque<f32> mCaptureTimes;                            // mission times of the recent captures

    KZ_CLASS(PowerCore, KZGameObject3D)
};
