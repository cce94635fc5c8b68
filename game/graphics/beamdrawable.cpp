#include "game/graphics/beamdrawable.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/threads/kzframeclock.h"

void BeamDrawable::AddSegment(const KZVector3& start, const KZVector3& end) {
    mPendingPoints.insert(mPendingPoints.end(), {start, end});
}

void BeamDrawable::CommitSegments() {
    mPoints.swap(mPendingPoints);
    mPendingPoints.clear();
}

bool BeamDrawable::Submit() {
    if (!KZDrawable::Submit() || !gpGraphicsManager)
        return false;
    if (!std::exchange(mIsTextureRequested, true))
        mTexture.Request(mTextureFileName);
    const size_t count = mPoints.size() / 2;
    if (mLines.size() < count)
        mLines.resize(count);
    // The shader counts the offset in repeats of the texture.
    const f64 repeats = mTextureCycleDistance > 0.0f ? gGameTime * mScrollSpeed / mTextureCycleDistance : 0.0;

    bool isSubmitted = false;
    for (size_t i = 0; i < count; ++i) {
        const KZVector3 half = (mPoints[2 * i + 1] - mPoints[2 * i]) * 0.5f;
        if (!gpGraphicsManager->GetScreenSegmentVisibilityMask(
                {mPoints[2 * i] + half, half.Length() + mWidth}, false))
            continue;
        KZDrawableLineList& line = mLines[i];
        line.SetPoints({{mPoints[2 * i], 1.0f}, {mPoints[2 * i + 1], 1.0f}});
        line.SetTexture(mTexture ? mTexture->GetTexture() : nullptr);
        line.SetTextureMode(KZLineTextureMode::Repeated);
        line.SetTextureLength(mTextureCycleDistance);
        line.mWidth = mWidth;
        line.mIntensity = mIntensity;
        line.mTextureOffset = static_cast<f32>(std::fmod(-repeats, 1.0));
        isSubmitted |= line.Submit();
    }
    return isSubmitted;
}
