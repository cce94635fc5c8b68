// Shaders for models that are drawn over the finished scene. All render modes share them.

cbuffer ModelLight : register(b9) {
    float4 gLightColor;
    float3 gLightDirection;
    float gLightIntensity;
    float gMaxLightResolution;
    float gDepthClearValue;
};

// For flat marks, such as those on the ground. They show their texture without lighting.
struct MarkVaryings {
    float4 position : SV_Position;
    float2 uv : TEXCOORD0;
};

MarkVaryings MarkVertex(float3 position : POSITION, float2 uv : TEXCOORD0, float3 normal : NORMAL) {
    MarkVaryings v;
    v.position = mul(mul(float4(position, 1), gWorldMatrix), gCameraViewProjectionMatrix);
    v.uv = uv;
    return v;
}

float4 MarkPixel(MarkVaryings v) : SV_Target0 {
    float4 color = SAMPLE(gSamplerDiffuse, v.uv);
    return float4(ToLinear(color.rgb), color.a);
}

// Glass is almost invisible except at its edges, which glow in the model's colours, and distorts the image behind it.
float4 GlassPixel(ModelVaryings v) : SV_Target0 {
    float facing = abs(dot(normalize(v.normal), normalize(gCameraPosition - v.world)));
    float edge = saturate(1 - facing) * saturate(1 - facing);
    return float4(ToLinear(SAMPLE(gSamplerDiffuse, v.uv).rgb) * 4 + 0.1, 0.14 + 0.7 * edge);
}

float4 GlassDistortionPixel(ModelVaryings v) : SV_Target0 {
    float3 normal = normalize(v.normal);
    float2 bend = float2(dot(normal, gCameraRight), -dot(normal, gCameraUp));
    return float4(bend * 0.25 + 0.5, 0, 1);
}

// The player's own arms in the first-person view, lit by the light that the drawable sets.
float4 ArmsPixel(ModelVaryings v) : SV_Target0 {
    float3 albedo = ToLinear(SAMPLE(gSamplerDiffuse, v.uv).rgb);
    float light = 0.4 + gLightIntensity * saturate(dot(normalize(v.normal), -gLightDirection));
    return float4(albedo * gLightColor.rgb * light, 1);
}
