/* effect
{
    "samplers": { "gSamplerBase": { "address": "Clamp" } },
    "techniques": [
        { "name": "RenderFont", "vertex": "LetterVertex", "pixel": "LetterPixel", "layout": "PosColorUV",
          "states": { "Cull": "None", "DepthTest": false, "DepthWrite": false, "Blend": true,
                      "SourceFactor": "SourceAlpha", "TargetFactor": "InverseSourceAlpha" } }
    ]
}
*/
#include "globals.hlsl"

// Draws text over the finished picture. The texture's alpha holds the shapes of the letters.

TEXTURE_2D(gSamplerBase, 0)

cbuffer FontConstants : register(b2) {
    row_major float4x4 gWorldMatrix;
};

struct Varyings {
    float4 position : SV_Position;
    float4 color : COLOR0;
    float2 uv : TEXCOORD0;
};

Varyings LetterVertex(float3 position : POSITION, float4 color : COLOR0, float2 uv : TEXCOORD0) {
    Varyings v;
    v.position = mul(float4(position, 1), gWorldMatrix);
    v.color = color;
    v.uv = uv;
    return v;
}

float4 LetterPixel(Varyings v) : SV_Target0 {
    return float4(v.color.rgb, v.color.a * SAMPLE(gSamplerBase, v.uv).a);
}
