#pragma once

// Draws lines, boxes, spheres and digits for debugging, in the scene or on top of it. They last for one
// frame:
//     drawable->BeginLines(0);
//     drawable->AddLine(from, to, KZColor::cWhite);
//     drawable->EndLines();
//     drawable->AddSphere(center, 5, color, cFillWireframe);
// Any thread of the Update may add boxes and spheres, but only one thread at a time may add the rest. Its owner
// submits it each frame.

#include "engine/graphics/kzbucketrenderable.h"
#include "engine/graphics/kzdrawable.h"
#include "engine/graphics/kzsimplemesh.h"
#include "engine/threads/kzframesides.h"

constexpr u32 cFillWireframe = 1;
constexpr u32 cFillSolid = 2;

// The coordinate space of lines and quads. It is either the drawable's world space, or the screen from -1 to
// 1 with y up.
constexpr u32 cWorldSpace = 0;
constexpr u32 cScreenSpace = 1;

class KZDebugPrimitiveDrawable : public KZPositionedDrawable {
public:
    // With the depth test, which is on by default, the scene hides primitives behind it. Without it, they are
    // drawn on top of the player's view.
    void SetDepthTest(bool depthTest);
    // The pass must be one of the debug passes. SetDepthTest also selects a pass.
    void SetRenderPass(KZPass pass);

    // Add lines between BeginLines and EndLines. BeginLines returns false if a batch of lines is already
    // open.
    bool BeginLines(u32 space) { return BeginLines(KZMatrix44::GetIdentity(), space); }
    bool BeginLines(const KZMatrix44& transform, u32 space);
    void EndLines();
    void AddLine(const KZVector3& from, const KZVector3& to, const KZColor& color);
    // Adds a cross in the x-y plane. A diagonal cross is rotated by 45 degrees.
    void AddCross(const KZVector3& center, f32 size, bool diagonal, const KZColor& color);

    bool BeginQuads(u32 space, u32 fill) { return BeginQuads(KZMatrix44::GetIdentity(), space, fill); }
    bool BeginQuads(const KZMatrix44& transform, u32 space, u32 fill);
    void EndQuads();
    void AddQuad(const KZVector3& a, const KZVector3& b, const KZVector3& c, const KZVector3& d,
                 const KZColor& color);
    // Takes two opposite corners. The rectangle lies at the height of the first.
    void AddRect(const KZVector3& first, const KZVector3& second, const KZColor& color);
    void AddRect(const KZVector2& first, const KZVector2& second, const KZColor& color) {
        AddRect({first.x, first.y, 0}, {second.x, second.y, 0}, color);
    }

    // These need no open batch.
    void AddBox(const KZMatrix44& transform, const KZVector3& halfExtents, const KZColor& color, u32 fill);
    void AddSphere(const KZVector3& center, f32 radius, const KZColor& color, u32 fill);
    // Adds nested boxes around a line segment. The first colour and half width are for the innermost box, and
    // the second for the outermost. A taper above 1 keeps the inner boxes close together.
    void AddLayeredBar(const KZVector3& from, const KZVector3& to, const KZColor& colorFrom,
                       const KZColor& colorTo, f32 sizeFrom, f32 sizeTo, f32 taper, i32 count);
    // Draws a digit, full stop, slash or round bracket in seven-segment style, and leaves other characters blank. The
    // character is 2 * `right` wide and 4 * `up` high, and `origin` is its top left corner. It is added to
    // the open batch of lines if there is one.
    void AddCharacter(const KZVector3& up, const KZVector3& right, const KZVector3& origin, char character,
                      const KZColor& color);
    // Draws a row of such characters on the screen. `origin` is the top left corner, and `height` is a
    // fraction of half the screen's height.
    void AddScreenText(const KZVector2& origin, f32 height, const KZString& text, const KZColor& color);

    void Initialize() override;
    void EndFrame() override;
    bool Submit() override;
    u32 BeginTechnique(KZGraphicsDeviceContext*, KZRenderPass*, KZBucketRenderable*) override { return 1; }
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    struct Vertex {
        f32 mPosition[3];
        KZColor mColor;
    };
    enum class Shape : u8 { Lines, Quads, Box, Sphere };
    // One draw call, which is either a range of the frame's vertices or a solid.
    struct Batch {
        Shape mShape;
        u32 mSpace;
        u32 mFill;
        KZMatrix44 mTransform;
        KZColor mColor = KZColor::cWhite;
        u32 mFirstVertex = 0;
        u32 mVertexCount = 0;
    };
    struct Frame {
        KZArray<Batch> mBatches;
        KZArray<Vertex> mVertices[2]; // for lines and for quads, which may both have an open batch
        i32 mOpenBatches[2] = {-1, -1};
        KZMatrix44 mWorldMatrix;
        bool mDepthTest = true;
    };

    u32 AddBatch(const Batch& batch);
    bool Begin(Shape shape, const KZMatrix44& transform, u32 space, u32 fill);
    void End(Shape shape);
    bool IsOpen(Shape shape) { return mFrames.Update().mOpenBatches[static_cast<u32>(shape)] >= 0; }
    void AddVertex(Shape shape, const KZVector3& position, const KZColor& color);
    void DrawBatch(KZGraphicsDeviceContext* context, KZEffect* effect, const Batch& batch, bool isSolid);

    KZPass mRenderPass = KZPass::DebugDepthTest;
    bool mDepthTest = true;
    KZFrameSides<Frame> mFrames;
    KZCriticalSection mLock{"KZDebugPrimitiveDrawable"}; // guards the batches during the Update

    // Only the render thread uses these.
    KZRef<KZGraphicsBuffer> mBuffers[2];
    KZSimpleMesh mSolids[2]; // a box and a sphere of size 1

    KZ_CLASS(KZDebugPrimitiveDrawable, KZPositionedDrawable)
};
