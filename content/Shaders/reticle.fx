/* effect
{
    "samplers": {
        "gSamplerDepth": { "filter": "Point", "address": "Clamp" },
        "gSamplerBase1": { "address": "Clamp" },
        "gSamplerBase2": { "address": "Clamp" }
    },
    "states": {
        "Projected": { "Cull": "Front", "DepthTest": false, "DepthWrite": false, "Blend": true,
                       "SourceFactor": "SourceAlpha", "TargetFactor": "InverseSourceAlpha" }
    },
    "techniques": [
        { "name": "RenderReticle", "vertex": "BoxVertex", "pixel": "ReticlePixel", "layout": "Pos", "states": "Projected" },
        { "name": "RenderReticleDepthProjected", "vertex": "BoxVertex", "pixel": "ProjectedPixel", "layout": "Pos", "states": "Projected" }
    ]
}
*/
#include "globals.hlsl"

// Projects two rotating pictures from above onto the ground inside a cylinder. What rises above the ground neither hides
// them nor bends them.

TEXTURE_2D(gSamplerDepth, 0)
TEXTURE_2D(gSamplerBase1, 1)
TEXTURE_2D(gSamplerBase2, 2)

cbuffer ReticleConstants : register(b2) {
    float3 gReticlePosition;
    float gReticleRadius;
    float3 gCameraViewDir;
    float gReticleHeight;
    float2 gLayerAlphas; // 0 if the layer has no texture
    float gReticleDist;
    float gRotationAngle1;
    float gRotationAngle2;
    float gReticleFadeStartHeightRatio;
    bool gHasDepth; // false in forward shading
    bool gIsLocal; // the other player's reticle has two gaps
};

struct Varyings {
    float4 position : SV_Position;
    float4 clip : TEXCOORD0;
};

Varyings BoxVertex(float3 position : POSITION) {
    Varyings v;
    v.position = mul(float4(gReticlePosition + position * float3(gReticleRadius, gReticleRadius, gReticleHeight), 1),
                     gCameraViewProjectionMatrix);
    v.clip = v.position;
    return v;
}

float2 Turn(float2 place, float angle) {
    float s = sin(angle);
    float c = cos(angle);
    return float2(c * place.x - s * place.y, s * place.x + c * place.y) * float2(0.5, -0.5) + 0.5;
}

float4 GetPicture(float3 place) {
    float4 first = SAMPLE_LEVEL(gSamplerBase1, Turn(place.xy, gRotationAngle1), 0);
    float4 second = SAMPLE_LEVEL(gSamplerBase2, Turn(place.xy, gRotationAngle2), 0);
    first.a *= gLayerAlphas.x;
    second.a *= gLayerAlphas.y;
    float4 color = lerp(first, second, second.a / max(first.a * (1 - second.a) + second.a, 0.0001));
    float radius = length(place.xy);
    bool isGap = !gIsLocal && radius > 0.5 && abs(place.y) < 0.5 * radius;
    color.a = radius < 1 && !isGap ? max(first.a, second.a) : 0;
    return float4(ToLinear(color.rgb), color.a);
}

// These return the pixel's position relative to the cylinder, whose radius and half height are 1. The first assumes level
// ground.
float3 GetLevelPlace(Varyings v) {
    float3 ray = GetWorldPosition(v.clip.xy / v.clip.w, 0.5) - gCameraPosition;
    float3 world = gCameraPosition + ray * ((gReticlePosition.z - gCameraPosition.z) / ray.z);
    return (world - gReticlePosition) / float3(gReticleRadius, gReticleRadius, gReticleHeight);
}

float3 GetPlace(Varyings v) {
    if (!gHasDepth)
        return GetLevelPlace(v);
    float3 world = GetWorldPosition(v.clip.xy / v.clip.w, gSamplerDepth.Load(int3(v.position.xy, 0)).r);
    return (world - gReticlePosition) / float3(gReticleRadius, gReticleRadius, gReticleHeight);
}

float4 ReticlePixel(Varyings v) : SV_Target0 {
    float3 place = GetPlace(v);
    return GetPicture(lerp(place, GetLevelPlace(v), smoothstep(gReticleFadeStartHeightRatio, 1, abs(place.z))));
}

float4 ProjectedPixel(Varyings v) : SV_Target0 {
    float3 place = GetPlace(v);
    float4 color = GetPicture(place);
    color.a *= abs(place.z) < 1 ? 1 : 0;
    return color;
}
