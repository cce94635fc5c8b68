/*
 * Loads the power core descriptions, creates cores in housings and keeps the list that other code
 * counts and searches. Descriptions must be loaded before the first core is set up, because
 * AddCore initialises every new core from the first of them. A core that leaves through an exit is
 * counted here and then sent a message that makes it despawn. The list holds safe pointers, which
 * turn null when a core is deleted, so the loops over it test each entry.
 */
#include "game/core/powercores/powercoresystem.h"

#include "engine/assets/kzaddedassets.h"
#include "engine/assets/kzassetmanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzpost.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/descriptions/descriptionassets.h"

#include <algorithm>

PowerCoreSystem* gPowerCoreSystem = nullptr;

namespace {

constexpr KZLogCategory cLog = KZLogCategory::PowerCoreSystem;

} // namespace

PowerCoreSystem::~PowerCoreSystem() {
    Reset();
}

// Descriptions.

void PowerCoreSystem::RequireAssets() {
    if (!gpCommandLineArgs->IsSpecified(KZOption::IgnoreGameplayAssets))
        AddRequiredAssetsByExtension(&mAssets, "core");
    StartLoad();
}

void PowerCoreSystem::OnLoadComplete() {
    // Starts afresh, so that a repeated load does not list the descriptions twice.
    mDescriptions.clear();
    for (KZAsset* asset : mAssets) {
        auto* description = TakeDescription<PowerCoreDescription>(asset, cLog, "PowerCore");
        if (!description)
            continue;
        const char* name = description->mPowerCoreName.GetUtf8Ptr();
        // A duplicate is reported but still added. A third asset of the same name gives two
        // warnings, one for each earlier one.
        for (const PowerCoreDescription* earlier : mDescriptions)
            if (KZStrCmp(earlier->mPowerCoreName.GetUtf8Ptr(), name, true) == 0)
                KZLogPrintf(cLog, KZLogLevel::Warning,
                            "Duplicate PowerCore type, \"%s\", found when processing *.PowerCore assets.  "
                            "Duplicate assets: \"%s\", \"%s\".",
                            name, FindAssetName(mAssets, earlier).GetUtf8Ptr(),
                            asset->GetFileName().GetUtf8Ptr());
        mDescriptions.push_back(description);
    }
}

PowerCoreDescription* PowerCoreSystem::GetPowerCoreDescription(const KZString& name) const {
    // Where names are repeated, the one loaded first wins.
    const auto found = std::ranges::find(mDescriptions, name, &PowerCoreDescription::mPowerCoreName);
    return found == mDescriptions.end() ? nullptr : *found;
}

void PowerCoreSystem::Reset() {
    // Each entry holds a reference, so each is released once. The list is emptied first, which
    // makes a second Reset, such as the destructor's, release nothing twice.
    for (const KZAsset* asset : std::exchange(mAssets, {}))
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    mDescriptions.clear();
    DespawnAllCores();
    // DespawnAllCores clears only the number created; this clears the exit counts as well.
    ResetCoreCounters();
}

// Cores.

PowerCore* PowerCoreSystem::CreateCoreInHousing(PowerCoreHousingBlock* housing, u16& slot) {
    slot = housing->TakeFreeSlot();
    if (slot == 0) {
        KZLogPrintf(cLog, KZLogLevel::Error, "Tried to attach a core to a full core housing");
        return nullptr;
    }
    auto* core = KZCreate<PowerCore>();
    if (!core) {
        KZLogPrintf(cLog, KZLogLevel::Error, "Failed to create a power core");
        // Gives the reserved slot back and leaves the caller with 0, the same value as for a full
        // housing.
        housing->ReturnSlot(std::exchange(slot, 0));
        return nullptr;
    }
    // This only fills in the network object. The core is attached to the housing and listed when
    // the caller runs SetUpOnce.
    core->SetHousing(housing->GetName(), slot);
    core->SetHeldBy(housing);
    return core;
}

void PowerCoreSystem::AddCore(PowerCore* core) {
    // Without any description the core gets null and fails. It is then neither listed nor counted,
    // and SetUpOnce returns its slot.
    if (!core->InitializePowerCore(mDescriptions.empty() ? nullptr : mDescriptions.front())) {
        gpObjectManager->AddToDeleteList(core);
        return;
    }
    mCores.push_back(core);
    ++mNumCreated;
}

KZArray<KZSafePtr<PowerCore>> PowerCoreSystem::GetCoresHeldBy(const KZGameObject* holder) const {
    KZArray<KZSafePtr<PowerCore>> held;
    // Handles are compared, so the holder may be a mob or a housing. A null holder gives an empty
    // list.
    for (PowerCore* core : mCores)
        if (core && holder && core->GetHolder() == holder->GetHandle())
            held.push_back(core);
    return held;
}

u16 PowerCoreSystem::CountCoresInPlay(u32 playerMask) const {
    return static_cast<u16>(std::ranges::count_if(mCores, [&](const PowerCore* core) {
        // Asks for the replicated state rather than IsLoose, so a core counts from the moment it
        // is dropped. The mask works on bits: permissions 1 match a mask of 1 or 3, but not 2.
        return core && (core->IsInHousing() || core->GetState() == PowerCoreState::Loose) &&
               (static_cast<u32>(core->mPlayerPermissions) & playerMask);
    }));
}

void PowerCoreSystem::ResetCoreCounters() {
    mNumCreated = mNumExited[0] = mNumExited[1] = 0;
}

void PowerCoreSystem::DespawnAllCores() {
    // Takes the list away before despawning, so nothing called from Despawn can change the list
    // being walked.
    for (PowerCore* core : std::exchange(mCores, {}))
        if (core)
            core->Despawn();
    mNumCreated = 0;
}

void PowerCoreSystem::Update(f32 /*deltaTime*/) {
    // Entries of deleted cores stay in the list while the game is paused.
    if (!IsPaused())
        std::erase_if(mCores, [](const PowerCore* core) { return !core; });
}

void PowerCoreSystem::QueueAsyncUpdate() {
    mPartition.Rebuild(mCores);
}

// Messages and checkpoints.

void PowerCoreSystem::RegisterMessages() {
    Subscribe(MessageType::AssetAdded);
    Subscribe(MessageType::PowerCoreExited);
}

void PowerCoreSystem::HandleMessage(KZMessage* message) {
    if (const KZMessageData_PropagatedMessage* exited = KZRead<MessageType::PowerCoreExited>(message))
        OnCoreExited(exited->mHandle);
    KZRequireAddedAsset(this, *message, "core", &mAssets);
    if (!message->IsHandled())
        KZAssetLoader::HandleMessage(message);
}

void PowerCoreSystem::OnCoreExited(RuntimeHandle handle) {
    auto* core = dynamic_cast<PowerCore*>(gpObjectManager->GetObjectByHandle(handle));
    if (KZ_ASSERT(core, "Core is null")) {
        // Adds 0 or 1 to each count. A core with permissions 3 is lost for both players, one with
        // permissions 2 only for the second.
        mNumExited[0] += (core->mPlayerPermissions & 1) != 0;
        mNumExited[1] += (core->mPlayerPermissions & 2) != 0;
        // Raised before the despawn message is posted, while the core is still active.
        core->TextEvent("CoreReachedExit");
    }
    auto* despawn = KZCreate<KZMessageData_PropagatedMessage>();
    despawn->mHandle = GetHandle();
    // Addressed to the core's handle; its HandleMessage does the despawning.
    KZPost<MessageType::PowerCoreDespawn>(GetHandle(), handle, despawn);
}

bool PowerCoreSystem::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    const auto serialize = [&](auto* value) { return KZSerialize(context, stream, isWriting, value); };
    u32 version = 1;
    if (!serialize(&version))
        return false;
    if (version != 1)
        return true;

    // A core that was lost in this frame still exists, but must not come back with the checkpoint.
    KZArray<KZSafePtr<PowerCore>> cores;
    // A lost core is written as a null entry, which Update later removes.
    if (isWriting)
        for (PowerCore* core : mCores)
            cores.push_back(core && core->GetState() != PowerCoreState::Inactive ? core : nullptr);
    const bool ok = serialize(&cores);
    // These cores do not pass through AddCore, since PowerCore::Serialize initialises them. The
    // number created is therefore read below and not counted up.
    if (!isWriting)
        mCores = std::move(cores);
    return ok && serialize(&mNumCreated) && serialize(&mNumExited[0]) && serialize(&mNumExited[1]);
}
