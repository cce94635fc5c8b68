/*
 * Moves a power core between its housing, a mob and the path home. The replicated state in
 * mNetworkObject says where the core is, mLocalState says what its components are set up for, and
 * ApplyState brings the second up to the first. The housing name must be set before the first
 * SetUpOnce, because initialisation takes the path's destination from it. Captures, drops and
 * returns raise text events, which go through the description's event map. Despawn ends the core's
 * life, and Serialize with FinishReading rebuilds it from a checkpoint.
 */
#include "game/core/powercores/powercore.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kzplayers.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/descriptions/descriptionassets.h"
#include "game/core/paths/pathmovementcontroller.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/progress/itemsystem.h"
#include "game/core/world/gamesession.h"

namespace {

constexpr KZLogCategory cLog = KZLogCategory::PowerCoreSystem;

// A frenzy is this many captures of one core within this many seconds.
constexpr u32 cFrenzyCaptures = 5;
constexpr f32 cFrenzyTime = 20.0f;

PowerCoreHousingBlock* FindHousing(const KZString& name) {
    if (gpGameSession)
        return gpGameSession->FindPowerCoreHousing(name);
    KZLogPrintf(cLog, KZLogLevel::Warning,
                "Can not find Power Core Housings by name when not in Gameplay Mode");
    return nullptr;
}

} // namespace

// Sets mInitialized only at the very end, so a new core that fails at any step stays
// uninitialised, and SetUpOnce can tell.
bool PowerCore::InitializePowerCore(PowerCoreDescription* description) {
    if (!CanTakeDescription(description, mDescription, cLog, "PowerCore",
                            "InitializePowerCore called with NULL PowerCoreDescription."))
        return false;
    mDescription = description;
    const KZModelInstanceDescription* model =
        RequireModelDescription(description->mModelAssetName, &mModelAsset, cLog);
    if (!model)
        return false;
    AddModelComponent(model, false);

    GetAuraPropertyBag().mTargetMask = KZAuraFlags::PowerCores;
    GetAuraPropertyBag().SetBaseValue(KZAuraProperty::Speed, description->mSpeed);
    // Comes after the base speed is set, so that items find the described value in place.
    if (gItemSystem)
        gItemSystem->ApplyItemsToPowerCore(this);

    mPathMovement = AddComponent<PathMovementController>();
    if (!mPathMovement) {
        KZLogPrintf(cLog, KZLogLevel::Error, "Failed to create PowerCore controllers");
        return false;
    }
    // A new core starts in a housing. ApplyState switches the movement on once the core is loose.
    mPathMovement->SetEnabled(false);
    mPathMovement->SetNodeOffset({0.0f, 0.0f, description->mPathVerticalOffset});
    // The destination outlives the housing name: ReleaseHousingSlot clears the name, but
    // TeleportToHousing still finds the way home through the movement controller.
    mPathMovement->SetDestination(mNetworkObject.mHousingName);
    mInitialized = true;
    return true;
}

// An owner of 3 sets both permission bits, so the core counts for both players, and leaves
// mPlayerId as it was.
void PowerCore::SetOwnerId(u32 owner) {
    mPlayerPermissions = static_cast<i32>(owner);
    if (owner == 1 || owner == 2)
        mPlayerId = owner;
}

void PowerCore::SetUpOnce(u32 /*changedMembers*/) {
    // Read before AddCore, which sets mInitialized when it succeeds.
    const bool isNew = !mInitialized;
    if (isNew)
        gPowerCoreSystem->AddCore(this);

    // Later calls come from the host's snapshots. They matter when the core has come home.
    if (GetState() != PowerCoreState::Held || mNetworkObject.mHousingName.IsEmpty()) {
        // A core carried by a mob is Held too, but has no housing name. Clearing mHousing here is
        // what lets a later call recognise the return.
        mHousing = nullptr;
        return;
    }
    PowerCoreHousingBlock* housing = FindHousing(mNetworkObject.mHousingName);
    if (!KZ_ASSERT(housing, "Failed to find Power Core Housing Block named: %s",
                   mNetworkObject.mHousingName.GetUtf8Ptr()))
        return;
    if (isNew && !IsAuthority())
        mPlayerPermissions = housing->mPlayerPermissions; // The host does not send them.
    // Has to be worked out before SitIn, which sets mHousing.
    const bool hasReturned = !isNew && !mHousing;
    SitIn(housing);
    // AddCore failed, but a slot may already be reserved. SitIn has just set mHousing, which
    // ReleaseHousingSlot needs to give the slot back.
    if (!mInitialized)
        ReleaseHousingSlot();
    else if (hasReturned)
        ReportReturn();
}

void PowerCore::Reset() {
    mDescription = nullptr;
    mHousing = nullptr;
    mNetworkObject.mHousingSlot = 0;
    mModelAsset.Release();
    mLocalState = PowerCoreState::Inactive;
    if (mPathMovement)
        mPathMovement->Reset();
}

// Where the core is.

bool PowerCore::IsLoose() const {
    // Drop changes only the replicated state, so a dropped core does not count as loose until
    // Update has run ApplyState. By then it has left its parent and its movement is on.
    return GetState() == PowerCoreState::Loose && mLocalState == PowerCoreState::Loose;
}

bool PowerCore::IsInHousing() const {
    // Comparing the holder tells a seated core from a carried one, since both are Held.
    return GetState() != PowerCoreState::Inactive && mHousing && GetHolder() == mHousing->GetHandle();
}

f32 PowerCore::GetTimeToHousing() const {
    if (!IsLoose() || !mPathMovement)
        return cNoPathTime;
    return mPathMovement->GetPathTimes(GetWorldPlacement().mPosition, mPathMovement->GetDestination(), {})
        .mToDestination;
}

void PowerCore::SetState(PowerCoreState state) {
    mNetworkObject.Set(mNetworkObject.mCoreState, static_cast<i32>(state));
}

// Makes the components fit the replicated state. Only a loose core moves along the path; a held
// one follows its parent and an inactive one stays put.
void PowerCore::ApplyState() {
    mLocalState = GetState();
    const bool isLoose = mLocalState == PowerCoreState::Loose;
    if (isLoose) {
        AttachToParent(nullptr);
        GetWorldPlacement().mScale = {1.0f, 1.0f, 1.0f}; // the carrier's bone may have stretched it
    }
    if (mPathMovement)
        mPathMovement->SetEnabled(isLoose);
}

void PowerCore::SetHousing(const KZString& name, u16 slot) {
    // Gives back the old slot first, while the network object still has its number.
    ReleaseHousingSlot();
    mNetworkObject.Set(mNetworkObject.mHousingName, name);
    mNetworkObject.Set(mNetworkObject.mHousingSlot, slot);
}

// Only the authority takes slots and gives them back. Clients are told the number.
void PowerCore::ReleaseHousingSlot() {
    // The slot must go back before the number and mHousing are cleared, because both are needed to
    // return it.
    if (mHousing && IsAuthority())
        mHousing->ReturnSlot(mNetworkObject.mHousingSlot);
    mNetworkObject.Set(mNetworkObject.mHousingSlot, 0);
    mNetworkObject.Set(mNetworkObject.mHousingName, KZString());
    mHousing = nullptr;
}

// Applies the state at once instead of waiting for Update, so the path movement is already off
// when the caller attaches the core.
void PowerCore::SetHeldBy(const KZGameObject3D* holder) {
    mNetworkObject.Set(mNetworkObject.mCarrierHandle, holder->GetHandle());
    SetState(PowerCoreState::Held);
    AttachToParent(nullptr);
    ApplyState();
}

// Puts the core on the slot that its network object names.
void PowerCore::SitIn(PowerCoreHousingBlock* housing) {
    mHousing = housing;
    SetHeldBy(housing);
    AttachToParent(housing, mNetworkObject.mHousingSlot);
    UpdateWorldPlacementFromLocalPlacement();
}

bool PowerCore::AttachToHousing(const KZString& housingName) {
    // A client reports success without doing anything, so that HandleMessage does not log an error
    // for it.
    if (!gpGameSession || !IsAuthority())
        return true;
    PowerCoreHousingBlock* housing = FindHousing(housingName);
    if (!housing)
        return false;
    const u16 slot = housing->TakeFreeSlot();
    // Slot 0 means that the housing is full. Nothing on the core has changed yet, so it stays
    // where it was.
    if (slot == 0) {
        KZLogPrintf(cLog, KZLogLevel::Error, "Tried to attach a core to a full core housing");
        return false;
    }
    SetHousing(housingName, slot);
    SitIn(housing);
    ReportReturn();
    return true;
}

void PowerCore::ReportReturn() {
    KZPost<MessageType::PowerCoreReturnedToCoreHousing>(GetHandle(), cSubscribers, GetHandle());
    TextEvent("CoreReturnedToCoreHousing");
}

bool PowerCore::TeleportToHousing() {
    return IsLoose() && gpGameSession && mPathMovement && AttachToHousing(mPathMovement->GetDestination());
}

void PowerCore::Drop() {
    KZ_ASSERT(mLocalState != PowerCoreState::Inactive, "Tried to release an inactive core");
    mNetworkObject.Set(mNetworkObject.mCarrierHandle, cNoHandle);
    // ApplyState is left to the next Update, which resets the scale and starts the movement.
    SetState(PowerCoreState::Loose);
    AttachToParent(nullptr);
    TextEvent("CoreDroppedByMob");
}

void PowerCore::ReachedExit() {
    auto* exited = KZCreate<KZMessageData_PropagatedMessage>();
    exited->mHandle = GetHandle();
    KZPost<MessageType::PowerCoreExited>(GetHandle(), cSubscribers, exited);
}

void PowerCore::Despawn() {
    // The object can outlive this call, so the Inactive state is what keeps it out of checkpoints
    // and out of the counts of cores in play.
    SetState(PowerCoreState::Inactive);
    SetVisible(false);
    if (mPathMovement)
        mPathMovement->SetEnabled(false);
    ReleaseHousingSlot();
    RemoveAttachedEffects(true);
    // Other machines only hide and stop the core; deleting it is left to the authority.
    if (IsAuthority())
        gpObjectManager->AddToDeleteList(this);
}

void PowerCore::Update(f32 deltaTime) {
    KZGameObject3D::Update(deltaTime);
    // Catches a state that came with a snapshot as well as a Drop on this machine.
    if (GetState() != mLocalState)
        ApplyState();
    // Read again every frame, so that a change to the speed property reaches the movement.
    if (mPathMovement)
        mPathMovement->SetSpeed(GetAuraPropertyValue(KZAuraProperty::Speed));
    // The parent may have moved, and the world placement does not follow by itself.
    if (GetParent())
        UpdateWorldPlacementFromLocalPlacement();
}

// Messages.

void PowerCore::TextEvent(const char* eventName) {
    const auto trigger = [this, eventName](const KZString& name) {
        KZLogPrintf(cLog, KZLogLevel::Verbose,
                    "PowerCore::TextEvent(): Event (%s -> %s) Calling TriggerObjectEvent.", eventName,
                    name.GetUtf8Ptr());
        KZPost<MessageType::TriggerObjectEvent>(GetHandle(), cSubscribers, name, nullptr, KZVector3::cZero);
    };
    // An event that the map does not mention is triggered under its own name. One mapped to two
    // names triggers both, and one mapped only to an empty name triggers nothing.
    if (!mDescription || !ForEachMappedEvent(mDescription->mEventMap, eventName, trigger))
        trigger(eventName);
}

void PowerCore::OnCaptured(CoreCaptureState state) {
    TextEvent(state == CoreCaptureState::FromHousing ? "CoreStolenFromCoreHousing" : "LooseCorePickedUp");
    if (gpGameSession) {
        mCaptureTimes.push_back(GetMissionTime());
        // Captures at 0, 5, 10, 15 and 20 seconds span exactly 20, so all five stay and make a
        // frenzy. One more at 21 drops the first, and the five left report a frenzy again. The
        // loop cannot empty the queue, as the newest time differs from itself by 0.
        while (mCaptureTimes.back() - mCaptureTimes.front() > cFrenzyTime)
            mCaptureTimes.pop_front();
    }
    if (const u32 count = static_cast<u32>(mCaptureTimes.size()); count >= cFrenzyCaptures)
        KZPost<MessageType::PowerCoreRecaptureFrenzy>(GetHandle(), cSubscribers, count);
}

void PowerCore::RegisterMessages() {
    Subscribe(MessageType::MobCapturedPowerCore);
    KZGameObject3D::RegisterMessages();
}

void PowerCore::HandleMessage(KZMessage* message) {
    if (const KZMessageData_CoreCapture* capture = KZRead<MessageType::MobCapturedPowerCore>(message)) {
        // The core subscribes to captures in general, so it has to pick out its own.
        if (capture->mCoreHandle == GetHandle())
            OnCaptured(capture->mCoreState);
    } else if (const KZString* housingName = KZRead<MessageType::PathingArrivedAtCorePickup>(message)) {
        // The message is a frame old, so a mob may have taken the core since.
        if (IsLoose() && !AttachToHousing(*housingName))
            KZLogPrintf(cLog, KZLogLevel::Error,
                        "Unable to find core housing in handle message PathingArrivedAtCorePickup");
    } else if (message->mType == MessageType::PowerCoreDespawn) {
        KZLogPrintf(cLog, KZLogLevel::Verbose, "Got PowerCoreDespawn");
        Despawn();
        message->SetHandled();
    }
    if (!message->IsHandled())
        KZGameObject3D::HandleMessage(message);
}

// Checkpoints.

bool PowerCore::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    const auto serialize = [&](auto* value) { return KZSerialize(context, stream, isWriting, value); };
    const auto serializeDescription = [&] {
        // Only the name is stored. A reader looks the description up again and builds the model
        // and movement from it, so the descriptions must be loaded before a checkpoint is read.
        KZString name = mDescription ? mDescription->mPowerCoreName : KZString();
        return serialize(&name) &&
               (isWriting || InitializePowerCore(gPowerCoreSystem->GetPowerCoreDescription(name)));
    };
    const auto serializeState = [&] {
        i32 localState = static_cast<i32>(mLocalState); // a reader applies the replicated state instead
        return serialize(&mInitialized) && serialize(&mHousing) && serialize(&localState);
    };
    const auto serializeNetworkObject = [&] { return mNetworkObject.Serialize(context, stream, isWriting); };

    u32 version = 2;
    if (!serialize(&version))
        return false;
    // Any other version reads no further and still counts as success.
    if (version != 1 && version != 2)
        return true;
    // The order matters when reading. Version 2 reads the network object first, because
    // InitializePowerCore needs its housing name, and the movement after the description, because
    // InitializePowerCore creates it. Version 1 has the description first, which FinishReading
    // makes up for.
    const bool hasOwnMembers =
        version == 1 ? serializeDescription() && serializeState() && serializeNetworkObject()
                     : serializeNetworkObject() && serializeDescription() && mPathMovement &&
                           mPathMovement->Serialize(context, stream, isWriting) && serializeState();
    if (!hasOwnMembers || !KZGameObject3D::Serialize(context, stream, isWriting))
        return false;
    if (!isWriting)
        FinishReading(version);
    return true;
}

// Handles and the housing's free slots do not survive a checkpoint.
void PowerCore::FinishReading(u32 version) {
    if (GetState() ==
        PowerCoreState::Inactive) { // lost just before the save, and stored only with its carrier
        Despawn();
        return;
    }
    // Turns the movement on for a loose core and records the state, as the stored local state was
    // read but not used.
    ApplyState();
    // Must come before IsInHousing, which compares this handle with the housing's current one.
    if (const KZGameObject3D* parent = GetParent())
        mNetworkObject.Set(mNetworkObject.mCarrierHandle, parent->GetHandle());
    if (version == 1) {
        // InitializePowerCore ran before the housing name was read, so the destination is set
        // again.
        mPathMovement->SetDestination(mNetworkObject.mHousingName);
    } else if (IsInHousing()) {
        // Claims the very slot that the checkpoint names, so that the housing does not hand it to
        // another core.
        mHousing->TakeSlot(mNetworkObject.mHousingSlot);
        SitIn(mHousing);
    }
}
