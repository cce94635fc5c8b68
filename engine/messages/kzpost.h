#pragma once

// Posting and reading messages. The types of a message's values come from kzmessagetypes.inc, so a value that
// is missing, of the wrong type or would be narrowed does not compile.
//     KZPost<MessageType::ResizeWindow>(GetHandle(), cSubscribers, 800u, 600u);
//
//     if (const auto* size = KZRead<MessageType::ResizeWindow>(message)) {
//         const auto [width, height] = *size;
//
// A message for all players carries a pointer to a new payload, which it then owns:
//     auto* died = KZCreate<KZMessageData_MobDied>();
//     died->mHandle = GetHandle();
//     KZPost<MessageType::MobDied>(GetHandle(), cSubscribers, died);
//
//     if (const KZMessageData_MobDied* died = KZRead<MessageType::MobDied>(message))

#include "engine/math/kzvector.h"
#include "engine/messages/kzmessagemanager.h"

#include <type_traits>

struct KZMessageData_AmbientLightSettings;
struct KZMessageData_AttachPowerCore;
class KZMessageData_AuraStack;
struct KZMessageData_BoostAuraSelect;
struct KZMessageData_ChatEventMsg;
struct KZMessageData_ChatMsg;
struct KZMessageData_ContinuousGestureEvent;
struct KZMessageData_CoreCapture;
struct KZMessageData_CursorParams;
struct KZMessageData_DirectionalLightSettings;
struct KZMessageData_DiscreteGestureEvent;
struct KZMessageData_ExecuteAnimation;
struct KZMessageData_ExecuteBlockGroupAnimationFromBucket;
struct KZMessageData_ExecuteBlockGroupParticleEffect;
struct KZMessageData_ExecuteBlockParticleEffect;
struct KZMessageData_FireSpecialWeapon;
struct KZMessageData_FogSettings;
struct KZMessageData_GameObjectProperties;
struct KZMessageData_MasterKeyEventActivation;
struct KZMessageData_MissionEnded;
struct KZMessageData_MobDamaged;
struct KZMessageData_MobDied;
struct KZMessageData_MobHealed;
struct KZMessageData_MobReachedCoreHousing;
struct KZMessageData_MobSpawn;
struct KZMessageData_MsgResults;
struct KZMessageData_NetworkBase;
struct KZMessageData_NetworkGameHostStatus;
struct KZMessageData_NetworkGameLoaded;
struct KZMessageData_NetworkGameSettings;
struct KZMessageData_NetworkGameState;
struct KZMessageData_NetworkGameVersionMismatch;
struct KZMessageData_NetworkObjectSpawn;
struct KZMessageData_NetworkObjectUpdate;
struct KZMessageData_ParticleSpawned;
struct KZMessageData_PathSystemTowerData;
struct KZMessageData_PathingUpdate;
struct KZMessageData_PlayAndForgetPositionalSound;
struct KZMessageData_PlayAndForgetSound;
struct KZMessageData_PlayPositionalSound;
struct KZMessageData_PlayVideo;
struct KZMessageData_PlayerState;
struct KZMessageData_PositionEvent;
struct KZMessageData_PropagatedMessage;
struct KZMessageData_SetProjectileInfo;
struct KZMessageData_SpawnCores;
struct KZMessageData_SpawnMobTeleportBeamAtPos;
struct KZMessageData_SpawnParticleEffectAtPos;
struct KZMessageData_SpawnParticles;
struct KZMessageData_TowerSell;
struct KZMessageData_TowerSpawn;
struct KZMessageData_TowerUIOverChanged;
struct KZMessageData_TriggerSpecialWeapon;

// KZDataOf<Type> is the KZMessageData that a message of the type carries.
template <MessageType Type>
struct KZMessageTraits;
#define KZ_MESSAGE(name, deliveryFlags, ...)     \
    template <>                                  \
    struct KZMessageTraits<MessageType::name> {  \
        using Data = KZMessageData<__VA_ARGS__>; \
    };
#include "engine/messages/kzmessagetypes.inc"
template <MessageType Type>
using KZDataOf = typename KZMessageTraits<Type>::Data;

template <class Argument, class Value>
concept KZFitsValue = std::is_convertible_v<Argument, Value> && requires(Argument&& argument) {
    Value{static_cast<Argument&&>(argument)};
};

template <class Data, class... Arguments>
constexpr bool cKZFitsData = false;
template <class... Values, class... Arguments>
requires(sizeof...(Values) ==
         sizeof...(Arguments)) constexpr bool cKZFitsData<KZMessageData<Values...>, Arguments...> =
    (KZFitsValue<Arguments, Values> && ...);

// The delay that makes a message arrive in the next Update.
constexpr f32 cNextUpdate = -1.0f;

// A positive delay is in seconds, and a negative delay counts Updates.
template <MessageType Type, class... Arguments>
void KZPostDelayed(f32 delay, RuntimeHandle sender, RuntimeHandle destination, Arguments&&... values) {
    static_assert(cKZFitsData<KZDataOf<Type>, Arguments...>,
                  "These are not the values of this message type.");
    KZMessageDataBase* data = gpMessageManager->CreateMessageData(Type);
    if constexpr (sizeof...(Arguments) > 0)
        static_cast<KZDataOf<Type>*>(data)->SetValues(std::forward<Arguments>(values)...);
    gpMessageManager->PostMessageData(sender, destination, Type, data, delay);
}

// Runs the handlers before it returns, except in a parallel-for, where they run after the join.
template <MessageType Type, class... Arguments>
void KZPost(RuntimeHandle sender, RuntimeHandle destination, Arguments&&... values) {
    KZPostDelayed<Type>(0.0f, sender, destination, std::forward<Arguments>(values)...);
}

// Returns a pointer to the message's one value or payload, or to the tuple of its values. Returns null for a
// message of another type or without data. Several types may be named if they carry the same values.
template <MessageType Type, MessageType... Others>
auto* KZRead(const KZMessage* message) {
    using Data = KZDataOf<Type>;
    static_assert(!std::is_same_v<Data, KZMessageData<>>, "This message type carries no values.");
    static_assert((std::is_same_v<Data, KZDataOf<Others>> && ...), "These types carry different values.");
    const bool isOfType = message->mType == Type || ((message->mType == Others) || ...);
    return isOfType && message->mData ? static_cast<Data*>(message->mData)->GetValues() : nullptr;
}
