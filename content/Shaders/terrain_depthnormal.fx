/* effect
{
    "samplers": {
        "gSamplerLayer0": { "mip": "Point" }, "gSamplerLayer1": { "mip": "Point" }, "gSamplerLayer2": { "mip": "Point" },
        "gSamplerLayer3": { "mip": "Point" }, "gSamplerLayer4": { "mip": "Point" }, "gSamplerNormalLayer2": { "mip": "Point" },
        "gSamplerBlend": { "address": "Clamp" }, "gSamplerLight": { "filter": "Point" }
    },
    "states": { "Solid": { "Cull": "Front" }, "Again": { "DepthComparison": "LessEqual", "DepthWrite": false } },
    "techniques": [
        { "name": "DepthNormal", "vertex": "TerrainVertex", "pixel": "NormalPixel", "layout": "Terrain", "states": "Solid", "variants": ["FEW_LAYERS"] },
        { "name": "SolidGeometry", "vertex": "TerrainVertex", "pixel": "FinalPixel", "layout": "Terrain", "states": ["Solid", "Again"], "variants": ["FEW_LAYERS"] },
        { "name": "ObjectShadows", "vertex": "ShadowVertex", "pixel": "ShadowPixel", "layout": "Terrain", "states": ["Solid", { "ClampDepth": true }] },
        { "name": "Debug", "vertex": "TerrainVertex", "pixel": "DebugPixel", "layout": "Terrain", "states": "Solid" }
    ]
}
*/
#include "terrain.hlsl"

// Terrain in deferred lighting is drawn twice. The first pass writes normals, which the lights need. The second one
// draws the layers, using the light that has been accumulated.

TEXTURE_2D(gSamplerLight, 13)

#if defined(FEW_LAYERS)
float4 NormalPixel(TerrainVaryings v) : SV_Target0 {
    return PackSurface(GetTerrainSurface(v)).normal;
}

float4 FinalPixel(TerrainVaryings v) : SV_Target0 {
    return float4(GetTerrainSurface(v).albedo * gSamplerLight.Load(int3(v.position.xy, 0)).rgb, 1);
}
#endif
