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

// The picture bent by what the distorting particles have left, where a half means no change. Bloom does the same
// on its way; this is for pictures without it.

TEXTURE_2D(gSamplerBase, 0)
TEXTURE_2D(gSamplerDistortion, 1)

cbuffer DistortionConstants : register(b2) {
    float gDistortionScale;
};

float4 BentPixel(QuadVaryings v) : SV_Target0 {
    float2 offset = ToOffset(SAMPLE_LEVEL(gSamplerDistortion, v.uv, 0).rg);
    return SAMPLE_LEVEL(gSamplerBase, v.uv + offset * gDistortionScale, 0);
}
