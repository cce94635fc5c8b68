// The ground: a height for each cell, and up to five layers of texture that a blend texture mixes.

#include "sunlight.hlsl"

TEXTURE_2D(gSamplerLayer0, 0)
TEXTURE_2D(gSamplerLayer1, 1)
TEXTURE_2D(gSamplerLayer2, 2)
TEXTURE_2D(gSamplerLayer3, 3)
TEXTURE_2D(gSamplerLayer4, 4)
TEXTURE_2D(gSamplerNormalLayer0, 5)
TEXTURE_2D(gSamplerNormalLayer1, 6)
TEXTURE_2D(gSamplerNormalLayer2, 7)
TEXTURE_2D(gSamplerNormalLayer3, 8)
TEXTURE_2D(gSamplerNormalLayer4, 9)
TEXTURE_2D(gSamplerBlend, 10) // the share of the layers 1 to 4; layer 0 has the rest

cbuffer TerrainConstants : register(b3) {
    row_major float4x4 gTerrainWorldMatrix;
    float4 gTerrainSkirtParams;
    float4 gTerrainLODParameters; // for each coarser level: where it takes over, and how long the morph before is
    float4 gLayer0Parameters;     // how often the texture repeats over the terrain, in x
    float4 gLayer1Parameters;
    float4 gLayer2Parameters;
    float4 gLayer3Parameters;
    float4 gLayer4Parameters;
    float2 gTerrainSize;
    float gFeatherContrast;
    float gMaxLightResolution;
};

struct TerrainVaryings {
    float4 position : SV_Position;
    float2 uv : TEXCOORD0;
    float3 normal : TEXCOORD1;
    float3 world : TEXCOORD2;
};

// x is in red and green, y in blue and alpha: each as a whole part and a fraction.
float3 UnpackNormal(float4 color) {
    float2 slope = (color.rb + color.ga / 255) * 2 - 1;
    return float3(slope, sqrt(saturate(1 - dot(slope, slope))));
}

// The place holds u, v and the height; the morphs lead to the heights of the two coarser levels.
TerrainVaryings TerrainVertex(float3 place : POSITION, float2 morphs : TEXCOORD0, float4 normal : COLOR0,
                              float4 coarseNormal : COLOR1) {
    TerrainVaryings v;
    float3 position = float3((place.xy - 0.5) * gTerrainSize, place.z);
    float distance = length(mul(float4(position, 1), gTerrainWorldMatrix).xyz - gCameraPosition);
    // A morph must be complete at the distance at which the patch changes its level.
    float2 levels = saturate(1 + (distance - gTerrainLODParameters.xz) / max(gTerrainLODParameters.yw, 0.001));
    position.z += lerp(morphs.x * levels.x, morphs.y, levels.y);
    float4 world = mul(float4(position, 1), gTerrainWorldMatrix);
    v.position = mul(world, gCameraViewProjectionMatrix);
    v.uv = place.xy;
    v.normal = mul(lerp(UnpackNormal(normal), UnpackNormal(coarseNormal), levels.x), (float3x3)gTerrainWorldMatrix);
    v.world = world.xyz;
    return v;
}

// Shadows are cast by the coarsest mesh, which spans hollows and would darken them. So it is lowered.
TerrainVaryings ShadowVertex(float3 place : POSITION, float2 morphs : TEXCOORD0, float4 normal : COLOR0,
                             float4 coarseNormal : COLOR1) {
    return TerrainVertex(place - float3(0, 0, 24), morphs, normal, coarseNormal);
}

#if defined(FEW_LAYERS)
// Where two layers meet, the higher contrast leaves less of a mixture.
float GetShare(float weight) {
    return pow(max(weight, 0.0001), clamp(gFeatherContrast, 1, 8));
}

Surface GetTerrainSurface(TerrainVaryings v) {
    float4 blend = SAMPLE(gSamplerBlend, v.uv);
#if FEW_LAYERS
    blend.ba = 0; // the first layer stands in for these
#endif
    float rest = saturate(1 - dot(blend, 1));
    float total = 0;
    float3 albedo = 0;
    float2 slope = 0;
#define ADD_LAYER(layer, weight) \
    { \
        float share = GetShare(weight); \
        float2 uv = v.uv * gLayer##layer##Parameters.x; \
        albedo += ToLinear(SAMPLE(gSamplerLayer##layer, uv).rgb) * share; \
        slope += (SAMPLE(gSamplerNormalLayer##layer, uv).xy * 2 - 1) * share; \
        total += share; \
    }
    ADD_LAYER(0, rest)
    ADD_LAYER(1, blend.r)
    ADD_LAYER(2, blend.g)
#if !FEW_LAYERS
    ADD_LAYER(3, blend.b)
    ADD_LAYER(4, blend.a)
#endif
    Surface surface;
    surface.albedo = albedo / total;
    surface.normal = normalize(normalize(v.normal) + float3(slope / total, 0));
    surface.roughness = 0.9;
    surface.glow = 0;
    surface.shine = 0;
    return surface;
}
#endif

float4 ShadowPixel(TerrainVaryings v) : SV_Target0 {
    return float4(GetShadowMoments(v.position.z), 0, 1);
}

float4 DebugPixel(TerrainVaryings v) : SV_Target0 {
    return float4(normalize(v.normal) * 0.5 + 0.5, 1);
}
