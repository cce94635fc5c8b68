// What every effect knows about the camera and the sun. The engine writes these constants before each render
// pass; all effects share them, so they must be the same everywhere.

cbuffer TransformGlobals : register(b0) {
    row_major float4x4 gCameraViewProjectionMatrix; // the sun's, in the shadow map
    row_major float4x4 gCameraInvViewProjectionMatrix;
    row_major float4x4 gCameraLastInvViewProjectionMatrix;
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

// A texture and how it is sampled, in the same slot.
#define TEXTURE_2D(name, slot) \
    Texture2D name : register(t##slot); \
    SamplerState name##State : register(s##slot);
#define SAMPLE(name, uv) name.Sample(name##State, uv)
#define SAMPLE_LEVEL(name, uv, level) name.SampleLevel(name##State, uv, level)

// Colours in pictures, and light as it adds up.
float3 ToLinear(float3 color) {
    return pow(abs(color), 2.2);
}
float3 ToPicture(float3 light) {
    return pow(abs(light), 1 / 2.2);
}

// Colours stay as they are up to here. What is brighter comes closer and closer to white, the brightest by way of
// its own colour.
float3 Expose(float3 light) {
    const float start = 0.75;
    float brightest = max(max(light.r, light.g), max(light.b, 0.0001));
    float over = max(brightest - start, 0);
    float shown = min(brightest, start) + (1 - start) * over / (over + 1 - start);
    return lerp(light * (shown / brightest), shown, saturate((brightest - 1) / 8));
}

// x and y of clip space, and what the depth buffer holds.
float3 GetWorldPosition(float2 screen, float depth) {
    float4 position = mul(float4(screen, depth, 1), gCameraInvViewProjectionMatrix);
    return position.xyz / position.w;
}

// For the quad that covers the whole target.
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

// A texel of the distortion target as an offset. A half means none, but eight bits store it as 127 or as 128.
float2 ToOffset(float2 texel) {
    float2 offset = texel * 2 - 1;
    return sign(offset) * max(abs(offset) - 1.01 / 255, 0);
}
