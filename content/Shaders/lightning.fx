/* effect
{
    "techniques": [
        { "name": "Lightning", "vertex": "BoltVertex", "pixel": "BoltPixel", "layout": "PosColor",
          "states": { "Cull": "None", "DepthWrite": false, "Blend": true, "SourceFactor": "SourceAlpha", "TargetFactor": "InverseSourceAlpha" } }
    ]
}
*/
#include "globals.hlsl"

struct Varyings {
    float4 position : SV_Position;
    float4 color : COLOR0;
};

// Bolts have linear colours. They are blended, not added, because they would look pale over bright ground otherwise.
Varyings BoltVertex(float3 position : POSITION, float4 color : COLOR0) {
    Varyings v;
    v.position = mul(float4(position, 1), gCameraViewProjectionMatrix);
    v.color = color;
    return v;
}

float4 BoltPixel(Varyings v) : SV_Target0 {
    return v.color;
}
