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

// Smears the picture along the way that the camera's movement has taken each place since the last frame.

TEXTURE_2D(gSamplerBase, 0)
TEXTURE_2D(gSamplerDepth, 1)

cbuffer MotionBlurConstants : register(b2) {
    float gMotionBlurScale; // the part of the way, as a shutter is open for a part of the time
};

float4 MovingPixel(QuadVaryings v) : SV_Target0 {
    const int count = 8;
    const float longest = 0.05; // of the picture; a cut to another place is no movement
    float depth = SAMPLE_LEVEL(gSamplerDepth, v.uv, 0).r;
    // What stood here in the last frame, and where it stands now.
    float4 last = mul(float4(v.screen, depth, 1), gCameraLastInvViewProjectionMatrix);
    float4 now = mul(float4(last.xyz / last.w, 1), gCameraViewProjectionMatrix);
    float2 way = (now.xy / max(now.w, 0.0001) - v.screen) * float2(0.5, -0.5) * gMotionBlurScale;
    way *= min(1, longest / max(length(way), 0.0001));
    float4 sum = 0;
    for (int i = 0; i < count; ++i)
        sum += SAMPLE_LEVEL(gSamplerBase, v.uv + way * ((i + 0.5) / count - 0.5), 0);
    return sum / count;
}
