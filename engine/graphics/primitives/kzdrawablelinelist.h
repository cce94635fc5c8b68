#pragma once

#include "engine/threads/kzframesides.h"
#include "engine/graphics/kztechniquedrawable.h"

// How a line list's texture runs along the line.
enum class KZLineTextureMode : u32 {
    Constant,      // the texture's first row is used everywhere
    Stretched,     // stretched once from end to end
    Repeated,      // repeated at the length given to SetTextureLength
    RepeatedWhole, // repeated, with the length adjusted to end with the line
};

// A camera-facing ribbon along a line of points, used for beams and paths. The owner may change it at any
// time in the Update, and submits it every frame.
class KZDrawableLineList : public KZTechniqueDrawable {
public:
    // Sets the points that the line runs through.
    void SetPoints(const KZArray<KZVector4>& points);
    void SetTexture(KZTexture* texture) { mTexture = texture; }
    void SetTextureMode(KZLineTextureMode mode);
    void SetTextureLength(f32 length);

    f32 mWidth = 1.0f;
    f32 mIntensity = 1.0f;
    f32 mTextureOffset = 0.0f; // along the line

    bool Submit() override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    // Position, texture coordinates (across, along) and the line's direction.
    struct Vertex {
        f32 mPosition[3];
        f32 mUV[2];
        f32 mTangent[3];
    };
    struct Line {
        KZArray<KZVector4> mPoints;
        KZLineTextureMode mTextureMode = KZLineTextureMode::Stretched;
        f32 mTextureLength = 1.0f;
        u32 mVersion = 0; // incremented whenever the line changes
    };

    static KZArray<Vertex> MakeVertices(const Line& line);

    Line mLine;
    KZRef<KZTexture> mTexture;

    KZFrameSides<Line> mSubmitted;
    KZRef<KZGraphicsBuffer> mVertices; // used by the render thread; holds the version below
    u32 mDrawnVersion = 0;

    KZ_CLASS(KZDrawableLineList, KZDrawable)
};
