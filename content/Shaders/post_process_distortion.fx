/* effect
{
    "samplers": { "gSamplerBase": { "address": "Clamp" }, "gSamplerDistortion": { "address": "Clamp" } },
    "techniques": [
        { "name": "RenderDistortion", "vertex": "QuadVertex", "pixel": "BentPixel", "layout": "PosUV",
          "states": { "Cull": "None", "DepthTest": false, "DepthWrite": false } }
    ]
}
*/
#include "globals.hlsl"

// Distorts the picture by the offsets that particles have drawn into the distortion target. The bloom effect does this
// too, so this one is only for pictures that do not pass through bloom.

TEXTURE_2D(gSamplerBase, 0)
TEXTURE_2D(gSamplerDistortion, 1)

cbuffer DistortionConstants : register(b2) {
    float gDistortionScale;
};

float4 BentPixel(QuadVaryings v) : SV_Target0 {
    float2 offset = ToOffset(SAMPLE_LEVEL(gSamplerDistortion, v.uv, 0).rg);
    return SAMPLE_LEVEL(gSamplerBase, v.uv + offset * gDistortionScale, 0);
}
