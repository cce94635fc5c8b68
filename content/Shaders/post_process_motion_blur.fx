/* effect
{
    "samplers": {
        "gSamplerBase": { "address": "Clamp" },
        "gSamplerDepth": { "filter": "Point", "address": "Clamp" }
    },
    "techniques": [
        { "name": "RenderMotionBlur", "vertex": "QuadVertex", "pixel": "MovingPixel", "layout": "PosUV",
          "states": { "Cull": "None", "DepthTest": false, "DepthWrite": false } }
    ]
}
*/
#include "globals.hlsl"

// Blurs each pixel along the path that it has moved on the screen because of the camera's movement.

TEXTURE_2D(gSamplerBase, 0)
TEXTURE_2D(gSamplerDepth, 1)

cbuffer MotionBlurConstants : register(b2) {
    float gMotionBlurScale;       // the part of the path to blur along
    float gMotionBlurMaxVelocity; // the longest blur, as a fraction of the picture
};

float4 MovingPixel(QuadVaryings v) : SV_Target0 {
    const int count = 8;
    float depth = SAMPLE_LEVEL(gSamplerDepth, v.uv, 0).r;
    // The place that this pixel showed earlier, and where that place is now.
    float4 last = mul(float4(v.screen, depth, 1), gCameraLastInvViewProjectionMatrix);
    float4 now = mul(float4(last.xyz / last.w, 1), gCameraViewProjectionMatrix);
    float2 path = (now.xy / max(now.w, 0.0001) - v.screen) * float2(0.5, -0.5) * gMotionBlurScale;
    path *= min(1, gMotionBlurMaxVelocity / max(length(path), 0.0001));
    float4 sum = 0;
    for (int i = 0; i < count; ++i)
        sum += SAMPLE_LEVEL(gSamplerBase, v.uv + path * ((i + 0.5) / count - 0.5), 0);
    return sum / count;
}
