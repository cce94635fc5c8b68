#pragma once

// Records as JSON, and as the files that the game reads.
//
//     { "class": "TowerDescription", "mCost": 150, "mFiringBeamType": "Tracers",
//       "mDefaultAuras": [ { "class": "KZAuraReference", "mAura": "slow", "mStacks": 2 } ] }
//
// Members have the names that they have in the game's code; one that is left out keeps its default. "class"
// may be left out where the member's own class is meant. Vectors and colours are lists of numbers; flags are
// joined by " | "; a curve is a list of [time, value], or a number. An object that the record holds twice is
// named by its number the second time: the record itself is 1, its objects follow in the order in which show
// prints them.

#include "engine/fileio/kzrecord.h"
#include "tools/json/jsonsource.h"
#include "tools/kzassets/compilers.h"

// Makes the game's classes known. Once, before all else.
void StartRecords();

// The record of a source. Null, and an error for each mistake, when there is one. The references are all
// texts in it. The caller hands it to DestroySerializableObject.
KZSerializable* ParseRecord(const JsonSource& source, std::vector<std::string>* errors,
                            std::vector<AssetReference>* references);

// Its JSON, with every member.
std::string PrintRecord(KZSerializable* record);

// The record's file, and the record of a file: null when the file is damaged.
std::string WriteRecordFile(KZSerializable* record);
KZSerializable* ReadRecordFile(const std::string& name, const std::string& bytes);
