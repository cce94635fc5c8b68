/*
 * Resolves the texture names of the reticle settings once they have been read, so that a texture
 * can be looked up by state and layer.
 */
#include "game/graphics/markersettings.h"

#include "engine/graphics/kzgraphicsassets.h"

// Neither index is checked here, so the caller must rule out unknown states.
KZTextureAsset* ReticleSettings::GetTexture(ReticleState state, u32 layer) const {
    return mTextures[static_cast<u32>(state)][layer].Get();
}

bool ReticleSettings::OnSerializeComplete(KZSerializeContext*, bool isWriting) {
    if (isWriting)
        return true;
    // The rows must keep the order of ReticleState, whose value selects the row.
    const KZString* names[5][2] = {
        {&mTextureFilenameInactive1, &mTextureFilenameInactive2},
        {&mTextureFilenameBusy1, &mTextureFilenameBusy2},
        {&mTextureFilenamePathBlock1, &mTextureFilenamePathBlock2},
        {&mTextureFilenameUsableEmpty1, &mTextureFilenameUsableEmpty2},
        {&mTextureFilenameUsableOccupied1, &mTextureFilenameUsableOccupied2},
    };
    for (u32 state = 0; state < 5; ++state) {
        for (u32 layer = 0; layer < 2; ++layer)
            mTextures[state][layer].Find(*names[state][layer]);
    }
    return true;
}
