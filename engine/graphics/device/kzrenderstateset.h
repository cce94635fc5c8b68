#pragma once

// The blend, depth, fill and cull states of an effect pass. There are 39 states of one byte each. Effect
// files refer to them by number, so their order must not change.

#include "engine/utilities/kztypes.h"
#include "engine/graphics/device/kzrefcounted.h"
#include "host/graphics/resources.h"

enum class KZRenderState : u8 {
    IndependentBlend = 0, // targets 1 to 3 use their own blend states
    Target0 = 1,          // the first of a target's eight states, in the order of KZTargetState
    Target1 = 9,
    Target2 = 17,
    Target3 = 25,
    DepthTest = 33,
    DepthWrite = 34,
    DepthComparison = 35, // a host::graphics::Comparison
    SolidFill = 36,
    Cull = 37, // a host::graphics::Cull
    ClampDepth = 38,
};
constexpr u32 cRenderStateCount = 39;

// These are offsets from Target0 to Target3.
enum class KZTargetState : u8 {
    BlendEnabled = 0,
    SourceFactor = 1, // factors are host::graphics::Blend, operations host::graphics::BlendOperation
    TargetFactor = 2,
    Operation = 3,
    SourceAlphaFactor = 4,
    TargetAlphaFactor = 5,
    AlphaOperation = 6,
    WriteMask = 7, // one bit each for red, green, blue and alpha
};
constexpr u32 cTargetStateCount = 8;

class KZRenderStateSet : public KZRefCounted {
public:
    KZRenderStateSet();

    // Asserts and does nothing if the index is 39 or more.
    void Set(u32 state, u8 value);
    u8 Get(u32 state) const { return mStates[state]; }
    bool IsSet(u32 state) const { return mIsSet[state]; }

    // These decode the states. Invalid codes are replaced with defaults.
    host::graphics::BlendState GetBlend() const;
    host::graphics::DepthStencilState GetDepthStencil() const;
    host::graphics::RasterizerState GetRasterizer() const;

    // The device's shared state objects. They are null until the set has been registered with the device.
    host::graphics::BlendStateRef mBlend;
    host::graphics::DepthStencilStateRef mDepthStencil;
    host::graphics::RasterizerStateRef mRasterizer;

private:
    u8 mStates[cRenderStateCount];
    bool mIsSet[cRenderStateCount] = {};
};
