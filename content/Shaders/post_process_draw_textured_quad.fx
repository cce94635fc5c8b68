/* effect
{
    "samplers": { "gSamplerBase": { "address": "Clamp" } },
    "techniques": [
        { "name": "RenderTexturedQuad", "vertex": "PartVertex", "pixel": "TexturePixel", "layout": "PosUV",
          "states": { "Cull": "None", "DepthTest": false, "DepthWrite": false, "Blend": true,
                      "SourceFactor": "SourceAlpha", "TargetFactor": "InverseSourceAlpha" } }
    ]
}
*/
#include "globals.hlsl"

// Draws a texture over a part of the picture.

TEXTURE_2D(gSamplerBase, 0)

cbuffer TexturedQuadConstants : register(b2) {
    float4 gQuadRect; // left, top, width and height as fractions of the target
    float4 gQuadColor;
};

QuadVaryings PartVertex(float3 position : POSITION, float2 uv : TEXCOORD0) {
    float2 place = gQuadRect.xy + uv * gQuadRect.zw;
    return QuadVertex(float3(place.x * 2 - 1, 1 - place.y * 2, 0), uv);
}

float4 TexturePixel(QuadVaryings v) : SV_Target0 {
    return SAMPLE(gSamplerBase, v.uv) * gQuadColor;
}
