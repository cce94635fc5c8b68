/* effect
{
    "samplers": { "gSamplerSky": { "u": "Wrap", "v": "Clamp" } },
    "techniques": [
        { "name": "RenderSkyBox", "vertex": "SkyVertex", "pixel": "SkyPixel", "layout": "Pos",
          "states": { "Cull": "None", "DepthComparison": "LessEqual", "DepthWrite": false } }
    ]
}
*/
#include "globals.hlsl"
#include "sky.hlsl"

struct Varyings {
    float4 position : SV_Position;
    float3 direction : TEXCOORD0;
};

// The box surrounds the camera, and its depth is that of the far plane.
Varyings SkyVertex(float3 position : POSITION) {
    Varyings v;
    v.position = mul(float4(gCameraPosition + position * 100, 1), gCameraViewProjectionMatrix).xyww;
    v.direction = position;
    return v;
}

float4 SkyPixel(Varyings v) : SV_Target0 {
    return float4(GetSky(normalize(v.direction)), 1);
}
