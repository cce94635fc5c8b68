/* effect
{
    "states": {
        "Shown": { "Cull": "None", "DepthWrite": false, "Blend": true, "SourceFactor": "SourceAlpha",
                   "TargetFactor": "InverseSourceAlpha" },
        "OnTop": { "DepthTest": false },
        "InScene": { "DepthComparison": "LessEqual" },
        "Outlines": { "SolidFill": false }
    },
    "techniques": [
        { "name": "Solid", "vertex": "WorldVertex", "pixel": "PicturePixel", "layout": "PosColor", "states": ["Shown", "OnTop", { "Cull": "Front" }] },
        { "name": "Wireframe", "vertex": "WorldVertex", "pixel": "PicturePixel", "layout": "PosColor", "states": ["Shown", "OnTop", "Outlines"] },
        { "name": "DepthSolid", "vertex": "WorldVertex", "pixel": "ScenePixel", "layout": "PosColor", "states": ["Shown", "InScene", { "DepthWrite": true }] },
        { "name": "DepthWireframe", "vertex": "WorldVertex", "pixel": "ScenePixel", "layout": "PosColor", "states": ["Shown", "InScene", "Outlines"] },
        { "name": "ScreenspaceSolid", "vertex": "ScreenVertex", "pixel": "PicturePixel", "layout": "PosColor", "states": ["Shown", "OnTop"] },
        { "name": "ScreenspaceWireframe", "vertex": "ScreenVertex", "pixel": "PicturePixel", "layout": "PosColor", "states": ["Shown", "OnTop", "Outlines"] }
    ]
}
*/
#include "globals.hlsl"

// Primitives with a depth test are part of the scene, so their colours are converted to linear light. Those without one
// are drawn over the finished picture.

cbuffer DebugPrimitiveConstants : register(b2) {
    row_major float4x4 gWorldMatrix;
    float4 gPrimitiveColor;
};

struct Varyings {
    float4 position : SV_Position;
    float4 color : COLOR0;
};

Varyings ScreenVertex(float3 position : POSITION, float4 color : COLOR0) {
    Varyings v;
    v.position = mul(float4(position, 1), gWorldMatrix);
    v.color = color * gPrimitiveColor;
    return v;
}

Varyings WorldVertex(float3 position : POSITION, float4 color : COLOR0) {
    Varyings v = ScreenVertex(position, color);
    v.position = mul(v.position, gCameraViewProjectionMatrix);
    return v;
}

float4 PicturePixel(Varyings v) : SV_Target0 {
    return v.color;
}
float4 ScenePixel(Varyings v) : SV_Target0 {
    return float4(ToLinear(v.color.rgb), v.color.a);
}
