/* effect
{
    "samplers": {
        "gSamplerLayer0": { "mip": "Point" }, "gSamplerLayer1": { "mip": "Point" }, "gSamplerLayer2": { "mip": "Point" },
        "gSamplerLayer3": { "mip": "Point" }, "gSamplerLayer4": { "mip": "Point" }, "gSamplerNormalLayer2": { "mip": "Point" },
        "gSamplerBlend": { "address": "Clamp" }, "gSamplerObjectShadows": { "address": "Clamp" }
    },
    "states": { "Solid": { "Cull": "Front" } },
    "techniques": [
        { "name": "SolidGeometry", "vertex": "TerrainVertex", "pixel": "ForwardPixel", "layout": "Terrain", "states": "Solid", "variants": ["FEW_LAYERS", "SHADOWS"] },
        { "name": "ObjectShadows", "vertex": "ShadowVertex", "pixel": "ShadowPixel", "layout": "Terrain", "states": ["Solid", { "ClampDepth": true }] },
        { "name": "Debug", "vertex": "TerrainVertex", "pixel": "DebugPixel", "layout": "Terrain", "states": "Solid" }
    ]
}
*/
#include "terrain.hlsl"
#include "forward.hlsl"

#if defined(FEW_LAYERS)
float4 ForwardPixel(TerrainVaryings v) : SV_Target0 {
    return ShadeForward(GetTerrainSurface(v), v.world, true);
}
#endif
