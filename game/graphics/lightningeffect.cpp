/*
 * Turns queued bolts into one triangle strip and passes it from the update to the render thread.
 * AddBolt fills mBolts, and Submit has BuildStrip run GenerateBolt on each queued bolt, which
 * appends vertex pairs to mStrip and may queue branches behind the bolts already waiting. The
 * finished strip is copied into mSubmitted, from which Render uploads and draws it. The strip has
 * a fixed limit, and bolts that no longer fit are dropped.
 */
#include "game/graphics/lightningeffect.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/math/kzrandom.h"
#include "engine/utilities/debug/kzlog.h"

// Each bolt takes at least one pair of vertices, so no more than this could ever be drawn.
void LightningEffect::AddBolt(const LightningBolt& bolt) {
    if (mBolts.size() < cMaxVertexPairs)
        mBolts.push_back(bolt);
}

const KZArray<LightningEffect::Vertex>& LightningEffect::BuildStrip(const KZVector3& viewDirection) {
    if (mBolts.empty())
        return mStrip;
    mStrip.clear();
    // Branches join the list while it is walked.
    for (size_t i = 0; i < mBolts.size(); ++i) {
        // GenerateBolt takes its bolt by value, because a branch pushed onto mBolts can reallocate
        // the array and would leave a reference into it dangling.
        if (GenerateBolt(mBolts[i], viewDirection))
            continue;
        // The flag is never reset, so each effect object warns once at most.
        if (!std::exchange(mHasWarned, true))
            KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Warning,
                        "Filled up the vertex buffer for a lightning effect!");
        break;
    }
    mBolts.clear();
    return mStrip;
}

// A bolt begins and ends in a point. The triangles that join it to the next one therefore have no area.
bool LightningEffect::GenerateBolt(const LightningBolt bolt, const KZVector3& viewDirection) {
    constexpr f32 cMaxJaggedLength = 300.0f;
    constexpr f32 cMinBranchLineSize = 0.03f;

    // Only the jagged part is capped. With the default segment lengths a bolt of 500 has its last
    // kink before 300 and then runs straight to mEnd.
    const f32 length = std::min((bolt.mEnd - bolt.mStart).Length(), cMaxJaggedLength);
    // The negated test also catches NaN. It returns true because the strip is not full, so the
    // next bolt still gets its turn.
    if (!(length > 0.0f))
        return true;
    const KZVector3 direction = (bolt.mEnd - bolt.mStart).GetNormalized();
    const KZVector3 side = direction.Cross(KZVector3::cUnitZ);
    // The lower limit keeps the divisions by maxStep from dividing by zero.
    const f32 minStep = bolt.mMinSegmentLength, maxStep = std::max(bolt.mMaxSegmentLength, 0.001f);
    const KZColor linear = bolt.mColor.GetLinear();
    const KZColor color = {linear.r * bolt.mIntensity, linear.g * bolt.mIntensity, linear.b * bolt.mIntensity,
                           bolt.mColor.a};
    // A random walk that turns back at -1 and 1.
    const auto stray = [](f32 offset, f32 range) {
        // With an offset of 0.9 and a change of 0.3 the sum would be 1.2, so the result is 0.6
        // instead.
        const f32 change = (gCosmeticRandom.NextFraction() - 0.5f) * range;
        return std::abs(offset + change) > 1.0f ? offset - change : offset + change;
    };

    if (!AddVertexPair(bolt.mStart, bolt.mStart, color))
        return false;
    KZVector3 previous = bolt.mStart;
    // The distance walked is measured along the straight line, while the other two are parts of
    // mRadius.
    f32 walked = 0.0f, sideways = 0.0f, upward = 0.0f;
    do {
        // A short bolt gets one kink near its middle.
        const f32 fraction = gCosmeticRandom.NextFraction();
        // A bolt of 15 with a maximum step of 20 takes the second case: its kink lies between 4.5
        // and 10.5, and the loop ends after it.
        const f32 step = length - maxStep > walked ? minStep + fraction * (maxStep - minStep)
                                                   : (0.3f + 0.4f * fraction) * length;
        sideways = stray(sideways, step / maxStep);
        upward = stray(upward, step / maxStep);
        walked += step;
        const KZVector3 point =
            bolt.mStart + walked * direction + bolt.mRadius * (upward * KZVector3::cUnitZ + sideways * side);
        const KZVector3 heading = (point - previous).GetNormalized();

        // The size limit ends the branching. From a size of 1 and a falloff of 0.5, the fifth
        // generation has 0.03125 and may still branch, but the sixth has 0.015625 and may not.
        if (bolt.mLineSize > cMinBranchLineSize && gCosmeticRandom.NextFraction() < bolt.mBranchProbability) {
            LightningBolt branch = bolt;
            branch.mStart = point;
            // With 100 left to walk and a scale of 0.5, the branch gets a length between 0 and 50.
            branch.mEnd =
                point + heading * (gCosmeticRandom.NextFraction() * (length - walked) * bolt.mBranchScale);
            branch.mLineSize *= bolt.mSizeFalloff;
            // The branch is queued and not generated here, since its vertices would otherwise land
            // in the middle of this bolt's part of the strip.
            AddBolt(branch);
        }

        const KZVector3 across = heading.Cross(viewDirection) * bolt.mLineSize;
        // The pair lies one line size past the kink, but the next heading starts from the kink
        // itself, so the shift does not add up.
        const KZVector3 ahead = point + heading * bolt.mLineSize;
        if (!AddVertexPair(ahead - across, ahead + across, color))
            return false;
        previous = point;
    } while (length - maxStep > walked);
    return AddVertexPair(bolt.mEnd, bolt.mEnd, color);
}

// Adds both vertices or neither, so the strip keeps an even size and never exceeds the vertex
// buffer that Render creates.
bool LightningEffect::AddVertexPair(const KZVector3& first, const KZVector3& second, const KZColor& color) {
    if (mStrip.size() >= 2 * cMaxVertexPairs)
        return false;
    mStrip.insert(mStrip.end(), {{first, color}, {second, color}});
    return true;
}

bool LightningEffect::Submit() {
    KZEffect* effect = GetEffectToSubmit(KZStandardEffect::Lightning);
    const KZGameCamera* camera = effect ? gpGraphicsManager->GetScreenSegmentCamera(0) : nullptr;
    if (!camera) {
        // Bolts that cannot be shown are dropped, so they neither pile up nor appear late.
        mBolts.clear();
        return false;
    }
    mSubmitted.Update() = BuildStrip(camera->GetWorldPlacement().mForward);
    gpGraphicsManager->AddBucketRenderable(KZPass::TranslucentGeometry, MakeRenderable(effect, 0));
    return true;
}

void LightningEffect::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/, u32 /*passCount*/,
                             KZBucketRenderable* item) {
    const KZArray<Vertex>& strip = mSubmitted.Render();
    // A single pair makes no triangle, and the strip is empty if no bolt had any length.
    if (strip.size() < 4)
        return;
    // The buffer is created at the first draw with room for a full strip of 400 vertices, so it
    // never has to grow.
    if (!mVertexBuffer) {
        mVertexBuffer = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
        mVertexBuffer->Initialize(KZGraphicsBufferKind::Vertex, 2 * cMaxVertexPairs * sizeof(Vertex),
                                  sizeof(Vertex), nullptr, "LightningVB");
    }
    mVertexBuffer->Fill(context, strip.data(), static_cast<u32>(strip.size() * sizeof(Vertex)));
    context->SetVertexBuffer(mVertexBuffer, 0);
    context->SetPrimitiveType(KZPrimitiveType::TriangleStrip);
    item->GetEffect()->BeginPass(context, 0);
    context->Draw(static_cast<u32>(strip.size()), 0);
    item->GetEffect()->EndPass(context);
}
