/* effect
{
    "samplers": {
        "gSamplerLayer0": { "mip": "Point" }, "gSamplerLayer1": { "mip": "Point" }, "gSamplerLayer2": { "mip": "Point" },
        "gSamplerLayer3": { "mip": "Point" }, "gSamplerLayer4": { "mip": "Point" },
        "gSamplerBlend": { "address": "Clamp" }, "gSamplerObjectShadows": { "address": "Clamp" }
    },
    "states": { "Solid": { "Cull": "Front" } },
    "techniques": [
        { "name": "SolidGeometry", "vertex": "TerrainVertex", "pixel": "ForwardPixel", "layout": "Terrain", "states": "Solid", "variants": ["FEW_LAYERS", "SHADOWS"] },
        { "name": "ObjectShadows", "vertex": "ShadowVertex", "pixel": "ShadowPixel", "layout": "Terrain", "states": "Solid" },
        { "name": "Debug", "vertex": "TerrainVertex", "pixel": "DebugPixel", "layout": "Terrain", "states": "Solid" }
    ]
}
*/
#include "terrain.hlsl"

cbuffer ForwardConstants : register(b8) {
    float gOutputGamma; // 1 if the target takes linear colours
};

#if defined(FEW_LAYERS)
float4 ForwardPixel(TerrainVaryings v) : SV_Target0 {
    Surface surface = GetTerrainSurface(v);
    SunLight light = GetSunLight(surface, v.world, 1, SHADOWS ? GetSunVisibility(v.world) : 1, true, 8);
    return float4(pow(Expose(Illuminate(surface, light, v.world)), gOutputGamma), 1);
}
#endif
