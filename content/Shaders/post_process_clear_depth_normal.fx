/* effect
{
    "techniques": [
        { "name": "ClearDepthNormal", "vertex": "DepthVertex", "pixel": "EmptyPixel", "layout": "PosUV",
          "states": { "Cull": "None", "DepthComparison": "Always" } }
    ]
}
*/
#include "globals.hlsl"

// For devices on which drawing over normals and depth is faster than clearing them. The renderer does not load it.

cbuffer ClearDepthNormalConstants : register(b2) {
    float gDepthClearValue;
};

QuadVaryings DepthVertex(float3 position : POSITION, float2 uv : TEXCOORD0) {
    QuadVaryings v = QuadVertex(position, uv);
    v.position.z = gDepthClearValue;
    return v;
}

float4 EmptyPixel(QuadVaryings v) : SV_Target0 {
    return 0;
}
