#include "game/gameplaymode/versustransfers.h"

#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kzpost.h"
#include "game/core/descriptions/gamesettings.h"
#include "game/core/mobs/mob.h"
#include "game/core/paths/levelpaths.h"
#include "game/core/world/gameworld.h"

namespace {

constexpr std::string_view cPrefix = GameWorld::cSecondPlayerPrefix;

KZString ToggleSide(const KZString& name) {
    return name.StartsWith(cPrefix) ? name.Mid(cPrefix.size()) : KZString(cPrefix) + name;
}

// Returns null for a mob that may not be sent over.
Mob* FindTransferableMob(RuntimeHandle handle) {
    auto* mob = dynamic_cast<Mob*>(gpObjectManager->GetObjectByHandle(handle));
    if (!mob)
        KZLogPrintf(KZLogCategory::MobSystem, KZLogLevel::Error, "Failed to find Mob from object manager");
    return mob && mob->GetMobNetworkObject().mRespawnAllowed ? mob : nullptr;
}

KZMessageData_MobSpawn MakeSpawnOnOtherSide(const MobNetworkObject& mob, f32 healthMultiplier) {
    KZMessageData_MobSpawn spawn;
    spawn.mMobName = mob.mMobName;
    spawn.mHealthScale = mob.mHealthScale * healthMultiplier;
    spawn.mEntrySpawnName = ToggleSide(mob.mEntrySpawnName);
    spawn.mExitSpawnName = ToggleSide(mob.mExitSpawnName);
    return spawn;
}

void AnnounceArrival(const KZVector3& position, RuntimeHandle sender) {
    if (const KZString& name = GetGameSettings().mVLFighterTeleportArriveEffect; !name.IsEmpty()) {
        auto* effect = KZCreate<KZMessageData_SpawnParticleEffectAtPos>();
        effect->mEffectName = name;
        effect->mPos = position;
        KZPost<MessageType::SpawnParticleEffectAtPos>(sender, cSubscribers, effect);
    }
    auto* beam = KZCreate<KZMessageData_SpawnMobTeleportBeamAtPos>();
    beam->mSpawnPos = position;
    KZPost<MessageType::SpawnMobTeleportBeamAtPos>(sender, cSubscribers, beam);
}

} // namespace

void RespawnExitedMob(RuntimeHandle handle, RuntimeHandle sender) {
    const GameSettings& settings = GetGameSettings();
    if (const Mob* mob = settings.mVLFighterRespawnExitedMobs ? FindTransferableMob(handle) : nullptr)
        KZPost<MessageType::MobSpawn>(
            sender, cSubscribers,
            MakeSpawnOnOtherSide(mob->GetMobNetworkObject(),
                                 settings.mVLFighterRespawnExitedMobsHealthMultiplier));
}

void RespawnKilledMob(RuntimeHandle handle, GameWorld* world, RuntimeHandle sender) {
    Mob* mob = FindTransferableMob(handle);
    if (!mob)
        return;
    const GameSettings& settings = GetGameSettings();
    const MobNetworkObject& origin = mob->GetMobNetworkObject();
    KZMessageData_MobSpawn spawn = MakeSpawnOnOtherSide(origin, settings.mVLFighterMobHealthMultiplier);
    spawn.mRespawnAllowed = true;
    spawn.mSpawnEventName = "event_mob_teleport_spawn";
    if (!settings.mVLFighterSpawnAtSpawnPoint) {
        const KZVector3 mirrored = world->ApplyDuplicateOffset(mob->GetWorldPlacement().mPosition,
                                                               origin.mExitSpawnName.StartsWith(cPrefix));
        spawn.mSpawnPos = LevelPaths::FindClosestPathPos(world, spawn.mEntrySpawnName,
                                                         ToggleSide(origin.mTargetHousingName), mirrored);
        spawn.mUseSpawnPos = true;
        mob->TriggerPreSpawnEvent(spawn.mSpawnPos);
        AnnounceArrival(spawn.mSpawnPos, sender);
    }
    KZPostDelayed<MessageType::MobSpawn>(settings.mVLFighterOpponentSpawnDelay, sender, cSubscribers, spawn);
}
