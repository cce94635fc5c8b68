#pragma once

// The names by which sources refer to each other, besides those of assets: events, bones, projectiles and so on.
// Records, models, levels and sound banks define them, and records use them. The build reports wrong ones, and a mission
// logs them when it loads.

#include "host/types.h"

#include <string_view>

enum class NameKind : u8 {
    Asset,     // any text that may be an asset
    AssetName, // one that must be an asset
    Animation,
    AnimationBucket,
    AnimationEvent, // also one that the game raises itself
    BlockGroup,
    Bone,
    Campaign,
    Chapter,        // or a mission, because missions can stand under another one in the menus
    EffectTemplate, // names one asset for each render mode
    Entry,          // a spawn point of the mission's level where mobs enter
    Event,
    Exit, // the same where they leave
    Id,   // a number or text that only one record of its kind may have
    Material,
    MaterialList, // names an asset whose materials must suit the models that are named beside it
    Mob,
    ParticleEffect,
    Projectile,
    Sound,
    SpecialWeapon,
    Text,        // the key of a string table
    TextKeyPart, // the beginning of such a key, to which a script adds the rest
    TextOfOne,   // a key that no other table may have
    Tower,
    TowerLevel, // "gun, upgrade 1"
    Transformation,
};

enum class NameRole : u8 {
    Uses,
    UsesOfModel, // The name must be one of the model that the source names.
    Defines,
};

// What the text of a record's member is.
struct NameRule {
    NameKind mKind = NameKind::Asset;
    NameRole mRole = NameRole::Uses;
};

NameRule GetNameRule(std::string_view record, std::string_view member);

// Whether the game raises the event without an animation or a source that names it.
bool IsRaisedByGame(std::string_view event);
