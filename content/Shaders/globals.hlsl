// Camera and sun values for all effects. The engine writes these constants before each render pass. All effects
// share the two buffers, so every effect must declare them in the same way.

cbuffer TransformGlobals : register(b0) {
    row_major float4x4 gCameraViewProjectionMatrix; // the sun's while the shadow map is drawn
    row_major float4x4 gCameraInvViewProjectionMatrix;
    row_major float4x4 gCameraLastInvViewProjectionMatrix; // from two frames ago
    row_major float4x4 gInvProjectionMatrix;
    row_major float4x4 gCameraViewMatrix;
    row_major float4x4 gProjectionMatrix;
    float3 gCameraRight;
    float3 gCameraUp;
};

cbuffer LightingSharedGlobals : register(b1) {
    float3 gCameraPosition;
    float4 gCurrentViewport;
    row_major float4x4 gObjectShadowsViewProjectionMatrix;
    row_major float4x4 gObjectShadowsPostProjTransformMatrix;
    float3 gSunLightDirection; // towards the sun
    float3 gSunLightColor;
};

// Declares a texture and its sampler state in the slot of the same number.
#define TEXTURE_2D(name, slot) \
    Texture2D name : register(t##slot); \
    SamplerState name##State : register(s##slot);
#define SAMPLE(name, uv) name.Sample(name##State, uv)
#define SAMPLE_LEVEL(name, uv, level) name.SampleLevel(name##State, uv, level)

// Blurs nine texels in a row with five samples, because each outer sample averages two texels. The offsets of the outer
// samples are in x and y, and those of the inner ones in z and w.
#define SAMPLE_BLURRED(name, uv, offsets) \
    (SAMPLE_LEVEL(name, uv, 0) * 0.2042 + \
     (SAMPLE_LEVEL(name, uv - offsets.zw, 0) + SAMPLE_LEVEL(name, uv + offsets.zw, 0)) * 0.3081 + \
     (SAMPLE_LEVEL(name, uv - offsets.xy, 0) + SAMPLE_LEVEL(name, uv + offsets.xy, 0)) * 0.0898)

// These convert between the colours of pictures, which are gamma-encoded, and linear light.
float3 ToLinear(float3 color) {
    return pow(abs(color), 2.2);
}
float3 ToPicture(float3 light) {
    return pow(abs(light), 1 / 2.2);
}

// Maps light of any brightness to the range from 0 to 1. Up to `start`, the light is unchanged. Above it, brighter
// light approaches 1 ever more slowly, and very bright light also fades to white.
float3 Expose(float3 light) {
    const float start = 0.75;
    float brightest = max(max(light.r, light.g), max(light.b, 0.0001));
    float over = max(brightest - start, 0);
    float shown = min(brightest, start) + (1 - start) * over / (over + 1 - start);
    return lerp(light * (shown / brightest), shown, saturate((brightest - 1) / 8));
}

// Takes x and y in clip space, and the depth from the depth buffer.
float3 GetWorldPosition(float2 screen, float depth) {
    float4 position = mul(float4(screen, depth, 1), gCameraInvViewProjectionMatrix);
    return position.xyz / position.w;
}

// The vertex shader for a quad that covers the whole target, and its output.
struct QuadVaryings {
    float4 position : SV_Position;
    float2 uv : TEXCOORD0;
    float2 screen : TEXCOORD1; // x and y of clip space
};

QuadVaryings QuadVertex(float3 position : POSITION, float2 uv : TEXCOORD0) {
    QuadVaryings v;
    v.position = float4(position.xy, 0, 1);
    v.uv = uv;
    v.screen = position.xy;
    return v;
}

// Converts a texel of the distortion target to an offset from -1 to 1. A half means no offset, and eight bits store it
// as 127 or 128, so both must give exactly 0.
float2 ToOffset(float2 texel) {
    float2 offset = texel * 2 - 1;
    return sign(offset) * max(abs(offset) - 1.01 / 255, 0);
}
