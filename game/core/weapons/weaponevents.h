#pragma once

// How towers, projectiles and special weapons start their sounds and particle effects: a description's event
// map turns the name of an event into the names of object events, which the events tables then run.

#include "engine/core/kzruntimehandle.h"
#include "engine/math/kzvector.h"
#include "engine/utilities/kzstringpair.h"

struct KZMessageData_MsgResults;

// If results are given, they receive the sounds and particles that the event starts.
void PostObjectEvent(RuntimeHandle object, const KZString& objectEvent,
                     KZMessageData_MsgResults* results = nullptr, const KZVector3& position = {});

// Plays a special weapon's event on the object. A name that the map lacks is played on the weapon as it is.
void TriggerSpecialWeaponEvent(const KZArray<KZStringPair>& eventMap, const char* name, RuntimeHandle object,
                               RuntimeHandle weapon);

// Shows a shot's impact on the mob's shield. With results, the effect loops until they stop it.
void SpawnShieldImpact(RuntimeHandle sender, RuntimeHandle mob, const KZString& boneName,
                       const KZVector3& offset, KZMessageData_MsgResults* results = nullptr);
