/* effect
{
    "samplers": { "gSamplerBase": { "address": "Clamp" } },
    "techniques": [
        { "name": "RenderUI", "vertex": "ScreenVertex", "pixel": "ScreenPixel", "layout": "Particles",
          "states": { "Cull": "None", "DepthTest": false, "DepthWrite": false, "Blend": true,
                      "SourceFactor": "SourceAlpha", "TargetFactor": "InverseSourceAlpha" } }
    ]
}
*/
#include "globals.hlsl"

// Draws the user interface over the finished picture. Its vertices are in clip space.

TEXTURE_2D(gSamplerBase, 0)

struct Varyings {
    float4 position : SV_Position;
    float4 color : COLOR0;
    float2 uv : TEXCOORD0;
};

Varyings ScreenVertex(float3 position : POSITION, float4 color : COLOR0, float2 uv : TEXCOORD0) {
    Varyings v;
    v.position = float4(position, 1);
    v.color = color;
    v.uv = uv;
    return v;
}

// Icons are usually drawn smaller than their textures. The bias keeps them sharp.
float4 ScreenPixel(Varyings v) : SV_Target0 {
    return v.color * gSamplerBase.SampleBias(gSamplerBaseState, v.uv, -0.5);
}
