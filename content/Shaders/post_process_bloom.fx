/* effect
{
    "samplers": {
        "gSamplerBaseLight": { "address": "Clamp" },
        "gSamplerBloom": { "address": "Clamp" },
        "gSamplerDistortion": { "address": "Clamp" }
    },
    "states": {
        "FullScreen": { "Cull": "None", "DepthTest": false, "DepthWrite": false },
        "Mixed": { "Blend": true, "SourceFactor": "SourceAlpha", "TargetFactor": "InverseSourceAlpha" }
    },
    "techniques": [
        { "name": "Final", "variants": ["BLOOM", "DISTORTION"], "vertex": "QuadVertex", "pixel": "FinalPixel",
          "layout": "PosUV", "states": "FullScreen" },
        { "name": "Highpass", "vertex": "QuadVertex", "pixel": "HighpassPixel", "layout": "PosUV", "states": "FullScreen" },
        { "name": "GaussDownsample", "vertex": "QuadVertex", "pixel": "DownsamplePixel", "layout": "PosUV", "states": "FullScreen" },
        { "name": "GaussBlur9", "vertex": "QuadVertex", "pixel": "BlurPixel", "layout": "PosUV", "states": "FullScreen" },
        { "name": "Accumulate", "vertex": "QuadVertex", "pixel": "WiderPixel", "layout": "PosUV", "states": ["FullScreen", "Mixed"] }
    ]
}
*/
#include "globals.hlsl"

TEXTURE_2D(gSamplerBaseLight, 0)
TEXTURE_2D(gSamplerBloom, 1)
TEXTURE_2D(gSamplerDistortion, 2)

cbuffer BloomConstants : register(b2) {
    float4 gGauss9Offset;
    float4 gHiResUVScaleAndBias;
    float2 gGaussDownsampleOffset;
    float gBloomThreshold;
    float gBloomScale;
    float gBloomLowScale;
    float gBloomHighScale;
    float gBloomHighBias;
    float gExposure;
    float gDistortionScale;
};

// The picture at a quarter of its width and height.
float3 Downsample(float2 uv) {
    float2 offset = gGaussDownsampleOffset;
    return (SAMPLE_LEVEL(gSamplerBloom, uv + offset, 0).rgb + SAMPLE_LEVEL(gSamplerBloom, uv - offset, 0).rgb +
            SAMPLE_LEVEL(gSamplerBloom, uv + float2(offset.x, -offset.y), 0).rgb +
            SAMPLE_LEVEL(gSamplerBloom, uv + float2(-offset.x, offset.y), 0).rgb) /
           4;
}

float4 DownsamplePixel(QuadVaryings v) : SV_Target0 {
    return float4(Downsample(v.uv), 1);
}

// Little of what is dark, much of what is bright: two straight lines that meet at the threshold.
float4 HighpassPixel(QuadVaryings v) : SV_Target0 {
    float3 light = Downsample(v.uv) * gExposure;
    if (any(isnan(light)) || any(isinf(light))) // the blur would spread one such pixel over the picture
        light = 0;
    float brightest = max(max(light.r, light.g), max(light.b, 0.0001));
    float shown = max(brightest * gBloomLowScale, brightest * gBloomHighScale + gBloomHighBias);
    return float4(light * (min(shown, 3) / brightest), 1);
}

float4 BlurPixel(QuadVaryings v) : SV_Target0 {
    float3 sum = SAMPLE_LEVEL(gSamplerBloom, v.uv, 0).rgb * 0.2042;
    for (int side = -1; side <= 1; side += 2)
        sum += SAMPLE_LEVEL(gSamplerBloom, v.uv + gGauss9Offset.zw * side, 0).rgb * 0.3081 +
               SAMPLE_LEVEL(gSamplerBloom, v.uv + gGauss9Offset.xy * side, 0).rgb * 0.0898;
    return float4(sum, 1);
}

// Of the wider level into the narrower one.
float4 WiderPixel(QuadVaryings v) : SV_Target0 {
    return float4(SAMPLE_LEVEL(gSamplerBloom, v.uv, 0).rgb, 0.5);
}

#if defined(BLOOM)
float4 FinalPixel(QuadVaryings v) : SV_Target0 {
    float2 uv = v.uv;
#if DISTORTION
    uv += ToOffset(SAMPLE_LEVEL(gSamplerDistortion, uv, 0).rg) * gDistortionScale;
#endif
    float3 light = SAMPLE_LEVEL(gSamplerBaseLight, uv, 0).rgb * gExposure;
#if BLOOM
    light += SAMPLE_LEVEL(gSamplerBloom, uv * gHiResUVScaleAndBias.xy + gHiResUVScaleAndBias.zw, 0).rgb * gBloomScale;
#endif
    return float4(ToPicture(Expose(light)), 1);
}
#endif
