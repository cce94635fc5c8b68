/* effect
{
    "techniques": [
        { "name": "ClearGBuffer", "vertex": "QuadVertex", "pixel": "EmptyPixel", "layout": "PosUV",
          "states": { "Cull": "None", "DepthTest": false, "DepthWrite": false } }
    ]
}
*/
#include "globals.hlsl"

// For devices on which drawing over the three targets is faster than clearing them. The renderer does not load it.

struct GBuffer {
    float4 albedo : SV_Target0;
    float4 normal : SV_Target1;
    float4 surface : SV_Target2;
};

GBuffer EmptyPixel(QuadVaryings v) {
    GBuffer buffer;
    buffer.albedo = 0;
    buffer.normal = 0;
    buffer.surface = 0;
    return buffer;
}
