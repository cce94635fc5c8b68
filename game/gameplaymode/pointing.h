#pragma once

// Finds what a player points at: the block that a ray from the camera meets, or the pad that a ring on the ground
// touches. A tower stands for its pad, and a pad under a boost tower for the one on top.

#include "engine/math/kzvector.h"

class Block;
class GameWorld;
class KZGameObject3D;

// Returns null where the ray meets no block that matters. The hit point lies on the ground or on a block, also behind
// a tower, and is left alone if the ray meets neither.
KZGameObject3D* PickTarget(const GameWorld& world, const KZVector3& eye, const KZVector3& direction,
                           KZVector3* hitPoint);

// Whether a player could select the object: a pad, or a pointer target such as the master key.
bool IsSelectable(const KZGameObject3D* target);

// Returns what the player sees nearest to the centre of a ring on the ground, among the pads and pointer targets that
// belong to one of these players. Returns null if nothing reaches into the ring.
Block* FindTargetInRing(const GameWorld& world, const KZVector3& eye, const KZVector3& centre, f32 radius,
                        u32 playerPermissions);
