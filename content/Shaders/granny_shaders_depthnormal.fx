/* effect
{
    "samplers": { "gSamplerShadow": { "address": "Clamp" }, "gSamplerLight": { "filter": "Point" } },
    "states": {
        "Solid": { "Cull": "Front" },
        "Shadow": { "Cull": "Front", "ClampDepth": true },
        "Again": { "DepthComparison": "LessEqual", "DepthWrite": false },
        "Over": { "DepthComparison": "LessEqual", "DepthWrite": false },
        "Blended": { "Blend": true, "SourceFactor": "SourceAlpha", "TargetFactor": "InverseSourceAlpha" },
        "FullScreen": { "Cull": "None", "DepthTest": false, "DepthWrite": false }
    },
    "techniques": [
        { "name": "DepthNormal_Rigid", "vertex": "RigidVertex", "pixel": "NormalPixel", "layout": "GrannyPngbt33332",
          "states": "Solid", "variants": [{ "MATERIAL": ["Plain", "NormalMapped", "NormalMappedGlowSimple", "NormalMappedGlowLookup"] }] },
        { "name": "DepthNormal_Skinned", "vertex": "SkinnedVertex", "pixel": "NormalPixel", "layout": "GrannyPwngbt343332",
          "states": "Solid", "variants": [{ "MATERIAL": ["Plain", "NormalMapped", "NormalMappedGlowSimple", "NormalMappedGlowLookup"] }] },
        { "name": "DepthNormal_Instanced", "vertex": "InstancedVertex", "pixel": "NormalPixel", "layout": "InstancedGrannyPngbt33332",
          "states": "Solid", "variants": [{ "MATERIAL": ["Plain", "NormalMapped", "NormalMappedGlowSimple", "NormalMappedGlowLookup"] }] },

        { "name": "LightPrepassFinal_Rigid", "vertex": "RigidVertex", "pixel": "FinalPixel", "layout": "GrannyPngbt33332",
          "states": ["Solid", "Again"], "variants": [{ "MATERIAL": ["Plain", "NormalMapped", "NormalMappedGlowSimple", "NormalMappedGlowLookup"] }] },
        { "name": "LightPrepassFinal_Skinned", "vertex": "SkinnedVertex", "pixel": "FinalPixel", "layout": "GrannyPwngbt343332",
          "states": ["Solid", "Again"], "variants": [{ "MATERIAL": ["Plain", "NormalMapped", "NormalMappedGlowSimple", "NormalMappedGlowLookup"] }] },
        { "name": "LightPrepassFinal_Instanced", "vertex": "InstancedVertex", "pixel": "FinalPixel", "layout": "InstancedGrannyPngbt33332",
          "states": ["Solid", "Again"], "variants": [{ "MATERIAL": ["Plain", "NormalMapped", "NormalMappedGlowSimple", "NormalMappedGlowLookup"] }] },

        { "name": "ObjectShadows_Rigid", "vertex": "RigidVertex", "pixel": "ShadowPixel", "layout": "GrannyPngbt33332",
          "states": "Shadow" },
        { "name": "ObjectShadows_Skinned", "vertex": "SkinnedVertex", "pixel": "ShadowPixel", "layout": "GrannyPwngbt343332",
          "states": "Shadow" },
        { "name": "ObjectShadows_Instanced", "vertex": "InstancedVertex", "pixel": "ShadowPixel", "layout": "InstancedGrannyPngbt33332",
          "states": "Shadow" },

        { "name": "Translucent_Rigid", "vertex": "MarkVertex", "pixel": "MarkPixel", "layout": "PosUVNormal",
          "states": [{ "Cull": "None" }, "Over", "Blended"] },
        { "name": "TranslucentGlass_Skinned_NormalMapped", "vertex": "SkinnedVertex", "pixel": "GlassPixel",
          "layout": "GrannyPwngbt343332", "states": ["Solid", "Over", "Blended"] },
        { "name": "GlassDistortion_Skinned_NormalMapped", "vertex": "SkinnedVertex", "pixel": "GlassDistortionPixel",
          "layout": "GrannyPwngbt343332", "states": ["Solid", "Over"] },
        { "name": "FirstPersonArms", "vertex": "SkinnedVertex", "pixel": "ArmsPixel", "layout": "GrannyPwngbt343332",
          "states": "Solid" },
        { "name": "FirstPersonArms_Rigid", "vertex": "RigidVertex", "pixel": "ArmsPixel", "layout": "GrannyPngbt33332",
          "states": "Solid" },

        { "name": "ShadowBlur", "vertex": "QuadVertex", "pixel": "ShadowBlurPixel", "layout": "PosUV",
          "states": "FullScreen" }
    ]
}
*/
#include "granny_model.hlsl"
#include "granny_shadows.hlsl"
#include "granny_translucent.hlsl"

// Models in deferred lighting are drawn twice. The first pass writes normals, which the lights need. The second one
// draws the materials, using the light that has been accumulated.

TEXTURE_2D(gSamplerLight, 5)

#if defined(MATERIAL)
float4 NormalPixel(ModelVaryings v) : SV_Target0 {
    return PackSurface(GetModelSurface(v)).normal;
}

float4 FinalPixel(ModelVaryings v) : SV_Target0 {
    Surface surface = GetModelSurface(v);
    return float4(surface.albedo * gSamplerLight.Load(int3(v.position.xy, 0)).rgb + surface.glow, 1);
}
#endif
