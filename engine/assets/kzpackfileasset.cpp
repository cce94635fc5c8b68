#include "engine/assets/kzpackfileasset.h"

#include "engine/core/kzgamemanager.h"

void KZPackFileAsset::Load(bool*) {
    mLoadSucceeded = mStream->VerifyTrailingDigest();
    if (!IsOfMod(GetFileName()) && !KZ_ASSERT(mLoadSucceeded, "Failed to load a pack file resource!"))
        gpGameManager->SetFatalError(KZFatalError::DamagedGameData);
}
