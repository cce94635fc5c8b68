#pragma once

// Lets a mission go on when its script is changed while it runs, as modders do.

#include "engine/allocator/kzcontainers.h"

struct MissionScriptDescription;

// What is compared of each event of a script.
struct ScriptStep {
    u64 mDigest = 0; // of all its members
    u32 mWave = 0;
};

KZArray<ScriptStep> GetScriptSteps(const MissionScriptDescription& script);

// Returns where the new script goes on if the old one was about to run the event of that index. What has run, and is still
// there or has only been edited, lies before that place.
u32 FindPlaceInChangedScript(const KZArray<ScriptStep>& oldScript, const KZArray<ScriptStep>& newScript,
                             u32 index);
