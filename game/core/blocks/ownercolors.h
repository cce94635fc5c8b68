#pragma once

#include "engine/utilities/kztypes.h"

struct KZModelInstanceDescription;

// Returns the material list that shows whose the model is. The second one, where there is one, holds the colours of the
// other player, whom each machine of a match shows in them.
u32 GetOwnersMaterialIndex(const KZModelInstanceDescription* model, u32 playerId);
