/* effect
{
    "samplers": { "gSamplerShadow": { "address": "Clamp" }, "gSamplerObjectShadows": { "address": "Clamp" } },
    "states": {
        "Solid": { "Cull": "Front" },
        "Shadow": { "Cull": "Front", "ClampDepth": true },
        "Over": { "DepthComparison": "LessEqual", "DepthWrite": false },
        "Blended": { "Blend": true, "SourceFactor": "SourceAlpha", "TargetFactor": "InverseSourceAlpha" },
        "FullScreen": { "Cull": "None", "DepthTest": false, "DepthWrite": false }
    },
    "techniques": [
        { "name": "ForwardRender_Rigid", "vertex": "RigidVertex", "pixel": "ForwardPixel", "layout": "GrannyPngbt33332",
          "states": "Solid", "variants": [{ "MATERIAL": ["Plain", "NormalMapped", "NormalMappedGlowSimple", "NormalMappedGlowLookup"] }, "REDUCED", "SHADOWS"] },
        { "name": "ForwardRender_Skinned", "vertex": "SkinnedVertex", "pixel": "ForwardPixel", "layout": "GrannyPwngbt343332",
          "states": "Solid", "variants": [{ "MATERIAL": ["Plain", "NormalMapped", "NormalMappedGlowSimple", "NormalMappedGlowLookup"] }, "REDUCED", "SHADOWS"] },
        { "name": "ForwardRender_Instanced", "vertex": "InstancedVertex", "pixel": "ForwardPixel", "layout": "InstancedGrannyPngbt33332",
          "states": "Solid", "variants": [{ "MATERIAL": ["Plain", "NormalMapped", "NormalMappedGlowSimple", "NormalMappedGlowLookup"] }, "REDUCED", "SHADOWS"] },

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
#include "forward.hlsl"

#if defined(MATERIAL)
float4 ForwardPixel(ModelVaryings v) : SV_Target0 {
    return ShadeForward(GetModelSurface(v), v.world, REDUCED);
}
#endif
