/*
 * Loads the descriptions of the mobs, keeps the list of living mobs, and drives their movement,
 * their deaths and the groups that spawn them. InitializeMob looks up a loaded description and
 * adds the mob to mMobs, whose indices are shared by the movement grid and the partition.
 * AsyncUpdate moves the mobs in fixed steps, while Update removes null entries and turns lost
 * health into MobDied messages. On the authority, FixedUpdate posts the message that advances the
 * spawn groups, and these answer with MobSpawn requests. Broadcasts about a single mob arrive here
 * and are relayed to that mob.
 */
#include "game/core/mobs/mobsystem.h"

#include "engine/assets/kzaddedassets.h"
#include "engine/assets/kzassetmanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kzplayers.h"
#include "engine/threads/kzframeclock.h"
#include "engine/threads/kzparallelfor.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/core/blocks/spawnblock.h"
#include "game/core/descriptions/descriptionassets.h"
#include "game/core/descriptions/spawnevents.h"
#include "game/core/mobs/drawbeamcontainer.h"

#include <algorithm>

MobSystem* gMobSystem = nullptr;

namespace {

constexpr KZLogCategory cLog = KZLogCategory::MobSystem;
constexpr u32 cAllPlayers = 0xFFFFFFFF;

// Broadcasts about a single mob. If every mob subscribed to them, each would cost as much as there are mobs.
constexpr MessageType cRelayedTypes[] = {MessageType::MobDied, MessageType::MobCapturedPowerCore,
                                         MessageType::MobReleasedPowerCores,
                                         MessageType::MobReachedCoreHousing};

// A mob whose health has run out still counts as in play until it is marked as dead. Killing,
// moving and saving mobs all rely on this test.
bool IsInPlay(const Mob* mob) {
    return mob && !mob->IsDead() && !mob->IsDespawned();
}

} // namespace

MobSystem::~MobSystem() {
    Reset();
}

// Descriptions.

void MobSystem::RequireAssets() {
    // With this option no mob types are loaded here, but the beam still is.
    if (!gpCommandLineArgs->IsSpecified(KZOption::IgnoreGameplayAssets))
        AddRequiredAssetsByExtension(&mAssets, "mob");
    mBeamAsset = AddRequiredAsset("Mobs/mobteleport.beamdescription");
    StartLoad();
}

void MobSystem::OnLoadComplete() {
    mDescriptions.clear();
    mDescriptionsByName.clear();
    for (KZAsset* asset : mAssets) {
        auto* description = TakeDescription<MobDescription>(asset, cLog, "mob");
        if (!description)
            continue;
        const char* name = description->mMobName.GetUtf8Ptr();
        // The new description is compared before it is added, so it cannot match itself.
        for (const MobDescription* earlier : mDescriptions)
            if (KZStrCmp(earlier->mMobName.GetUtf8Ptr(), name, true) == 0)
                KZLogPrintf(cLog, KZLogLevel::Warning,
                            "Duplicate mob type, \"%s\", found when processing *.mob assets.  Duplicate "
                            "assets: \"%s\", \"%s\".",
                            name, FindAssetName(mAssets, earlier).GetUtf8Ptr(),
                            asset->GetFileName().GetUtf8Ptr());
        mDescriptions.push_back(description);
        // try_emplace keeps an existing entry, so of two descriptions under the same key the first
        // one loaded is used. The later one still stays in mDescriptions.
        mDescriptionsByName.try_emplace(description->mMobName, description);
    }
    mBeamDescription = TakeDescription<DrawBeamBehaviorDescription>(mBeamAsset, cLog, "beam");
    if (!mBeamDescription)
        KZLogPrintf(cLog, KZLogLevel::Warning, "Failed to load mob teleport beam description.");
    KZPost<MessageType::MobDescriptionsChanged>(GetHandle(), cSubscribers);
}

MobDescription* MobSystem::GetMobDescription(const KZString& name) const {
    const auto found = mDescriptionsByName.find(name);
    return found == mDescriptionsByName.end() ? nullptr : found->second;
}

// The lists of assets and beams are swapped for empty ones before their contents are released, so
// a second call, such as the one from the destructor, releases nothing twice.
void MobSystem::Reset() {
    mDescriptionsByName.clear();
    mDescriptions.clear();
    ClearSpawnGroups();
    for (const KZAsset* asset : std::exchange(mAssets, {}))
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    DespawnAllMobs();
    for (DrawBeamContainer* beam : std::exchange(mBeams, {}))
        gpObjectManager->AddToDeleteList(beam);
    if (const KZAsset* asset = std::exchange(mBeamAsset, nullptr))
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    mBeamDescription = nullptr;
    mMirrorSpawns = false;
}

// The living mobs.

bool MobSystem::InitializeMob(Mob* mob, const KZString& mobName) {
    MobDescription* description = GetMobDescription(mobName);
    if (!description)
        KZLogPrintf(cLog, KZLogLevel::Warning, "There is no mob type \"%s\".", mobName.GetUtf8Ptr());
    if (!description || !mob->InitializeMob(description)) {
        gpObjectManager->AddToDeleteList(mob);
        return false;
    }
    mMobs.push_back(mob);
    SubscribeRelayLast();
    // The permissions are a bit mask of players. With permissions 3, a mob of player 2 is
    // announced because the masks share a bit, while one of player 4 is not.
    if (static_cast<u32>(mob->mPlayerPermissions) & mob->mPlayerId)
        KZPost<MessageType::MobSpawned>(mob->GetHandle(), cSubscribers);
    return true;
}

// The list keeps its length, since a caller further up the stack may be iterating over it.
void MobSystem::DespawnAllMobs() {
    // The null entries stay until the next unpaused Update erases them, so code that walks mMobs
    // has to expect null.
    for (KZSafePtr<Mob>& mob : mMobs) {
        gpObjectManager->AddToDeleteList(mob);
        mob = nullptr;
    }
    mMobsWithoutHealth.clear();
    mPartition.Clear();
}

void MobSystem::Update(f32 /*deltaTime*/) {
    if (IsPaused())
        return;
    // Erasing moves the later mobs to lower indices. AsyncUpdate numbers them anew before it uses
    // the partition again.
    std::erase(mMobs, nullptr);
    KZArray<const Mob*> killed;
    // The list holds candidates, and their health is checked again here. It is emptied on machines
    // without authority as well, where no deaths are posted.
    for (const Mob* mob : std::exchange(mMobsWithoutHealth, {})) {
        if (IsAuthority() && IsInPlay(mob) && mob->IsInitialized() && mob->GetBaseHealth() <= 0.0f)
            killed.push_back(mob);
    }
    // They die in the order in which they were created.
    std::ranges::sort(killed, {}, &Mob::GetHandle);
    // A mob can be reported several times before this runs. Sorting has put the repeated entries
    // next to each other, which std::unique needs, so one MobDied is posted per mob.
    killed.erase(std::unique(killed.begin(), killed.end()), killed.end());

    for (const Mob* mob : killed) {
        // The message carries the reward, the number of cores and the remaining sub-spawn score as
        // they are now, because handling the death may change the mob.
        auto* died = KZCreate<KZMessageData_MobDied>();
        died->mHandle = mob->GetHandle();
        died->mReward = mob->GetDescription() ? mob->GetDescription()->mReward : 0.0f;
        died->mPlayerId = mob->GetLastAttacker();
        died->mCoreCountAtDeath = static_cast<u16>(mob->GetCarriedCores().size());
        died->mRemainingPeriodicSubSpawnScore = mob->GetRemainingPeriodicSubSpawnScore();
        KZPost<MessageType::MobDied>(GetHandle(), cSubscribers, died);
    }
}

void MobSystem::QueueAsyncUpdate() {
    AsyncUpdate(gFrameDeltaTime);
}

void MobSystem::AsyncUpdate(f32 deltaTime) {
    // Paused mobs stand still, so a pause must not empty the partition or pile up steps.
    if (IsPaused())
        return;
    // Time is collected until it exceeds one step, and the rest is kept for later. If a step were
    // 0.02 and 0.05 had been collected, two steps would run and about 0.01 would remain.
    mStepTime += gTimeScale * deltaTime;
    if (mStepTime <= cMovementStep)
        return;

    // The arrays have the length of mMobs, so an index means the same mob in all of them and in
    // the grid. Entries that findMover skips stay null.
    KZArray<Mob*> mobs(mMobs.size());
    KZArray<PathMovementController*> movers(mMobs.size());
    mPartitionPlayers.resize(mMobs.size());
    // The calls may run in parallel. Each writes to its own index alone, and mPartitionPlayers was
    // resized beforehand so that it does not grow meanwhile.
    const auto findMover = [&](u32 index) {
        Mob* mob = mMobs[index];
        if (!IsInPlay(mob) || mob->IsPaused() || !mob->GetMovementController())
            return;
        NotePartitionIndex(mob, index);
        mobs[index] = mob;
        movers[index] = mob->GetMovementController();
    };
    KZParallelFor(mMobs.size(), findMover, cLightWorkSliceSize);
    for (; mStepTime > cMovementStep; mStepTime -= cMovementStep)
        mGrid.Step(movers, cMovementStep);

    // The partition is rebuilt once after the last step, from the positions the grid has arrived
    // at.
    mPartition.Clear();
    for (u32 i = 0; i < mobs.size(); ++i)
        mPartition.Insert(mobs[i], mGrid.GetPosition(i));
    mPartition.Build();
}

// Links both directions: the mob knows its index, and the player mask can be found by that index.
// mPartitionPlayers must already be long enough.
void MobSystem::NotePartitionIndex(Mob* mob, u32 index) {
    mob->mPartitionIndex = index;
    mPartitionPlayers[index] = static_cast<u32>(mob->mPlayerPermissions);
}

void MobSystem::DrawDebugHealth(KZGameCamera* camera, KZDebugPrimitiveDrawable* primitives) const {
    for (Mob* mob : mMobs)
        if (mob)
            mob->DrawHealthBar(camera, primitives);
}

bool MobSystem::SpawnTeleportBeam(const KZVector3& position) {
    if (!mBeamDescription)
        return false;
    auto* beam = KZCreate<DrawBeamContainer>();
    beam->Initialize(mBeamDescription);
    beam->SetPosition(position);
    mBeams.push_back(beam);
    return true;
}

// Spawn groups.

void MobSystem::AddGroundSpawnGroup(const SpawnGroundMobsEvent& event) {
    SpawnGroup& group = mSpawnGroups.emplace_back(event);
    group.mEntrySpawnName = event.mEntrySpawnName;
    group.mExitSpawnName = event.mExitSpawnName;
}

void MobSystem::AddFlyingSpawnGroup(const SpawnFlyingMobsEvent& event) {
    SpawnGroup& group = mSpawnGroups.emplace_back(event);
    // The event for flying mobs names no entry or exit, so one shared name stands for both.
    group.mEntrySpawnName = group.mExitSpawnName = SpawnBlock::cFlyingMobsName;
}

// A group that has sent its last mob and merely waits for its wave bonus does not count as
// pending.
bool MobSystem::HasPendingSpawns() const {
    return std::ranges::any_of(mSpawnGroups,
                               [](const SpawnGroup& group) { return group.mRemainingCount > 0; });
}

void MobSystem::FixedUpdate(f32 deltaTime) {
    if (IsPaused())
        return;
    if (IsAuthority())
        KZPost<MessageType::UpdateSpawnGroups>(GetHandle(), GetHandle(), deltaTime);
    std::erase_if(mBeams, [](const DrawBeamContainer* beam) { return !beam; });
}

// A surviving mob is remembered in the group, so the list is searched again only when that mob is
// gone. A dead mob still holds up the wave as long as it is in mMobs, because just its wave is
// compared.
bool MobSystem::IsWaveCleared(SpawnGroup* group) const {
    if (group->mSurvivor)
        return false;
    // The youngest mob is likely to last longest.
    for (auto entry = mMobs.rbegin(); entry != mMobs.rend(); ++entry) {
        Mob* mob = *entry;
        if (mob && mob->GetWaveId() == group->mWaveId) {
            group->mSurvivor = mob;
            return false;
        }
    }
    return true;
}

// The handlers of a post may add or clear groups, so a group is brought up to date before anything is posted.
void MobSystem::UpdateSpawnGroups(f32 deltaTime) {
    // The loop uses an index and reads the size anew each time, since a handler may add groups and
    // move the array. For the same reason the reference to the group must not be used after a
    // post.
    for (size_t i = 0; i < mSpawnGroups.size(); ++i) {
        SpawnGroup& group = mSpawnGroups[i];
        group.mSpawnTimer -= deltaTime;
        if (group.mFinished) {
            if (group.mWaveBonus != 0 && IsWaveCleared(&group)) {
                // Setting the bonus to zero first keeps it from being awarded twice, and it lets
                // the group be erased at the end.
                const u32 bonus = std::exchange(group.mWaveBonus, 0);
                KZLogPrintf(KZLogCategory::General, KZLogLevel::Info, "wave bonus %d",
                            static_cast<int>(bonus));
                KZPost<MessageType::AwardBonus>(GetHandle(), cSubscribers, bonus, cAllPlayers);
            }
            continue;
        }

        KZArray<KZMessageData_MobSpawn> requests;
        if (group.mRemainingCount > 0 && group.mSpawnTimer <= 0.0f) {
            // A mirrored request is not counted separately, so a count of 3 with mirroring on asks
            // for six mobs.
            --group.mRemainingCount;
            // The interval is added to what is left, so lateness does not build up. A timer at
            // -0.01 with an interval of 2 continues at 1.99. A group that is far behind catches up
            // by one spawn per update.
            group.mSpawnTimer += group.mSpawnInterval;
            requests.push_back(group.MakeRequest(false));
            if (mMirrorSpawns)
                requests.push_back(group.MakeRequest(true));
        }
        // The bonus is not considered until the next update, by when the last request has been
        // posted.
        group.mFinished = group.mRemainingCount <= 0;
        for (const KZMessageData_MobSpawn& request : requests)
            KZPost<MessageType::MobSpawn>(GetHandle(), cSubscribers, request);
    }
    // Groups are erased after the loop so that the indices stay valid during it.
    std::erase_if(mSpawnGroups,
                  [](const SpawnGroup& group) { return group.mFinished && group.mWaveBonus == 0; });
}

// Messages and checkpoints.

void MobSystem::RegisterMessages() {
    Subscribe(MessageType::AssetAdded);
    Subscribe(MessageType::UpdateSpawnGroups);
    Subscribe(MessageType::MobReachedExit);
    Subscribe(MessageType::SpawnMobTeleportBeamAtPos);
}

// The score, the statistics and the cores must see a mob as it was before the message changed it.
void MobSystem::SubscribeRelayLast() {
    // Subscribing anew moves this system behind the present subscribers. It is repeated for each
    // new mob and after loading, as others may have subscribed in between.
    for (const MessageType type : cRelayedTypes) {
        Unsubscribe(type);
        Subscribe(type);
    }
}

void MobSystem::Relay(KZMessage* message) {
    // The cast is not checked, so a type may be added to cRelayedTypes only if its payload derives
    // from KZMessageData_PropagatedMessage and fills in the handle.
    const auto* payload =
        message->mData ? static_cast<KZMessageData_PropagatedMessage*>(message->mData->GetNetworkData())
                       : nullptr;
    if (!payload) {
        KZLogPrintf(cLog, KZLogLevel::Error, "Invalid message data for %s",
                    KZMessageManager::GetMessageTypeName(message->mType));
        return;
    }
    // A handle that no longer leads to a mob is ignored without a log entry.
    if (auto* mob = dynamic_cast<Mob*>(gpObjectManager->GetObjectByHandle(payload->mHandle)))
        mob->ReceiveMessage(message);
}

void MobSystem::HandleMessage(KZMessage* message) {
    switch (message->mType) {
        case MessageType::AssetAdded:
            KZRequireAddedAsset(this, *message, "mob", &mAssets);
            break;
        case MessageType::UpdateSpawnGroups:
            if (const f32* deltaTime = KZRead<MessageType::UpdateSpawnGroups>(message))
                UpdateSpawnGroups(*deltaTime);
            else
                KZLogPrintf(cLog, KZLogLevel::Error, "Invalid message data for UpdateSpawnGroups");
            break;
        case MessageType::MobReachedExit:
            if (const KZMessageData_PropagatedMessage* exit = KZRead<MessageType::MobReachedExit>(message))
                KZPost<MessageType::MobDespawn>(GetHandle(), exit->mHandle, exit->mHandle);
            else
                KZLogPrintf(cLog, KZLogLevel::Error, "Invalid message data for MobReachedExit");
            break;
        case MessageType::SpawnMobTeleportBeamAtPos:
            if (const auto* beam = KZRead<MessageType::SpawnMobTeleportBeamAtPos>(message))
                SpawnTeleportBeam(beam->mSpawnPos);
            break;
        default:
            if (std::ranges::count(cRelayedTypes, message->mType))
                Relay(message);
            break;
    }
    if (!message->IsHandled())
        KZAssetLoader::HandleMessage(message);
}

bool MobSystem::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    u32 version = 1;
    if (!KZSerialize(context, stream, isWriting, &version))
        return false;
    if (version != 1)
        return true;

    KZArray<KZSafePtr<Mob>> mobs;
    // Dead and despawned mobs are left out of the checkpoint, as are the null entries.
    if (isWriting)
        std::ranges::copy_if(mMobs, std::back_inserter(mobs), IsInPlay);
    const bool ok = KZSerialize(context, stream, isWriting, &mobs);
    if (!isWriting) {
        mMobs = mMobsWithoutHealth = std::move(mobs); // Update finds out which of them have none.
        mPartitionPlayers.resize(mMobs.size());
        for (u32 i = 0; i < mMobs.size(); ++i) {
            if (mMobs[i])
                NotePartitionIndex(mMobs[i], i);
        }
        // Without this, searches would find the old mobs until AsyncUpdate has collected enough
        // time for a step.
        mPartition.Rebuild(mMobs);
        ClearSpawnGroups();
        // Loaded mobs do not pass through InitializeMob, which otherwise takes care of this.
        SubscribeRelayLast();
    }
    return ok && KZSerialize(context, stream, isWriting, &mSpawnGroups);
}
