/*
 * Keeps render states as raw bytes and turns them into the host's blend, depth-stencil and
 * rasterizer descriptions on request. Set also records which states were given explicitly, and
 * GetBlend uses that record to choose between a target's own value and the first target's. Codes
 * are stored unchecked and go through Decode when they are read.
 */
#include "engine/graphics/device/kzrenderstateset.h"

#include <algorithm>

using namespace host::graphics;

static constexpr u32 GetIndex(KZRenderState state) {
    return static_cast<u32>(state);
}

KZRenderStateSet::KZRenderStateSet() {
    // The class gives mStates no initialiser, so this fill is what defines the states that are not
    // assigned below.
    std::ranges::fill(mStates, u8{0});
    // The defaults bypass Set so that mIsSet stays false. Otherwise targets 1 to 3 would never
    // inherit from the first target.
    for (u32 target = 0; target < cMaxTargets; ++target) {
        u8* states = mStates + GetIndex(KZRenderState::Target0) + target * cTargetStateCount;
        states[static_cast<u32>(KZTargetState::SourceFactor)] = static_cast<u8>(Blend::One);
        states[static_cast<u32>(KZTargetState::SourceAlphaFactor)] = static_cast<u8>(Blend::One);
        states[static_cast<u32>(KZTargetState::WriteMask)] = 15;
    }
    mStates[GetIndex(KZRenderState::DepthTest)] = 1;
    mStates[GetIndex(KZRenderState::DepthWrite)] = 1;
    mStates[GetIndex(KZRenderState::DepthComparison)] = static_cast<u8>(Comparison::Less);
    mStates[GetIndex(KZRenderState::SolidFill)] = 1;
    mStates[GetIndex(KZRenderState::Cull)] = static_cast<u8>(Cull::Back);
}

// This changes the stored bytes but not mBlend, mDepthStencil or mRasterizer, so set the states
// before those objects are made.
void KZRenderStateSet::Set(u32 state, u8 value) {
    if (!KZ_ASSERT(state < cRenderStateCount, "Invalid render state: %d!", state))
        return;
    mStates[state] = value;
    mIsSet[state] = true;
}

// Returns the enumerator for a code, or the first enumerator if the code is invalid.
template <class Value>
static Value Decode(u8 code, Value last, const char* format) {
    if (code <= static_cast<u8>(last))
        return static_cast<Value>(code);
    char text[64];
    std::snprintf(text, sizeof text, format, code);
    KZ_FAIL("%s", text);
    return static_cast<Value>(0);
}

BlendState KZRenderStateSet::GetBlend() const {
    const auto getFactor = [](u8 code) {
        return Decode(code, Blend::InverseTargetColor, "Unsupported blend: %d!");
    };
    const auto getOperation = [](u8 code) {
        return Decode(code, BlendOperation::Max, "Unsupported blend op: %d!");
    };
    const bool isIndependent = mStates[GetIndex(KZRenderState::IndependentBlend)] != 0;
    constexpr u32 cFirst = GetIndex(KZRenderState::Target0);
    BlendState blend;
    for (u32 i = 0; i < cMaxTargets; ++i) {
        // Without independent blending, all four targets read the first target's block.
        const u32 own = cFirst + (isIndependent ? i : 0) * cTargetStateCount;
        // A target uses the first target's factors and operations unless it sets its own.
        const auto getOwn = [&](KZTargetState state) {
            // With independent blending, target 1 starts at 1 + 8 = 9, so its source factor is
            // state 10. If state 10 was never set, state 2 is used.
            const u32 offset = static_cast<u32>(state);
            return mStates[mIsSet[own + offset] ? own + offset : cFirst + offset];
        };
        TargetBlend& target = blend.targets[i];
        // The enable flag and the write mask are not inherited, so an independent target that sets
        // neither has blending off and writes all channels.
        target.isEnabled = mStates[own + static_cast<u32>(KZTargetState::BlendEnabled)] != 0;
        target.source = getFactor(getOwn(KZTargetState::SourceFactor));
        target.target = getFactor(getOwn(KZTargetState::TargetFactor));
        target.operation = getOperation(getOwn(KZTargetState::Operation));
        target.sourceAlpha = getFactor(getOwn(KZTargetState::SourceAlphaFactor));
        target.targetAlpha = getFactor(getOwn(KZTargetState::TargetAlphaFactor));
        target.operationAlpha = getOperation(getOwn(KZTargetState::AlphaOperation));
        target.writeMask = mStates[own + static_cast<u32>(KZTargetState::WriteMask)] & 15;
    }
    return blend;
}

DepthStencilState KZRenderStateSet::GetDepthStencil() const {
    return {mStates[GetIndex(KZRenderState::DepthTest)] != 0,
            mStates[GetIndex(KZRenderState::DepthWrite)] != 0,
            Decode(mStates[GetIndex(KZRenderState::DepthComparison)], Comparison::LessEqual,
                   "Unsupported comparison func: %d!")};
}

RasterizerState KZRenderStateSet::GetRasterizer() const {
    // The first member is the inverse of SolidFill, so the default of 1 yields false.
    return {mStates[GetIndex(KZRenderState::SolidFill)] == 0,
            Decode(mStates[GetIndex(KZRenderState::Cull)], Cull::Back, "Unsupported cull mode: %d!"),
            mStates[GetIndex(KZRenderState::ClampDepth)] != 0};
}
