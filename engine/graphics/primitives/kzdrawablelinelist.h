#pragma once

#include "engine/threads/kzframesides.h"
#include "engine/graphics/kzdrawable.h"

// How a line list's texture runs along the line.
enum class KZLineTextureMode : u32 {
    Constant,      // its first row everywhere
    Stretched,     // once from end to end
    Repeated,      // once every so many units (SetTextureLength)
    RepeatedWhole, // the same, in such a length that it ends with the line
};

// A ribbon along a line of points that turns its face to the camera: beams, paths. The owner sets what it is
// like at any time in the Update, and submits it every frame.
class KZDrawableLineList : public KZDrawable {
public:
    // One line through all points.
    void SetPoints(const KZArray<KZVector4>& points);
    void SetTexture(KZTexture* texture) { mTexture = texture; }
    void SetTextureMode(KZLineTextureMode mode);
    void SetTextureLength(f32 length);

    f32 mWidth = 1.0f;
    f32 mIntensity = 1.0f;
    f32 mTextureOffset = 0.0f; // along the line

    bool Submit() override;
    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;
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
        u32 mVersion = 0; // tells lines from each other
    };

    static KZArray<Vertex> MakeVertices(const Line& line);

    Line mLine;
    KZRef<KZTexture> mTexture;
    KZShaderParameterBundle mParameters;

    KZFrameSides<Line> mSubmitted;
    KZRef<KZGraphicsBuffer> mVertices; // the render thread's, of the version below
    u32 mDrawnVersion = 0;

    KZ_CLASS(KZDrawableLineList, KZDrawable)
};
