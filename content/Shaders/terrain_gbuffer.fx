/* effect
{
    "samplers": {
        "gSamplerLayer0": { "mip": "Point" }, "gSamplerLayer1": { "mip": "Point" }, "gSamplerLayer2": { "mip": "Point" },
        "gSamplerLayer3": { "mip": "Point" }, "gSamplerLayer4": { "mip": "Point" }, "gSamplerNormalLayer2": { "mip": "Point" },
        "gSamplerBlend": { "address": "Clamp" }
    },
    "states": { "Solid": { "Cull": "Front" } },
    "techniques": [
        { "name": "SolidGeometry", "vertex": "TerrainVertex", "pixel": "GBufferPixel", "layout": "Terrain", "states": "Solid", "variants": ["FEW_LAYERS"] },
        { "name": "ObjectShadows", "vertex": "ShadowVertex", "pixel": "ShadowPixel", "layout": "Terrain", "states": ["Solid", { "ClampDepth": true }] },
        { "name": "Debug", "vertex": "TerrainVertex", "pixel": "DebugPixel", "layout": "Terrain", "states": "Solid" }
    ]
}
*/
#include "terrain.hlsl"

#if defined(FEW_LAYERS)
GBuffer GBufferPixel(TerrainVaryings v) {
    return PackSurface(GetTerrainSurface(v));
}
#endif
