/* effect
{
    "samplers": {
        "gSamplerDepth": { "filter": "Point", "address": "Clamp" },
        "gSamplerSky": { "u": "Wrap", "v": "Clamp" }
    },
    "states": {
        "Fog": { "Cull": "None", "DepthTest": false, "DepthWrite": false, "Blend": true,
                 "SourceFactor": "SourceAlpha", "TargetFactor": "InverseSourceAlpha" }
    },
    "techniques": [
        { "name": "Fog", "vertex": "QuadVertex", "pixel": "FogPixel", "layout": "PosUV", "states": "Fog" },
        { "name": "DistanceFog", "vertex": "QuadVertex", "pixel": "DistanceFogPixel", "layout": "PosUV", "states": "Fog" }
    ]
}
*/
#include "globals.hlsl"
#include "sky.hlsl"

TEXTURE_2D(gSamplerDepth, 0)

cbuffer FogConstants : register(b2) {
    float4 kFogColor;
    float kFogBaseZ;
    float kHeightFalloff;
    float kFogDensity;
    float2 kFogDistances; // near and far, as values of the depth buffer
    float2 kFogIntensities;
};

float4 DistanceFogPixel(QuadVaryings v) : SV_Target0 {
    float depth = SAMPLE_LEVEL(gSamplerDepth, v.uv, 0).r;
    float far = saturate((depth - kFogDistances.x) / max(kFogDistances.y - kFogDistances.x, 0.000001));
    float amount = lerp(kFogIntensities.x, kFogIntensities.y, far) * kFogColor.a;
    return float4(kFogColor.rgb, depth < 1 ? saturate(amount) : 0);
}

// Ground fog is densest at its base and thins out upwards. In the distance, it takes on the colour of the sky.

float4 FogPixel(QuadVaryings v) : SV_Target0 {
    float depth = SAMPLE_LEVEL(gSamplerDepth, v.uv, 0).r;
    float3 ray = GetWorldPosition(v.screen, depth) - gCameraPosition;
    float distance = length(ray);
    // Integrates the density along the ray. It falls exponentially with the height above the base.
    float atEye = exp(-max(gCameraPosition.z - kFogBaseZ, 0) * kHeightFalloff);
    float fall = ray.z * kHeightFalloff;
    float mean = abs(fall) > 0.001 ? (1 - exp(-clamp(fall, -60, 60))) / fall : 1;
    float amount = 1 - exp(-kFogDensity * distance * atEye * mean);
    float far = saturate(distance / 6000);
    float3 sky = GetSky(float3(ray.xy, 0) / distance);
    float3 color = lerp(kFogColor.rgb, sky, any(sky > 0) ? far * 0.6 : 0);
    return float4(color, saturate(amount) * kFogColor.a * (depth < 1 ? 1 : 0));
}
