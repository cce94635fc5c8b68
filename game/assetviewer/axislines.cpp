/*
 * Draws three lines from the origin with a drawable that the first Draw creates and later calls
 * reuse. Release gives it up, and a later Draw makes a new one.
 */
#include "game/assetviewer/axislines.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"

void AxisLines::Draw() {
    constexpr f32 cLength = 1000.0f;
    if (!gpGraphicsManager->GetEffect(KZStandardEffect::DebugPrimitive))
        return;
    if (!mDebugLines) {
        mDebugLines = KZCreate<KZDebugPrimitiveDrawable>();
        mDebugLines->SetDepthTest(false);
    }
    if (!mDebugLines->BeginLines(cWorldSpace))
        return;
    // The unit axis doubles as the colour: (1, 0, 0) gives red.
    for (const KZVector3& axis : {KZVector3::cUnitX, KZVector3::cUnitY, KZVector3::cUnitZ})
        mDebugLines->AddLine(KZVector3::cZero, axis * cLength, {axis.x, axis.y, axis.z, 1.0f});
    mDebugLines->EndLines();
    mDebugLines->Submit();
}

void AxisLines::Release() {
    gpObjectManager->AddToDeleteList(std::exchange(mDebugLines, nullptr));
}
