/* effect
{
    "techniques": [
        { "name": "LineList", "vertex": "RibbonVertex", "pixel": "RibbonPixel", "layout": "PosUVNormal",
          "states": { "Cull": "None", "DepthWrite": false, "Blend": true, "TargetFactor": "InverseSourceAlpha" } }
    ]
}
*/
#include "globals.hlsl"

// A glowing ribbon that faces the camera. Each point of the line has two vertices, one for each side.

TEXTURE_2D(gSamplerDiffuse, 0)

cbuffer LineListConstants : register(b2) {
    float gWidth;
    float gVOffset;
    float gIntensity;
};

struct Varyings {
    float4 position : SV_Position;
    float2 uv : TEXCOORD0;
};

Varyings RibbonVertex(float3 position : POSITION, float2 uv : TEXCOORD0, float3 tangent : NORMAL) {
    float3 across = normalize(cross(tangent, gCameraPosition - position));
    Varyings v;
    v.position = mul(float4(position + across * ((uv.x - 0.5) * gWidth), 1), gCameraViewProjectionMatrix);
    v.uv = float2(uv.x, uv.y + gVOffset);
    return v;
}

float4 RibbonPixel(Varyings v) : SV_Target0 {
    float4 color = SAMPLE(gSamplerDiffuse, v.uv);
    // The ribbon also hides some of the background, because its colour would be lost over bright ground otherwise.
    return float4(ToLinear(color.rgb) * (color.a * gIntensity), color.a * saturate(gIntensity));
}
