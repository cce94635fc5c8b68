/*
 * Records debug shapes during the Update and draws them later on the render thread. Lines and
 * quads append their vertices to a shared array for each kind, and their batch remembers which
 * range is its own. Boxes and spheres store only a transform and a colour, because they are drawn
 * from two shared meshes. Submit stores the world matrix and depth setting with the recorded frame
 * and queues the drawable. Render then uploads the vertices and draws the batches in the order in
 * which they were added, and EndFrame empties the recording side.
 */
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"

#include "engine/graphics/effectsframework/kzeffectvalues.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/primitives/kzprimitives.h"

#include <algorithm>
#include <numbers>

void KZDebugPrimitiveDrawable::Initialize() {
    gpGraphicsManager->RegisterEndFrameDrawable(this);
}

// This replaces a pass chosen earlier with SetRenderPass, so a caller that wants
// KZPass::DebugFullScreen must call SetRenderPass afterwards. SetRenderPass in turn leaves
// mDepthTest alone, and that flag still picks the technique in DrawBatch.
void KZDebugPrimitiveDrawable::SetDepthTest(bool depthTest) {
    mDepthTest = depthTest;
    mRenderPass = depthTest ? KZPass::DebugDepthTest : KZPass::DebugPlayerScreen;
}

void KZDebugPrimitiveDrawable::SetRenderPass(KZPass pass) {
    KZ_ASSERT(pass == KZPass::DebugDepthTest || pass == KZPass::DebugPlayerScreen ||
                  pass == KZPass::DebugFullScreen,
              "Debug primitives should only be drawn in debug passes!");
    mRenderPass = pass;
}

// Recording.

u32 KZDebugPrimitiveDrawable::AddBatch(const Batch& batch) {
    // Boxes and spheres may arrive from several threads, and push_back can move the whole array.
    // The returned index stays valid until EndFrame, because batches are only ever appended.
    const KZScopedLock lock(mLock);
    KZArray<Batch>& batches = mFrames.Update().mBatches;
    batches.push_back(batch);
    return static_cast<u32>(batches.size()) - 1;
}

// Opens a batch that starts at the current end of its kind's vertices. Its vertex count stays 0
// until End fills it in. If 6 line vertices exist already, the batch starts at 6, and after one
// more line End stores 8 - 6 = 2. Only Lines and Quads may be passed, since their values 0 and 1
// index the two-element arrays.
bool KZDebugPrimitiveDrawable::Begin(Shape shape, const KZMatrix44& transform, u32 space, u32 fill) {
    Frame& frame = mFrames.Update();
    const u32 kind = static_cast<u32>(shape);
    // An index is kept instead of a pointer, because another thread may add a box while this batch
    // is open and so move the array.
    frame.mOpenBatches[kind] =
        static_cast<i32>(AddBatch({.mShape = shape,
                                   .mSpace = space,
                                   .mFill = fill,
                                   .mTransform = transform,
                                   .mFirstVertex = static_cast<u32>(frame.mVertices[kind].size())}));
    return true;
}

void KZDebugPrimitiveDrawable::End(Shape shape) {
    Frame& frame = mFrames.Update();
    const u32 kind = static_cast<u32>(shape);
    // The lock is needed even though only one thread adds lines and quads: the batch reference
    // would dangle if a box added elsewhere made the array grow.
    const KZScopedLock lock(mLock);
    Batch& batch = frame.mBatches[static_cast<u32>(frame.mOpenBatches[kind])];
    batch.mVertexCount = static_cast<u32>(frame.mVertices[kind].size()) - batch.mFirstVertex;
    frame.mOpenBatches[kind] = -1;
}

// Takes no lock, which is why only one thread at a time may add lines, quads or text.
void KZDebugPrimitiveDrawable::AddVertex(Shape shape, const KZVector3& position, const KZColor& color) {
    mFrames.Update().mVertices[static_cast<u32>(shape)].push_back(
        {{position.x, position.y, position.z}, color});
}

bool KZDebugPrimitiveDrawable::BeginLines(const KZMatrix44& transform, u32 space) {
    // The short circuit keeps Begin from replacing the index of a batch that is still open. That
    // batch could then no longer be closed, and its vertex count would stay 0.
    return KZ_ASSERT(!IsOpen(Shape::Lines), "BeginLines has already been called!") &&
           Begin(Shape::Lines, transform, space, cFillWireframe);
}

void KZDebugPrimitiveDrawable::EndLines() {
    if (KZ_ASSERT(IsOpen(Shape::Lines), "calling EndLines without matching BeginLines!"))
        End(Shape::Lines);
}

void KZDebugPrimitiveDrawable::AddLine(const KZVector3& from, const KZVector3& to, const KZColor& color) {
    if (!KZ_ASSERT(IsOpen(Shape::Lines), "trying to add a line without calling BeginLines!"))
        return;
    AddVertex(Shape::Lines, from, color);
    AddVertex(Shape::Lines, to, color);
}

void KZDebugPrimitiveDrawable::AddCross(const KZVector3& center, f32 size, bool diagonal,
                                        const KZColor& color) {
    if (!KZ_ASSERT(IsOpen(Shape::Lines), "trying to add a cross without calling BeginLines!"))
        return;
    // `size` is the length of one arm from the centre, so each stroke is twice as long. The
    // diagonal case keeps that length: a size of 2 gives x = y = 1.414, and the arm (1.414, 1.414)
    // is again 2 long. The second arm is the first turned by 90 degrees.
    const f32 x = diagonal ? size * std::numbers::sqrt2_v<f32> / 2 : size;
    const f32 y = diagonal ? x : 0;
    for (const KZVector3& arm : {KZVector3(x, y, 0), KZVector3(-y, x, 0)})
        AddLine(center - arm, center + arm, color);
}

bool KZDebugPrimitiveDrawable::BeginQuads(const KZMatrix44& transform, u32 space, u32 fill) {
    return KZ_ASSERT(!IsOpen(Shape::Quads), "BeginQuads has already been called!") &&
           Begin(Shape::Quads, transform, space, fill);
}

void KZDebugPrimitiveDrawable::EndQuads() {
    if (KZ_ASSERT(IsOpen(Shape::Quads), "calling EndQuads without matching BeginQuads!"))
        End(Shape::Quads);
}

void KZDebugPrimitiveDrawable::AddQuad(const KZVector3& a, const KZVector3& b, const KZVector3& c,
                                       const KZVector3& d, const KZColor& color) {
    if (!KZ_ASSERT(IsOpen(Shape::Quads), "trying to add a quad without calling BeginQuads!"))
        return;
    // The triangles a-b-c and a-c-d share the diagonal from a to c. The corners must therefore
    // follow the outline in order, or the triangles overlap instead of forming the quad.
    for (const KZVector3& corner : {a, b, c, a, c, d})
        AddVertex(Shape::Quads, corner, color);
}

void KZDebugPrimitiveDrawable::AddRect(const KZVector3& first, const KZVector3& second,
                                       const KZColor& color) {
    AddQuad(first, {first.x, second.y, first.z}, {second.x, second.y, first.z}, {second.x, first.y, first.z},
            color);
}

void KZDebugPrimitiveDrawable::AddBox(const KZMatrix44& transform, const KZVector3& e, const KZColor& color,
                                      u32 fill) {
    // Matrices here act on row vectors, with the translation in the last row. Putting the scale
    // first stretches the box along its own axes before `transform` turns and places it. In the
    // reverse order the translation would be scaled too.
    const KZMatrix44 scale(e.x, 0, 0, 0, 0, e.y, 0, 0, 0, 0, e.z, 0, 0, 0, 0, 1);
    AddBatch({.mShape = Shape::Box,
              .mSpace = cWorldSpace,
              .mFill = fill,
              .mTransform = scale * transform,
              .mColor = color});
}

void KZDebugPrimitiveDrawable::AddSphere(const KZVector3& center, f32 r, const KZColor& color, u32 fill) {
    const KZMatrix44 transform(r, 0, 0, 0, 0, r, 0, 0, 0, 0, r, 0, center.x, center.y, center.z, 1);
    AddBatch({.mShape = Shape::Sphere,
              .mSpace = cWorldSpace,
              .mFill = fill,
              .mTransform = transform,
              .mColor = color});
}

void KZDebugPrimitiveDrawable::AddLayeredBar(const KZVector3& from, const KZVector3& to,
                                             const KZColor& colorFrom, const KZColor& colorTo, f32 sizeFrom,
                                             f32 sizeTo, f32 taper, i32 count) {
    const KZVector3 along = to - from;
    const f32 length = along.Length();
    // A count below 1 would divide by zero below, and a segment without length has no direction.
    if (count < 1 || length == 0)
        return;
    const KZVector3 forward = along / length;
    KZMatrix44 transform;
    // The up vector must not be parallel to the bar. Within about 8 degrees of vertical, X takes
    // the place of Z.
    transform.SetLookDirection(forward, std::abs(forward.z) > 0.99f ? KZVector3::cUnitX : KZVector3::cUnitZ);
    transform.SetTranslation((from + to) * 0.5f);
    // This adds count + 1 boxes, starting with the outermost, so that each inner box is drawn
    // after those around it.
    for (i32 i = count; i >= 0; --i) {
        const f32 part = static_cast<f32>(i) / static_cast<f32>(count);
        // The divisor is 1 for the outermost box, which therefore gets exactly sizeTo. With sizes
        // 1 to 4, a count of 4 and a taper of 2, box 2 has part 0.5 and divisor 1.5, so its size
        // is 1 + 3 / 3 = 2. A taper of 1 would give an even 2.5. The taper must be above 0,
        // because it is itself the divisor for the innermost box.
        const f32 size = sizeFrom + (sizeTo - sizeFrom) * part /
                                        (taper - static_cast<f32>(i) * (taper - 1) / static_cast<f32>(count));
        const auto mix = [&](f32 a, f32 b) { return a + (b - a) * part; };
        AddBox(transform, {size, length / 2, size},
               {mix(colorFrom.r, colorTo.r), mix(colorFrom.g, colorTo.g), mix(colorFrom.b, colorTo.b),
                mix(colorFrom.a, colorTo.a)},
               cFillSolid);
    }
}

void KZDebugPrimitiveDrawable::AddCharacter(const KZVector3& up, const KZVector3& right,
                                            const KZVector3& origin, char character, const KZColor& color) {
    // Each segment joins two corners, given by column and row from the top left. A digit's mask has one bit
    // for each segment.
    static constexpr struct {
        u8 mFrom[2], mTo[2];
    } cSegments[] = {{{0, 0}, {1, 0}}, {{1, 0}, {1, 1}}, {{1, 1}, {1, 2}}, {{1, 2}, {0, 2}},
                     {{0, 2}, {0, 1}}, {{0, 1}, {0, 0}}, {{0, 1}, {1, 1}}, {{0, 2}, {1, 0}}};
    static constexpr u8 cDigits[] = {63, 6, 91, 79, 102, 109, 125, 7, 127, 111};
    // Bit i selects cSegments[i]. The slash uses only bit 7, the diagonal. The opening bracket is
    // 1 + 8 + 16 + 32, which is the top, the bottom and both left segments, and the closing
    // bracket has the right ones instead.
    constexpr u8 cSlash = 128, cOpeningBracket = 57, cClosingBracket = 15;
    constexpr f32 cDot = 0.3f;
    const u8 mask = character == '/'                       ? cSlash
                    : character == '('                     ? cOpeningBracket
                    : character == ')'                     ? cClosingBracket
                    : character >= '0' && character <= '9' ? cDigits[character - '0']
                                                           : 0;
    // An open batch is reused with its own transform and space, and is left open for the caller.
    // Only a batch opened here is closed here. AddScreenText relies on this to put a whole text
    // into one batch.
    const bool isOpen = IsOpen(Shape::Lines);
    if (!isOpen)
        BeginLines(cWorldSpace);
    // Column 1 lies 2 * `right` from the origin and row 2 lies 4 * `up` below it.
    const auto getCorner = [&](const u8(&corner)[2]) {
        return origin + right * (2.0f * corner[0]) - up * (2.0f * corner[1]);
    };
    for (u32 i = 0; i < std::size(cSegments); ++i)
        if (mask >> i & 1)
            AddLine(getCorner(cSegments[i].mFrom), getCorner(cSegments[i].mTo), color);
    // The full stop has an empty mask, so it is drawn here as a short dash in the middle of the
    // bottom edge.
    if (character == '.')
        AddLine(origin + right * (1 - cDot) - up * 4, origin + right * (1 + cDot) - up * 4, color);
    if (!isOpen)
        EndLines();
}

void KZDebugPrimitiveDrawable::AddScreenText(const KZVector2& origin, f32 height, const KZString& text,
                                             const KZColor& color) {
    constexpr f32 cSpacing = 3.2f; // from one character to the next
    const KZVector3 up(0, height / 4, 0);
    // Both screen axes run from -1 to 1, so x is divided by the aspect ratio to keep the
    // characters' proportions. At a height of 0.4 and a ratio of 2, `up` is 0.1, `right` is 0.05
    // and the next character starts 0.16 further on.
    const KZVector3 right(height / 4 / gpGraphicsManager->GetAspectRatio(), 0, 0);
    KZVector3 place(origin.x, origin.y, 0);
    // The caller must have no batch of lines open, because the text needs a batch of its own in
    // screen space.
    BeginLines(cScreenSpace);
    for (const char character : text.GetView()) {
        AddCharacter(up, right, place, character, color);
        place += right * cSpacing;
    }
    EndLines();
}

void KZDebugPrimitiveDrawable::EndFrame() {
    Frame& frame = mFrames.Update();
    frame.mBatches.clear();
    for (KZArray<Vertex>& vertices : frame.mVertices)
        vertices.clear();
    // The open indices point into mBatches, so they must be reset together with it.
    std::ranges::fill(frame.mOpenBatches, -1);
}

bool KZDebugPrimitiveDrawable::Submit() {
    if (!KZDrawable::Submit())
        return false;
    // The render thread reads these copies, so the owner may move the drawable or change its depth
    // test while the frame is being drawn. One setting applies to all of the frame's batches,
    // including those added before SetDepthTest was called.
    mFrames.Update().mWorldMatrix = GetWorldMatrix();
    mFrames.Update().mDepthTest = mDepthTest;
    KZBucketRenderableInfo info;
    info.mSortKey = 0xC0000000;
    info.mDrawable = this;
    gpGraphicsManager->AddBucketRenderable(mRenderPass, info);
    return true;
}

// Drawing.

void KZDebugPrimitiveDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/,
                                      u32 /*passCount*/, KZBucketRenderable* /*item*/) {
    KZEffect* effect = gpGraphicsManager->GetEffect(KZStandardEffect::DebugPrimitive);
    const Frame& frame = mFrames.Render();
    if (!effect || frame.mBatches.empty())
        return;
    for (u32 kind = 0; kind < 2; ++kind) {
        const auto byteCount = static_cast<u32>(frame.mVertices[kind].size() * sizeof(Vertex));
        if (byteCount == 0)
            continue;
        KZRef<KZGraphicsBuffer>& buffer = mBuffers[kind];
        // The buffer only ever grows. A frame with fewer vertices reuses the larger one and
        // overwrites its start.
        if (!buffer || buffer->GetByteSize() < byteCount) {
            buffer = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
            buffer->Initialize(KZGraphicsBufferKind::Vertex, byteCount, sizeof(Vertex), nullptr,
                               "DebugPrimitiveVB");
        }
        buffer->Fill(context, frame.mVertices[kind].data(), byteCount);
    }
    for (const Batch& batch : frame.mBatches) {
        // The two fill flags can be combined. The solid is then drawn first and its wireframe
        // after it.
        if (batch.mFill & cFillSolid)
            DrawBatch(context, effect, batch, true);
        if (batch.mFill & cFillWireframe)
            DrawBatch(context, effect, batch, false);
    }
}

// The vertices are laid out like Vertex, a position followed by a colour, because solids go
// through the same techniques as lines and quads. They are white, and a solid's own colour arrives
// through gPrimitiveColor.
static void InitializeSolid(KZSimpleMesh* mesh, const KZPrimitive& solid) {
    KZArray<std::array<f32, 7>> vertices;
    for (const KZVector3& vertex : solid.mVertices)
        vertices.push_back({vertex.x, vertex.y, vertex.z, 1, 1, 1, 1});
    mesh->Initialize(static_cast<u32>(solid.mIndices.size()), solid.mIndices.data(),
                     static_cast<u32>(vertices.size()), sizeof vertices[0], vertices.data());
}

void KZDebugPrimitiveDrawable::DrawBatch(KZGraphicsDeviceContext* context, KZEffect* effect,
                                         const Batch& batch, bool isSolid) {
    const Frame& frame = mFrames.Render();
    const KZEffectValues values(context, effect);
    values.Set("gWorldMatrix", batch.mTransform * frame.mWorldMatrix);
    values.Set("gPrimitiveColor", KZVector4(batch.mColor.r, batch.mColor.g, batch.mColor.b, batch.mColor.a));

    // Screen space takes precedence over the depth test. The possible names run from
    // "ScreenspaceSolid" and "DepthWireframe" to a plain "Solid", and the effect must provide each
    // one that is used.
    const KZString technique = KZString(batch.mSpace == cScreenSpace ? "Screenspace"
                                        : frame.mDepthTest           ? "Depth"
                                                                     : "") +
                               (isSolid ? "Solid" : "Wireframe");
    const u32 passCount =
        effect->BeginTechnique(context, effect->FindTechnique(technique.GetUtf8Ptr(), true));
    for (u32 i = 0; i < passCount; ++i) {
        effect->BeginPass(context, i);
        if (batch.mShape == Shape::Lines || batch.mShape == Shape::Quads) {
            context->SetPrimitiveType(batch.mShape == Shape::Lines ? KZPrimitiveType::LineList
                                                                   : KZPrimitiveType::TriangleList);
            context->SetVertexBuffer(mBuffers[static_cast<u32>(batch.mShape)], 0);
            context->Draw(batch.mVertexCount, batch.mFirstVertex);
        } else {
            const bool isBox = batch.mShape == Shape::Box;
            KZSimpleMesh& solid = mSolids[isBox ? 0 : 1];
            // The mesh is built when its shape is first drawn and then kept, so later batches
            // differ only in matrix and colour.
            if (!solid.IsInitialized())
                InitializeSolid(&solid,
                                isBox ? KZPrimitives::CreateBox({1, 1, 1}) : KZPrimitives::CreateSphere(320));
            solid.Bind(context);
            solid.Draw(context);
        }
        effect->EndPass(context);
    }
    effect->EndTechnique(context);
}
