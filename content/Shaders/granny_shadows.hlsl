// Draws models into the shadow map, and blurs the map.

#include "sunlight.hlsl"

TEXTURE_2D(gSamplerShadow, 4)

cbuffer ShadowBlurConstants : register(b7) {
    float4 gGauss9Offset;
    float4 gSeenUVScaleAndBias; // maps the quad to the visible part of the shadow map
};

float4 ShadowPixel(ModelVaryings v) : SV_Target0 {
    clip(SAMPLE(gSamplerDiffuse, v.uv).a - gAlphaRefShadows);
    return float4(GetShadowMoments(v.position.z), 0, 1);
}

float4 ShadowBlurPixel(QuadVaryings v) : SV_Target0 {
    float2 uv = v.uv * gSeenUVScaleAndBias.xy + gSeenUVScaleAndBias.zw;
    return SAMPLE_BLURRED(gSamplerShadow, uv, gGauss9Offset);
}
