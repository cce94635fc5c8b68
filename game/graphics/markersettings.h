/*
 * Holds settings as plain data with defaults, which KZ_RECORD ties to their serialized form. Only
 * ReticleSettings does more: after reading, it turns its file names into texture references that
 * are not part of the record. The member lists in the records are alphabetical and do not follow
 * the order of declaration.
 */
#pragma once

// The appearance of what the game draws over the world: health bars, reticles and the rings around towers.

#include "engine/assets/kzassetreference.h"
#include "engine/fileio/kzrecord.h"
#include "engine/math/kzcolor.h"

struct MobHealthBarDescription : KZSerializable {
    // Bars are off and their sizes are zero until a record supplies values.
    bool mHealthBarsEnabled = false;
    f32 mHealthBarHeightAboveMob = 0.0f;
    f32 mHealthBarLength = 0.0f;

    // Background and foreground have the same set of values: an inner and an outer color and
    // radius, a falloff and a step resolution.
    KZColor mBackgroundColorInside, mBackgroundColorOutside;
    f32 mBackgroundRadiusInside = 0.0f, mBackgroundRadiusOutside = 0.0f;
    f32 mBackgroundFalloff = 0.0f;
    u32 mBackgroundStepResolution = 0;

    KZColor mForegroundColorInside, mForegroundColorOutside;
    f32 mForegroundRadiusInside = 0.0f, mForegroundRadiusOutside = 0.0f;
    f32 mForegroundFalloff = 0.0f;
    u32 mForegroundStepResolution = 0;

    KZ_RECORD(MobHealthBarDescription, KZSerializable, 0, 0x577AD38A, mBackgroundColorInside,
              mBackgroundColorOutside, mBackgroundFalloff, mBackgroundRadiusInside, mBackgroundRadiusOutside,
              mBackgroundStepResolution, mForegroundColorInside, mForegroundColorOutside, mForegroundFalloff,
              mForegroundRadiusInside, mForegroundRadiusOutside, mForegroundStepResolution,
              mHealthBarHeightAboveMob, mHealthBarLength, mHealthBarsEnabled)
};

class KZTextureAsset;

// The values index the rows of mTextures. A new state also needs a row in the name table of
// OnSerializeComplete, a larger array and loop limit there, and a new upper bound in
// ReticleObject::SubmitVisualComponents, which takes UsableOccupied as the last one.
enum class ReticleState : u8 { Inactive, Busy, PathBlock, UsableEmpty, UsableOccupied };

struct ReticleSettings : KZSerializable {
    f32 mReticleRadius = 20.0f;
    f32 mReticleHeight = 100.0f;
    f32 mFadeStartHeightRatio = 0.5f;
    KZColor mLightBarColor = KZColor::FromARGB(0xFF0000FF); // has no effect
    // One speed for each texture layer, in turns per second. Zero keeps the layer still.
    f32 mRotationSpeed1 = 0.0f, mRotationSpeed2 = 0.0f;

    // There are two texture layers for each state of the block under the reticle.
    KZString mTextureFilenameInactive1, mTextureFilenameInactive2;
    KZString mTextureFilenameBusy1, mTextureFilenameBusy2;
    KZString mTextureFilenamePathBlock1, mTextureFilenamePathBlock2;
    KZString mTextureFilenameUsableEmpty1, mTextureFilenameUsableEmpty2;
    KZString mTextureFilenameUsableOccupied1, mTextureFilenameUsableOccupied2;

    // The layer is 0 or 1. Returns null if the texture was not loaded before the settings.
    KZTextureAsset* GetTexture(ReticleState state, u32 layer) const;

    // Looks up the textures after reading and does nothing when writing. A texture that is not
    // found does not make the load fail.
    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(ReticleSettings, KZSerializable, 3, 0xC277F39B, mFadeStartHeightRatio, mLightBarColor,
              mReticleHeight, mReticleRadius, mRotationSpeed1, mRotationSpeed2, mTextureFilenameBusy1,
              mTextureFilenameBusy2, mTextureFilenameInactive1, mTextureFilenameInactive2,
              mTextureFilenamePathBlock1, mTextureFilenamePathBlock2, mTextureFilenameUsableEmpty1,
              mTextureFilenameUsableEmpty2, mTextureFilenameUsableOccupied1, mTextureFilenameUsableOccupied2)

private:
    // Indexed by state and then by layer. It is derived from the file names, so changing a name
    // later has no effect here until OnSerializeComplete runs again.
    KZAssetReference<KZTextureAsset> mTextures[5][2];
};

struct TowerRingSettings : KZSerializable {
    f32 mInnerAlpha = 0.4f;
    // The top byte is the alpha, so 0xFF makes all three level colors opaque by default.
    KZColor mLevel0Color = KZColor::FromARGB(0xFF69AD4D);
    KZColor mLevel1Color = KZColor::FromARGB(0xFFFF9900);
    KZColor mLevel2Color = KZColor::FromARGB(0xFFB53A05);
    f32 mLineFeather = 0.0f;
    f32 mLineThickness = 2.0f;

    KZ_RECORD(TowerRingSettings, KZSerializable, 1, 0xD76CA4FC, mInnerAlpha, mLevel0Color, mLevel1Color,
              mLevel2Color, mLineFeather, mLineThickness)
};
