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

// Averages the pixels around a pixel of the next smaller level, which has a quarter of the width and height.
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

// Keeps little of dark light and much of bright light. The brightness curve consists of two straight lines that meet at
// the threshold.
float4 HighpassPixel(QuadVaryings v) : SV_Target0 {
    float3 light = Downsample(v.uv) * gExposure;
    if (any(isnan(light)) || any(isinf(light))) // the blur would spread such a pixel over the picture
        light = 0;
    float brightest = max(max(light.r, light.g), max(light.b, 0.0001));
    float shown = max(brightest * gBloomLowScale, brightest * gBloomHighScale + gBloomHighBias);
    return float4(light * (min(shown, 3) / brightest), 1);
}

float4 BlurPixel(QuadVaryings v) : SV_Target0 {
    return float4(SAMPLE_BLURRED(gSamplerBloom, v.uv, gGauss9Offset).rgb, 1);
}

// Blends a level equally with the next larger one.
float4 WiderPixel(QuadVaryings v) : SV_Target0 {
    return float4(SAMPLE_LEVEL(gSamplerBloom, v.uv, 0).rgb, 0.5);
}

// Limits light to white, because the edge of a much brighter light would stay jagged otherwise.
float3 SampleScene(float2 uv) {
    float3 light = SAMPLE_LEVEL(gSamplerBaseLight, uv, 0).rgb * gExposure;
    return light / max(max(light.r, light.g), max(light.b, 1));
}

float GetBrightness(float3 light) {
    return sqrt(max(dot(light, float3(0.3, 0.59, 0.11)), 0));
}

// Returns the scene's light with smoothed edges. The brightness at the pixel's corners gives the direction of an edge,
// and the pixel is blurred only along it. An edge that is almost horizontal or vertical has long steps, so it gets a
// longer blur.
float3 SampleSmoothedScene(float2 uv, float2 pixel) {
    float3 middle = SAMPLE_LEVEL(gSamplerBaseLight, uv, 0).rgb * gExposure;
    float4 corners = float4(GetBrightness(SampleScene(uv + pixel * float2(-0.5, -0.5))),
                            GetBrightness(SampleScene(uv + pixel * float2(0.5, -0.5))),
                            GetBrightness(SampleScene(uv + pixel * float2(-0.5, 0.5))),
                            GetBrightness(SampleScene(uv + pixel * float2(0.5, 0.5))));
    float darkest = min(min(corners.x, corners.y), min(corners.z, corners.w));
    float brightest = max(max(corners.x, corners.y), max(corners.z, corners.w));
    if (!(brightest - darkest > max(0.04, brightest * 0.08)))
        return middle;

    float2 along = float2(dot(corners, float4(1, 1, -1, -1)), dot(corners, float4(-1, 1, -1, 1)));
    along = clamp(along / (min(abs(along.x), abs(along.y)) + 0.02), -6, 6) * pixel;
    float3 near = (SampleScene(uv - along / 6) + SampleScene(uv + along / 6)) / 2;
    float3 far = near / 2 + (SampleScene(uv - along / 2) + SampleScene(uv + along / 2)) / 4;
    // If the longer blur has reached beyond the end of the edge, use the shorter one.
    float brightness = GetBrightness(far);
    return brightness < darkest || brightness > brightest ? near : far;
}

float3 LoadScene(int2 place, int2 last) {
    return gSamplerBaseLight.Load(int3(clamp(place, 0, last), 0)).rgb;
}

// Does the same for a quarter of the cost, for computers that are too slow for bloom. It detects edges only in the
// green channel and blends in the two nearest neighbours along them.
float3 SampleQuicklySmoothedScene(float2 uv, float2 size) {
    int2 place = int2(uv * size), last = int2(size) - 1;
    float3 left = LoadScene(place - int2(1, 0), last), right = LoadScene(place + int2(1, 0), last);
    float3 above = LoadScene(place - int2(0, 1), last), below = LoadScene(place + int2(0, 1), last);
    float2 along = abs(sqrt(float2(above.g, left.g)) - sqrt(float2(below.g, right.g)));
    float contrast = along.x + along.y;
    float2 shares = along * (0.25 * saturate(contrast * 10 - 0.4) / max(contrast, 0.001));
    return (LoadScene(place, last) * (1 - 2 * (shares.x + shares.y)) + (left + right) * shares.x +
            (above + below) * shares.y) * gExposure;
}

#if defined(BLOOM)
float4 FinalPixel(QuadVaryings v) : SV_Target0 {
    float2 uv = v.uv;
#if DISTORTION
    uv += ToOffset(SAMPLE_LEVEL(gSamplerDistortion, uv, 0).rg) * gDistortionScale;
#endif
    float2 size;
    gSamplerBaseLight.GetDimensions(size.x, size.y);
#if !BLOOM
    float3 light = SampleQuicklySmoothedScene(uv, size);
#else
    float3 light = SampleSmoothedScene(uv, 1 / size);
    light += SAMPLE_LEVEL(gSamplerBloom, uv * gHiResUVScaleAndBias.xy + gHiResUVScaleAndBias.zw, 0).rgb * gBloomScale;
#endif
    return float4(ToPicture(Expose(light)), 1);
}
#endif
