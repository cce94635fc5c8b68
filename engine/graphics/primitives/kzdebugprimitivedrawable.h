#pragma once

// Lines, boxes, spheres and digits for developers, over the picture or in it. They last for one frame:
//     drawable->BeginLines(0);
//     drawable->AddLine(from, to, KZColor::cWhite);
//     drawable->EndLines();
//     drawable->AddSphere(center, 5, color, cFillWireframe);
// Used by one thread of the Update at a time; the drawable's owner submits it each frame.

#include "engine/threads/kzframesides.h"
#include "engine/graphics/kzdrawable.h"
#include "engine/graphics/kzsimplemesh.h"

constexpr u32 cFillWireframe = 1;
constexpr u32 cFillSolid = 2;

// What the coordinates of lines and quads mean: the drawable's own world, or the screen from -1 to 1 with y
// up.
constexpr u32 cWorldSpace = 0;
constexpr u32 cScreenSpace = 1;

class KZDebugPrimitiveDrawable : public KZPositionedDrawable {
public:
    // With the depth test, which is on at first, things in front hide what is drawn, as a part of the scene;
    // without, it lies over the player's picture.
    void SetDepthTest(bool depthTest);
    // One of the debug passes. SetDepthTest chooses one too.
    void SetRenderPass(KZPass pass);

    // Between the two. False, and nothing begins, when lines have begun already.
    bool BeginLines(u32 space) { return BeginLines(KZMatrix44::GetIdentity(), space); }
    bool BeginLines(const KZMatrix44& transform, u32 space);
    void EndLines();
    void AddLine(const KZVector3& from, const KZVector3& to, const KZColor& color);
    // In the plane of x and y; a diagonal one is turned by 45 degrees.
    void AddCross(const KZVector3& center, f32 size, bool diagonal, const KZColor& color);

    bool BeginQuads(u32 space, u32 fill) { return BeginQuads(KZMatrix44::GetIdentity(), space, fill); }
    bool BeginQuads(const KZMatrix44& transform, u32 space, u32 fill);
    void EndQuads();
    void AddQuad(const KZVector3& a, const KZVector3& b, const KZVector3& c, const KZVector3& d,
                 const KZColor& color);
    // Opposite corners, at the height of the first.
    void AddRect(const KZVector3& first, const KZVector3& second, const KZColor& color);
    void AddRect(const KZVector2& first, const KZVector2& second, const KZColor& color) {
        AddRect({first.x, first.y, 0}, {second.x, second.y, 0}, color);
    }

    // Anywhere.
    void AddBox(const KZMatrix44& transform, const KZVector3& halfExtents, const KZColor& color, u32 fill);
    void AddSphere(const KZVector3& center, f32 radius, const KZColor& color, u32 fill);
    // Boxes within each other around a segment. From the innermost, with the first colour and half width, to
    // the outermost; a taper above 1 keeps the inner ones close together.
    void AddLayeredBar(const KZVector3& from, const KZVector3& to, const KZColor& colorFrom,
                       const KZColor& colorTo, f32 sizeFrom, f32 sizeTo, f32 taper, i32 count);
    // Digits, full stop and slash, of seven segments: two of the vector right wide and four of up high,
    // hanging down from the upper left corner. Other characters are blanks. Lines that have begun take them
    // in.
    void AddCharacter(const KZVector3& up, const KZVector3& right, const KZVector3& origin, char character,
                      const KZColor& color);
    // A row of such characters on the screen, from its upper left corner and in a height given as parts of the
    // screen's half.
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
    // What is drawn at once: a range of the frame's vertices, or a solid.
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
        KZArray<Vertex> mVertices[2]; // of lines and of quads, whose batches may be open at the same time
        i32 mOpenBatches[2] = {-1, -1};
        KZMatrix44 mWorldMatrix;
        bool mDepthTest = true;
    };

    bool Begin(Shape shape, const KZMatrix44& transform, u32 space, u32 fill);
    void End(Shape shape);
    bool IsOpen(Shape shape) { return mFrames.Update().mOpenBatches[static_cast<u32>(shape)] >= 0; }
    void AddVertex(Shape shape, const KZVector3& position, const KZColor& color);
    void DrawBatch(KZGraphicsDeviceContext* context, KZEffect* effect, const Batch& batch, bool isSolid);

    KZPass mRenderPass = KZPass::DebugDepthTest;
    bool mDepthTest = true;
    KZFrameSides<Frame> mFrames;

    // The render thread's.
    KZRef<KZGraphicsBuffer> mBuffers[2];
    KZSimpleMesh mSolids[2]; // a box and a sphere of size 1

    KZ_CLASS(KZDebugPrimitiveDrawable, KZPositionedDrawable)
};
