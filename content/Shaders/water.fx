/* effect
{
    "samplers": {
        "gSamplerDepth": { "filter": "Point", "address": "Clamp" },
        "gSamplerSky": { "u": "Wrap", "v": "Clamp" },
        "gSamplerObjectShadows": { "address": "Clamp" }
    },
    "techniques": [
        { "name": "Water", "vertex": "WaterVertex", "pixel": "WaterPixel", "layout": "Pos",
          "states": { "Cull": "None", "DepthComparison": "LessEqual", "Blend": true, "SourceFactor": "SourceAlpha",
                      "TargetFactor": "InverseSourceAlpha" } }
    ]
}
*/
#include "sunlight.hlsl"
#include "sky.hlsl"

TEXTURE_2D(gSamplerDepth, 0)
TEXTURE_2D(NormalMapSamplerA, 1)
TEXTURE_2D(NormalMapSamplerB, 2)

cbuffer WaterConstants : register(b3) {
    float4 gWaterScaleOffsetA; // offset in x and y, scale in z
    float4 gWaterScaleOffsetB;
    float4 gLightColor;
    float3 gLightDirection;
    float gLightIntensity;
    float gGlobalTime;
    bool gHasDepth; // false in forward shading
    bool gHasShadows;
};

struct Varyings {
    float4 position : SV_Position;
    float4 clip : TEXCOORD0;
    float3 world : TEXCOORD1;
};

Varyings WaterVertex(float3 position : POSITION) {
    Varyings v;
    v.world = float3(gWaterCoords.xy + position.xy * gWaterCoords.w, gWaterCoords.z);
    v.position = mul(float4(v.world, 1), gCameraViewProjectionMatrix);
    v.clip = v.position;
    return v;
}

float4 WaterPixel(Varyings v) : SV_Target0 {
    float2 slope = SAMPLE(NormalMapSamplerA, v.world.xy * gWaterScaleOffsetA.z + gWaterScaleOffsetA.xy).xy +
                   SAMPLE(NormalMapSamplerB, v.world.xy * gWaterScaleOffsetB.z + gWaterScaleOffsetB.xy).xy - 1;
    float3 normal = normalize(float3(slope * 0.35, 1));
    float3 view = normalize(gCameraPosition - v.world);
    float3 mirrored = reflect(-view, normal);
    float3 ground = GetWorldPosition(v.clip.xy / v.clip.w, gSamplerDepth.Load(int3(v.position.xy, 0)).r);
    float depth = gHasDepth ? length(ground - v.world) : 50;

    float visibility = gHasShadows ? GetSunVisibility(v.world) : 1;
    float3 sun = gLightColor.rgb * (gLightIntensity * visibility);
    float mirror = 0.03 + 0.97 * pow(1 - saturate(dot(normal, view)), 5);
    float3 deep = gWaterSurfaceColor.rgb * (GetAmbientLight(normal) + sun * saturate(-gLightDirection.z)) *
                  exp(-gWaterRayleighScatterCoeffs.rgb);
    float3 color = lerp(deep, GetSky(mirrored), mirror) +
                   sun * (pow(saturate(dot(mirrored, -gLightDirection)), 400) * 4);
    float seenThrough = exp(-depth * gWaterMieScatterCoeff);
    // This makes ripples visible even from above. A line of foam marks the shore.
    color *= 1 + (slope.x + slope.y) * 0.45;
    float foam = 1 - smoothstep(1.5, 3.5, depth + slope.x * 5);
    color = lerp(color, GetAmbientLight(normal) + sun * saturate(-gLightDirection.z), foam);
    return float4(color, saturate(max(1 - seenThrough * 0.62, mirror)) * saturate(depth * 2));
}
