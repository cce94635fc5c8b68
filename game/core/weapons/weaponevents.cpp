#include "game/core/weapons/weaponevents.h"

#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzpost.h"
#include "game/core/descriptions/descriptionassets.h"

void PostObjectEvent(RuntimeHandle object, const KZString& objectEvent, KZMessageData_MsgResults* results,
                     const KZVector3& position) {
    KZPost<MessageType::TriggerObjectEvent>(object, cSubscribers, objectEvent,
                                            KZSafePtr<KZMessageData_MsgResults>(results), position);
}

void TriggerSpecialWeaponEvent(const KZArray<KZStringPair>& eventMap, const char* name, RuntimeHandle object,
                               RuntimeHandle weapon) {
    const auto trigger = [&](RuntimeHandle sender, const KZString& objectEvent) {
        KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Verbose,
                    "Special Weapon TriggerObjectEvent (%s -> %s)", name, objectEvent.GetUtf8Ptr());
        PostObjectEvent(sender, objectEvent);
    };
    if (!ForEachMappedEvent(eventMap, name, [&](const KZString& mapped) { trigger(object, mapped); }))
        trigger(weapon, name);
}

void SpawnShieldImpact(RuntimeHandle sender, RuntimeHandle mob, const KZString& boneName,
                       const KZVector3& offset, KZMessageData_MsgResults* results) {
    KZMessageData_SpawnParticles request;
    request.mEffectName = results ? "mob_shield_impact_small_loop" : "mob_shield_impact_small";
    request.mBoneName = boneName;
    request.mAttachToBone = true;
    request.mHeading = {1.0f, 1.0f, 1.0f};
    request.mOffset = offset;
    request.mpMsgResultsPtr = results;
    KZPostDelayed<MessageType::SpawnParticleEffect>(cNextUpdate, sender, mob, request);
}
