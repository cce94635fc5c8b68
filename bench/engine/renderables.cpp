// What it costs to file things into a render pass, to sort them and to hand them to the device, against a bare
// list that is sorted and drawn in a loop.

#include "bench/effect.h"
#include "bench/ratio.h"
#include "engine/threads/kzframesides.h"
#include "engine/graphics/kzdrawable.h"
#include "engine/graphics/kzscreensegment.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"
#include "engine/math/kzrandom.h"

#include <epoxy/gl.h>

#include <algorithm>

namespace {

constexpr u32 cCount = 20000;
// Must equal the number of KIND values in cEffect, as mTechnique runs from 0 to 7 and serves as
// the technique's index.
constexpr u32 cTechniques = 8;
constexpr u32 cSize = 64; // so small that the pixels cost little

constexpr char cEffect[] = R"(/* effect
{ "techniques": [{ "name": "Plain", "variants": [{ "KIND": ["0", "1", "2", "3", "4", "5", "6", "7"] }], "vertex": "VS",
  "pixel": "PS", "layout": "Pos", "states": { "DepthTest": false } }] }
*/
#include "globals.hlsl"
cbuffer BenchConstants : register(b2) { row_major float4x4 gWorldMatrix; };
#if defined(KIND)
float4 VS(float3 position : POSITION) : SV_Position {
    return mul(mul(float4(position, 1), gWorldMatrix), gCameraViewProjectionMatrix);
}
float4 PS() : SV_Target0 { return float4(gSunLightColor, KIND); }
#endif
)";

constexpr f32 cTriangle[] = {0, 0, 0, 0, 0.1f, 0, 0.1f, 0, 0};

// The thing that both sides draw. The pass reaches it through BeginTechnique and Render, while
// drawList calls Draw itself, so both issue the same commands for a triangle.
class Triangle : public KZDrawable {
public:
    Triangle(KZEffect* effect, KZGraphicsBuffer* vertices, KZRandom* random)
        : mEffect(effect), mVertices(vertices) {
        KZMatrix44 world;
        world.SetTranslation({2 * random->NextFraction() - 1, 2 * random->NextFraction() - 1, 0});
        mParameters.Set<KZShaderParameterMatrix>(effect, "gWorldMatrix", world);
        mTechnique = random->NextBelowOrEqual(cTechniques - 1);
        mDistance = random->NextFraction();
    }

    // The info points at this triangle and its parameters, so the triangle must neither move nor
    // go while the pass may still use it.
    void SubmitTo(KZRenderPass* pass) {
        KZBucketRenderableInfo info;
        // The technique travels as the sort key, and BeginTechnique below reads it back from the
        // item.
        info.mSortKey = mTechnique;
        info.mSortValues[0] = mDistance;
        info.mDrawable = this;
        info.mEffect = mEffect;
        info.mItemParameters = &mParameters;
        pass->AddBucketRenderable(info, 0);
    }

    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass*, KZBucketRenderable* item) override {
        return mEffect->BeginTechnique(context, static_cast<i32>(item->mSortKey));
    }
    void Render(KZGraphicsDeviceContext* context, KZRenderPass*, u32, KZBucketRenderable*) override {
        Draw(context);
    }

    void Draw(KZGraphicsDeviceContext* context) const {
        mEffect->BeginPass(context, 0);
        context->SetPrimitiveType(KZPrimitiveType::TriangleList);
        context->SetVertexBuffer(mVertices, 0);
        context->Draw(3, 0);
        mEffect->EndPass(context);
    }

    KZEffect* mEffect;
    KZGraphicsBuffer* mVertices;
    KZShaderParameterBundle mParameters;
    u32 mTechnique;
    f32 mDistance;
};

} // namespace

int main() {
    // Declared first and so destroyed last, after the context, the effect and the buffer that were
    // made with it.
    const bench::Device device(cSize);
    auto context = KZRef<KZGraphicsDeviceContext>::Adopt(gpGraphicsDevice->CreateDeviceContext(true));
    const KZRef<KZEffect> effect = bench::CompileEffect(cEffect);
    const auto vertices = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
    vertices->Initialize(KZGraphicsBufferKind::Vertex, sizeof cTriangle, 12, cTriangle);
    std::vector<std::unique_ptr<Triangle>> triangles;
    // The fixed seed gives every run the same places, techniques and distances.
    KZRandom random(1);
    for (u32 i = 0; i < cCount; ++i)
        triangles.push_back(std::make_unique<Triangle>(effect, vertices, &random));

    KZRenderContext renderContext;
    KZScreenSegment segment(0);
    segment.SetViewport({});
    segment.mpRenderContext = &renderContext;
    KZRenderPass pass(KZPass::SolidGeometry);
    pass.mRendersToBackBuffer = true;

    const auto file = [&](u32 first, u32 count) {
        for (u32 i = first; i < first + count; ++i)
            triangles[i]->SubmitTo(&pass);
    };
    const auto endFrame = [&] {
        pass.ResetBuckets();
        // The XOR switches the index between 0 and 1. drawThroughPass files before this switch and
        // renders after it, so Render has to follow endFrame.
        gRenderBufferIndex ^= 1;
    };
    const auto drawThroughPass = [&] {
        file(0, cCount);
        endFrame();
        pass.Render(context, &segment);
        // Waits until GL has done all the drawing, so that it counts in this turn and not in a
        // later one.
        glFinish();
    };
    const auto drawList = [&] {
        // The lists are made anew in each turn, as filling them is the counterpart of filing into
        // the pass.
        std::vector<std::pair<f32, const Triangle*>> lists[cTechniques];
        for (const auto& triangle : triangles)
            lists[triangle->mTechnique].emplace_back(triangle->mDistance, triangle.get());
        context->SetRenderTargetSet(nullptr);
        const KZViewport whole;
        context->SetViewport(&whole);
        for (u32 technique = 0; technique < cTechniques; ++technique) {
            // Pairs compare by distance first, and by pointer where the distances are equal.
            std::sort(lists[technique].begin(), lists[technique].end());
            effect->BeginTechnique(context, static_cast<i32>(technique));
            for (const auto& [distance, triangle] : lists[technique]) {
                // The pass is given the bundle as mItemParameters; here it has to be applied by
                // hand before each draw.
                triangle->mParameters.Apply(context, effect);
                triangle->Draw(context);
            }
            effect->EndTechnique(context);
        }
        glFinish();
    };
    bench::Ratio("20,000 things through a render pass, to a sorted loop", 3.0, drawList, drawThroughPass);

    // A thing costs the same among many.
    const auto fileFrames = [&](u32 count) {
        // Either way 200,000 things are filed: in 50 frames of 4,000 or in 10 frames of 20,000.
        // The modulo starts the triangles over, and count has to divide cCount, or file would run
        // past their end.
        for (u32 i = 0; i < 10 * cCount; i += count) {
            file(i % cCount, count);
            endFrame();
        }
    };
    bench::Ratio(
        "filing 20,000 things in one frame, to five", 1.5, [&] { fileFrames(cCount / 5); },
        [&] { fileFrames(cCount); });
}
