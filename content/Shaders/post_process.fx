/* effect
{
    "samplers": { "gSamplerBase": { "address": "Clamp" } },
    "techniques": [
        { "name": "RenderPostProcess", "vertex": "QuadVertex", "pixel": "CopyPixel", "layout": "PosUV",
          "states": { "Cull": "None", "DepthTest": false, "DepthWrite": false } }
    ]
}
*/
#include "globals.hlsl"

TEXTURE_2D(gSamplerBase, 0)

float4 CopyPixel(QuadVaryings v) : SV_Target0 {
    return SAMPLE_LEVEL(gSamplerBase, v.uv, 0);
}
