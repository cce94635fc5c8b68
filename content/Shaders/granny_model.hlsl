// Vertex shaders and materials of models. All render modes share them.

#include "globals.hlsl"
#include "gbuffer.hlsl"

// The values that differ between the copies of a model. They have their own buffer because they change with each draw,
// and pixel shaders do not read it.
cbuffer ModelCopy : register(b3) {
    row_major float4x4 gWorldMatrix;
    float gGlobalTime;
};

cbuffer ModelConstants : register(b5) {
    float gAlphaRefDiffuse;
    float gAlphaRefDepth;
    float gAlphaRefShadows;
};

cbuffer ModelBones : register(b6) {
    row_major float4x4 gBoneMatrices[40];
};

TEXTURE_2D(gSamplerDiffuse, 0)
TEXTURE_2D(gSamplerNormalRoughness, 1) // normal in red and green, roughness in blue, glow in alpha
TEXTURE_2D(gSamplerControlMask, 2)     // the shine is in red
TEXTURE_2D(gSamplerGlowLookup, 3)      // the glow colours, from faint to bright

struct ModelVaryings {
    float4 position : SV_Position;
    float2 uv : TEXCOORD0;
    float3 normal : TEXCOORD1;
    float3 tangent : TEXCOORD2;
    float3 binormal : TEXCOORD3;
    float3 world : TEXCOORD4;
};

ModelVaryings MakeModelVaryings(float3 position, float3 normal, float3 tangent, float3 binormal, float2 uv,
                                float4x4 world) {
    ModelVaryings v;
    float4 place = mul(float4(position, 1), world);
    v.position = mul(place, gCameraViewProjectionMatrix);
    v.uv = uv;
    v.normal = mul(normal, (float3x3)world);
    v.tangent = mul(tangent, (float3x3)world);
    v.binormal = mul(binormal, (float3x3)world);
    v.world = place.xyz;
    return v;
}

ModelVaryings RigidVertex(float3 position : POSITION, float3 normal : NORMAL, float3 tangent : TANGENT,
                          float3 binormal : BINORMAL, float2 uv : TEXCOORD0) {
    return MakeModelVaryings(position, normal, tangent, binormal, uv, gWorldMatrix);
}

// The instance stream holds the rows of each world matrix.
ModelVaryings InstancedVertex(float3 position : POSITION, float3 normal : NORMAL, float3 tangent : TANGENT,
                              float3 binormal : BINORMAL, float2 uv : TEXCOORD0, float4 row0 : COLOR0,
                              float4 row1 : COLOR1, float4 row2 : COLOR2, float4 row3 : COLOR3) {
    return MakeModelVaryings(position, normal, tangent, binormal, uv, float4x4(row0, row1, row2, row3));
}

// The bone matrices include the world matrix.
ModelVaryings SkinnedVertex(float3 position : POSITION, float4 weights : BLENDWEIGHT, uint4 bones : BLENDINDICES,
                            float3 normal : NORMAL, float3 tangent : TANGENT, float3 binormal : BINORMAL,
                            float2 uv : TEXCOORD0) {
    // Most vertices have a single bone. Stopping at the last weight saves software renderers much time.
    float4x4 world = 0;
    [loop] do {
        world += gBoneMatrices[bones.x] * weights.x;
        bones = bones.yzwx;
        weights = float4(weights.yzw, 0);
    } while (any(weights > 0));
    return MakeModelVaryings(position, normal, tangent, binormal, uv, world);
}

// The technique's variant defines MATERIAL as one of these. It tells which textures the material has.
#if defined(MATERIAL)
#define Plain 0
#define NormalMapped 1
#define NormalMappedGlowSimple 2
#define NormalMappedGlowLookup 3

Surface GetModelSurface(ModelVaryings v) {
    float4 diffuse = SAMPLE(gSamplerDiffuse, v.uv);
    clip(diffuse.a - gAlphaRefDiffuse);
    Surface surface;
    surface.albedo = ToLinear(diffuse.rgb);
    surface.normal = normalize(v.normal);
    surface.roughness = 0.8;
    surface.glow = 0;
    surface.shine = SAMPLE(gSamplerControlMask, v.uv).r;
#if MATERIAL != Plain
    float4 bend = SAMPLE(gSamplerNormalRoughness, v.uv);
    float2 slope = bend.xy * 2 - 1;
    surface.normal = normalize(v.tangent * slope.x + v.binormal * slope.y + v.normal * sqrt(saturate(1 - dot(slope, slope))));
    surface.roughness = bend.z;
#if MATERIAL == NormalMappedGlowSimple
    surface.glow = surface.albedo * (bend.a * cMostGlow);
#elif MATERIAL == NormalMappedGlowLookup
    surface.glow = ToLinear(SAMPLE(gSamplerGlowLookup, float2(bend.a, 0.5)).rgb) * (bend.a * cMostGlow);
#endif
#endif
    return surface;
}
#endif
