#pragma once

// The blending, depth, fill and culling that an effect pass draws with: 39 states of one byte. Effect files
// name them by their number, so the order is fixed.

#include "engine/utilities/kztypes.h"
#include "engine/graphics/device/kzrefcounted.h"
#include "host/graphics/resources.h"

enum class KZRenderState : u8 {
    IndependentBlend = 0, // targets 1 to 3 blend by their own states
    Target0 = 1,          // the first of a target's eight states, in the order of KZTargetState
    Target1 = 9,
    Target2 = 17,
    Target3 = 25,
    DepthTest = 33,
    DepthWrite = 34,
    DepthComparison = 35, // a host::graphics::Comparison
    SolidFill = 36,
    Cull = 37, // a host::graphics::Cull
    Reserved = 38,
};
constexpr u32 cRenderStateCount = 39;

// Added to Target0 to Target3.
enum class KZTargetState : u8 {
    BlendEnabled = 0,
    SourceFactor = 1, // factors are host::graphics::Blend, operations host::graphics::BlendOperation
    TargetFactor = 2,
    Operation = 3,
    SourceAlphaFactor = 4,
    TargetAlphaFactor = 5,
    AlphaOperation = 6,
    WriteMask = 7, // bits red, green, blue, alpha
};
constexpr u32 cTargetStateCount = 8;

class KZRenderStateSet : public KZRefCounted {
public:
    KZRenderStateSet();

    // Ignores an index of 39 or more after an assertion.
    void Set(u32 state, u8 value);
    u8 Get(u32 state) const { return mStates[state]; }
    bool IsSet(u32 state) const { return mIsSet[state]; }

    // What the states mean, codes out of range replaced.
    host::graphics::BlendState GetBlend() const;
    host::graphics::DepthStencilState GetDepthStencil() const;
    host::graphics::RasterizerState GetRasterizer() const;

    // The device's shared state objects; null until the device has realised the set.
    host::graphics::BlendStateRef mBlend;
    host::graphics::DepthStencilStateRef mDepthStencil;
    host::graphics::RasterizerStateRef mRasterizer;

private:
    u8 mStates[cRenderStateCount];
    bool mIsSet[cRenderStateCount] = {};
};
