/* effect
{
    "samplers": { "gSamplerBase": { "address": "Clamp" }, "gSamplerLUT": { "address": "Clamp" } },
    "techniques": [
        { "name": "RenderLUT", "vertex": "QuadVertex", "pixel": "GradedPixel", "layout": "PosUV",
          "states": { "Cull": "None", "DepthTest": false, "DepthWrite": false } }
    ]
}
*/
#include "globals.hlsl"

TEXTURE_2D(gSamplerBase, 0)
Texture3D gSamplerLUT : register(t1);
SamplerState gSamplerLUTState : register(s1);

cbuffer LUTConstants : register(b2) {
    float3 gLUTScale;
    float3 gLUTOffset;
};

float4 GradedPixel(QuadVaryings v) : SV_Target0 {
    float3 color = SAMPLE_LEVEL(gSamplerBase, v.uv, 0).rgb;
    return float4(gSamplerLUT.SampleLevel(gSamplerLUTState, color * gLUTScale + gLUTOffset, 0).rgb, 1);
}
