/* effect
{
    "samplers": { "gSamplerShadow": { "address": "Clamp" } },
    "states": {
        "FullScreen": { "Cull": "None", "DepthTest": false, "DepthWrite": false },
        "Solid": { "Cull": "Front" }
    },
    "techniques": [
        { "name": "GBuffer_Rigid", "variants": [{ "MATERIAL": ["Plain", "NormalMapped", "NormalMappedGlowSimple", "NormalMappedGlowLookup"] }],
          "vertex": "RigidVertex", "pixel": "GBufferPixel", "layout": "GrannyPngbt33332", "states": "Solid" },
        { "name": "GBuffer_Skinned", "variants": [{ "MATERIAL": ["Plain", "NormalMapped", "NormalMappedGlowSimple", "NormalMappedGlowLookup"] }],
          "vertex": "SkinnedVertex", "pixel": "GBufferPixel", "layout": "GrannyPwngbt343332", "states": "Solid" },
        { "name": "GBuffer_Instanced", "variants": [{ "MATERIAL": ["Plain", "NormalMapped", "NormalMappedGlowSimple", "NormalMappedGlowLookup"] }],
          "vertex": "InstancedVertex", "pixel": "GBufferPixel", "layout": "InstancedGrannyPngbt33332", "states": "Solid" },

        { "name": "ObjectShadows_Rigid", "vertex": "RigidVertex", "pixel": "ShadowPixel", "layout": "GrannyPngbt33332", "states": "Solid" },
        { "name": "ObjectShadows_Skinned", "vertex": "SkinnedVertex", "pixel": "ShadowPixel", "layout": "GrannyPwngbt343332", "states": "Solid" },
        { "name": "ObjectShadows_Instanced", "vertex": "InstancedVertex", "pixel": "ShadowPixel", "layout": "InstancedGrannyPngbt33332", "states": "Solid" },

        { "name": "ShadowBlur", "vertex": "QuadVertex", "pixel": "ShadowBlurPixel", "layout": "PosUV", "states": "FullScreen" }
    ]
}
*/
#include "granny_model.hlsl"
#include "granny_shadows.hlsl"

#if defined(MATERIAL)
GBuffer GBufferPixel(ModelVaryings v) {
    return PackSurface(GetModelSurface(v));
}
#endif
