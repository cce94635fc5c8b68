#pragma once

// Energy beams: straight ribbons whose texture runs along them. In every frame the owner adds the segments,
// commits them and submits the beam. Committing no segments clears the beam. One thread uses it at a time.

#include "engine/assets/kzassetreference.h"
#include "engine/fileio/kzfilename.h"
#include "engine/graphics/primitives/kzdrawablelinelist.h"

class KZTextureAsset;

class BeamDrawable : public KZDrawable {
public:
    KZFileName mTextureFileName; // requested at the first Submit
    f32 mWidth = 1.0f;
    f32 mIntensity = 1.0f;
    f32 mTextureCycleDistance = 1.0f; // the length after which the texture repeats
    f32 mScrollSpeed = 1.0f;          // in units per second

    // Takes the five values from a description of a tower, a special weapon or a beam behaviour.
    template <class Description>
    void SetLook(const Description& description) {
        mTextureFileName = description.mBeamTexture;
        mWidth = description.mBeamWidth;
        mIntensity = description.mBeamIntensity;
        mTextureCycleDistance = description.mBeamTextureCycleDistance;
        mScrollSpeed = description.mBeamVerticalOffsetSpeedMultiplier;
    }

    void AddSegment(const KZVector3& start, const KZVector3& end);
    void CommitSegments();
    // The start and the end of each committed segment.
    const KZArray<KZVector3>& GetPoints() const { return mPoints; }

    bool Submit() override;

private:
    KZAssetReference<KZTextureAsset> mTexture;
    bool mIsTextureRequested = false;
    KZArray<KZVector3> mPendingPoints;
    KZArray<KZVector3> mPoints;
    KZDeque<KZDrawableLineList> mLines; // one for each segment, or they would be drawn joined

    KZ_CLASS(BeamDrawable, KZDrawable)
};
