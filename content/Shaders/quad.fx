/* effect
{
    "samplers": { "gSamplerBase": { "address": "Clamp" } },
    "states": {
        "Shown": { "Cull": "None", "DepthComparison": "LessEqual", "DepthWrite": false },
        "OnTop": { "DepthTest": false },
        "Alpha": { "Blend": true, "SourceFactor": "SourceAlpha", "TargetFactor": "InverseSourceAlpha" },
        "Additive": { "Blend": true, "TargetFactor": "One" }
    },
    "techniques": [
        { "name": "RenderColorWorldSpaceOpaque", "vertex": "WorldVertex", "pixel": "ColorWorldPixel",
          "layout": "PosColorUV", "states": ["Shown"] },
        { "name": "RenderColorWorldSpaceOpaqueNoDepthTest", "vertex": "WorldVertex", "pixel": "ColorWorldPixel",
          "layout": "PosColorUV", "states": ["Shown", "OnTop"] },
        { "name": "RenderTextureWorldSpaceOpaque", "vertex": "WorldVertex", "pixel": "TextureWorldPixel",
          "layout": "PosColorUV", "states": ["Shown"] },
        { "name": "RenderTextureWorldSpaceOpaqueNoDepthTest", "vertex": "WorldVertex", "pixel": "TextureWorldPixel",
          "layout": "PosColorUV", "states": ["Shown", "OnTop"] },
        { "name": "RenderColorScreenSpaceOpaque", "vertex": "ScreenVertex", "pixel": "ColorScreenPixel",
          "layout": "PosColorUV", "states": ["Shown"] },
        { "name": "RenderColorScreenSpaceOpaqueNoDepthTest", "vertex": "ScreenVertex", "pixel": "ColorScreenPixel",
          "layout": "PosColorUV", "states": ["Shown", "OnTop"] },
        { "name": "RenderTextureScreenSpaceOpaque", "vertex": "ScreenVertex", "pixel": "TextureScreenPixel",
          "layout": "PosColorUV", "states": ["Shown"] },
        { "name": "RenderTextureScreenSpaceOpaqueNoDepthTest", "vertex": "ScreenVertex", "pixel": "TextureScreenPixel",
          "layout": "PosColorUV", "states": ["Shown", "OnTop"] },
        { "name": "RenderColorWorldSpaceAlphaBlended", "vertex": "WorldVertex", "pixel": "ColorWorldPixel",
          "layout": "PosColorUV", "states": ["Shown", "Alpha"] },
        { "name": "RenderColorWorldSpaceAlphaBlendedNoDepthTest", "vertex": "WorldVertex", "pixel": "ColorWorldPixel",
          "layout": "PosColorUV", "states": ["Shown", "OnTop", "Alpha"] },
        { "name": "RenderTextureWorldSpaceAlphaBlended", "vertex": "WorldVertex", "pixel": "TextureWorldPixel",
          "layout": "PosColorUV", "states": ["Shown", "Alpha"] },
        { "name": "RenderTextureWorldSpaceAlphaBlendedNoDepthTest", "vertex": "WorldVertex", "pixel": "TextureWorldPixel",
          "layout": "PosColorUV", "states": ["Shown", "OnTop", "Alpha"] },
        { "name": "RenderColorScreenSpaceAlphaBlended", "vertex": "ScreenVertex", "pixel": "ColorScreenPixel",
          "layout": "PosColorUV", "states": ["Shown", "Alpha"] },
        { "name": "RenderColorScreenSpaceAlphaBlendedNoDepthTest", "vertex": "ScreenVertex", "pixel": "ColorScreenPixel",
          "layout": "PosColorUV", "states": ["Shown", "OnTop", "Alpha"] },
        { "name": "RenderTextureScreenSpaceAlphaBlended", "vertex": "ScreenVertex", "pixel": "TextureScreenPixel",
          "layout": "PosColorUV", "states": ["Shown", "Alpha"] },
        { "name": "RenderTextureScreenSpaceAlphaBlendedNoDepthTest", "vertex": "ScreenVertex", "pixel": "TextureScreenPixel",
          "layout": "PosColorUV", "states": ["Shown", "OnTop", "Alpha"] },
        { "name": "RenderColorWorldSpaceAdditiveNoAlpha", "vertex": "WorldVertex", "pixel": "ColorWorldPixel",
          "layout": "PosColorUV", "states": ["Shown", "Additive"] },
        { "name": "RenderColorWorldSpaceAdditiveNoAlphaNoDepthTest", "vertex": "WorldVertex", "pixel": "ColorWorldPixel",
          "layout": "PosColorUV", "states": ["Shown", "OnTop", "Additive"] },
        { "name": "RenderTextureWorldSpaceAdditiveNoAlpha", "vertex": "WorldVertex", "pixel": "TextureWorldPixel",
          "layout": "PosColorUV", "states": ["Shown", "Additive"] },
        { "name": "RenderTextureWorldSpaceAdditiveNoAlphaNoDepthTest", "vertex": "WorldVertex", "pixel": "TextureWorldPixel",
          "layout": "PosColorUV", "states": ["Shown", "OnTop", "Additive"] },
        { "name": "RenderColorScreenSpaceAdditiveNoAlpha", "vertex": "ScreenVertex", "pixel": "ColorScreenPixel",
          "layout": "PosColorUV", "states": ["Shown", "Additive"] },
        { "name": "RenderColorScreenSpaceAdditiveNoAlphaNoDepthTest", "vertex": "ScreenVertex", "pixel": "ColorScreenPixel",
          "layout": "PosColorUV", "states": ["Shown", "OnTop", "Additive"] },
        { "name": "RenderTextureScreenSpaceAdditiveNoAlpha", "vertex": "ScreenVertex", "pixel": "TextureScreenPixel",
          "layout": "PosColorUV", "states": ["Shown", "Additive"] },
        { "name": "RenderTextureScreenSpaceAdditiveNoAlphaNoDepthTest", "vertex": "ScreenVertex", "pixel": "TextureScreenPixel",
          "layout": "PosColorUV", "states": ["Shown", "OnTop", "Additive"] }
    ]
}
*/
#include "globals.hlsl"

// Quads in the world are part of the scene, so their colours are converted to linear light. Quads on the screen are
// drawn over the finished picture and keep their colours.

TEXTURE_2D(gSamplerBase, 0)

cbuffer QuadConstants : register(b2) {
    row_major float4x4 gWorldMatrix;
};

struct Varyings {
    float4 position : SV_Position;
    float4 color : COLOR0;
    float2 uv : TEXCOORD0;
};

Varyings ScreenVertex(float3 position : POSITION, float4 color : COLOR0, float2 uv : TEXCOORD0) {
    Varyings v;
    v.position = mul(float4(position, 1), gWorldMatrix);
    v.color = color;
    v.uv = uv;
    return v;
}

Varyings WorldVertex(float3 position : POSITION, float4 color : COLOR0, float2 uv : TEXCOORD0) {
    Varyings v = ScreenVertex(position, color, uv);
    v.position = mul(v.position, gCameraViewProjectionMatrix);
    return v;
}

float4 ColorScreenPixel(Varyings v) : SV_Target0 {
    return v.color;
}
float4 TextureScreenPixel(Varyings v) : SV_Target0 {
    return v.color * SAMPLE(gSamplerBase, v.uv);
}
float4 ColorWorldPixel(Varyings v) : SV_Target0 {
    return float4(ToLinear(v.color.rgb), v.color.a);
}
float4 TextureWorldPixel(Varyings v) : SV_Target0 {
    float4 color = TextureScreenPixel(v);
    return float4(ToLinear(color.rgb), color.a);
}
