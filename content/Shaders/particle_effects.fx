/* effect
{
    "samplers": { "gSamplerDepth": { "filter": "Point", "address": "Clamp" }, "gSamplerParticle": { "address": "Clamp" } },
    "states": {
        "Shown": { "Cull": "None", "DepthComparison": "LessEqual", "DepthWrite": false, "Blend": true },
        "Smoke": { "SourceFactor": "SourceAlpha", "TargetFactor": "InverseSourceAlpha" },
        "Light": { "SourceFactor": "SourceAlpha", "TargetFactor": "One" },
        "OnTop": { "DepthTest": false }
    },
    "techniques": [
        { "name": "ParticleColor", "vertex": "BillboardVertex", "pixel": "ColorPixel", "layout": "Particles", "states": ["Shown", "Smoke"] },
        { "name": "ParticleColor_NoDepthTest", "vertex": "BillboardVertex", "pixel": "ColorPixel", "layout": "Particles", "states": ["Shown", "Smoke", "OnTop"] },
        { "name": "ParticleColor_Intense", "vertex": "BillboardVertex", "pixel": "IntensePixel", "layout": "Particles", "states": ["Shown", "Light"] },
        { "name": "ParticleColor_Intense_NoDepthTest", "vertex": "BillboardVertex", "pixel": "IntensePixel", "layout": "Particles", "states": ["Shown", "Light", "OnTop"] },
        { "name": "ParticleColor_Simple", "vertex": "BillboardVertex", "pixel": "ColorSimplePixel", "layout": "Particles", "states": ["Shown", "Smoke"] },
        { "name": "ParticleColor_NoDepthTest_Simple", "vertex": "BillboardVertex", "pixel": "ColorSimplePixel", "layout": "Particles", "states": ["Shown", "Smoke", "OnTop"] },
        { "name": "ParticleColor_Intense_Simple", "vertex": "BillboardVertex", "pixel": "IntenseSimplePixel", "layout": "Particles", "states": ["Shown", "Light"] },
        { "name": "ParticleColor_Intense_NoDepthTest_Simple", "vertex": "BillboardVertex", "pixel": "IntenseSimplePixel", "layout": "Particles", "states": ["Shown", "Light", "OnTop"] },
        { "name": "ParticleDistortion", "vertex": "BillboardVertex", "pixel": "DistortionPixel", "layout": "Particles", "states": ["Shown", "Smoke"] },
        { "name": "ParticleDebug", "vertex": "BillboardVertex", "pixel": "DebugPixel", "layout": "Particles", "states": ["Shown", "Light"] },
        { "name": "InstancedParticleColor", "vertex": "InstanceVertex", "pixel": "ColorPixel", "layout": "InstancedParticles", "states": ["Shown", "Smoke"] },
        { "name": "InstancedParticleColor_NoDepthTest", "vertex": "InstanceVertex", "pixel": "ColorPixel", "layout": "InstancedParticles", "states": ["Shown", "Smoke", "OnTop"] },
        { "name": "InstancedParticleColor_Intense", "vertex": "InstanceVertex", "pixel": "IntensePixel", "layout": "InstancedParticles", "states": ["Shown", "Light"] },
        { "name": "InstancedParticleColor_Intense_NoDepthTest", "vertex": "InstanceVertex", "pixel": "IntensePixel", "layout": "InstancedParticles", "states": ["Shown", "Light", "OnTop"] },
        { "name": "InstancedParticleColor_Simple", "vertex": "InstanceVertex", "pixel": "ColorSimplePixel", "layout": "InstancedParticles", "states": ["Shown", "Smoke"] },
        { "name": "InstancedParticleColor_NoDepthTest_Simple", "vertex": "InstanceVertex", "pixel": "ColorSimplePixel", "layout": "InstancedParticles", "states": ["Shown", "Smoke", "OnTop"] },
        { "name": "InstancedParticleColor_Intense_Simple", "vertex": "InstanceVertex", "pixel": "IntenseSimplePixel", "layout": "InstancedParticles", "states": ["Shown", "Light"] },
        { "name": "InstancedParticleColor_Intense_NoDepthTest_Simple", "vertex": "InstanceVertex", "pixel": "IntenseSimplePixel", "layout": "InstancedParticles", "states": ["Shown", "Light", "OnTop"] },
        { "name": "InstancedParticleDistortion", "vertex": "InstanceVertex", "pixel": "DistortionPixel", "layout": "InstancedParticles", "states": ["Shown", "Smoke"] },
        { "name": "InstancedParticleDebug", "vertex": "InstanceVertex", "pixel": "DebugPixel", "layout": "InstancedParticles", "states": ["Shown", "Light"] }
    ]
}
*/
#include "globals.hlsl"

// Particles as quads, made by the processor or, one record for each, here. Those with "Simple" in their names do
// without the depth of the scene, which forward shading does not have.

TEXTURE_2D(gSamplerDepth, 0)
TEXTURE_2D(gSamplerParticle, 1)

cbuffer ParticleConstants : register(b2) {
    float4 gTintColor;
    float3 gParticleRight;
    float gTintStrength;
    float3 gParticleUp;
    float gInverseNumFrames;
    float3 gCameraDir;
    float gDistanceFadeOutNear;
    float gInverseFadeOutRange;
    float gDepthBlendMultiplier;
    float gDisableDepthTesting;
    float gColorEnabled;
    float gDistortionEnabled;
    float gGlowEnabled;
    float gSpecularPower;
    float gDistortionScale;
    float gAspectRatio;
    bool gAlignToMotion;
};

struct Varyings {
    float4 position : SV_Position;
    float4 clip : TEXCOORD0;
    float4 color : COLOR0;
    float2 uv : TEXCOORD1;
};

Varyings BillboardVertex(float3 position : POSITION, float4 color : COLOR0, float2 uv : TEXCOORD0) {
    Varyings v;
    v.position = mul(float4(position, 1), gCameraViewProjectionMatrix);
    v.clip = v.position;
    float fade = saturate(1 - (length(position - gCameraPosition) - gDistanceFadeOutNear) * gInverseFadeOutRange);
    v.color = float4(ToLinear(lerp(color.rgb, color.rgb * gTintColor.rgb, gTintStrength)), color.a * fade);
    v.uv = uv;
    return v;
}

// The corner has texture coordinates in x and y, its place in z and w; the turn is cosine, sine, half the size and
// where the frame begins in the texture.
Varyings InstanceVertex(float4 corner : TEXCOORD1, float3 position : POSITION, float4 color : COLOR0,
                        float4 turn : TEXCOORD0, float3 motion : TEXCOORD2) {
    float3 right = gParticleRight;
    float3 up = gParticleUp;
    if (gAlignToMotion) {
        right = normalize(motion + 0.00001);
        up = normalize(cross(gCameraDir, right));
    }
    float3 offset = (right * turn.x + up * turn.y) * corner.z + (up * turn.x - right * turn.y) * corner.w;
    return BillboardVertex(position + offset * turn.z, color, float2(corner.x * gInverseNumFrames + turn.w, corner.y));
}

// Particles vanish softly into what they touch.
float GetDepthFade(Varyings v) {
    // The last column of the inverse matrix gives one over the distance along the view.
    float4 behind = float4(v.clip.xy / v.clip.w, gSamplerDepth.Load(int3(v.position.xy, 0)).r, 1);
    float fade = saturate(abs(1 / mul(behind, gCameraInvViewProjectionMatrix).w - v.clip.w) * gDepthBlendMultiplier);
    return gDepthBlendMultiplier > 0 && gDisableDepthTesting == 0 ? fade : 1;
}

float4 ColorSimplePixel(Varyings v) : SV_Target0 {
    float4 color = SAMPLE(gSamplerParticle, v.uv);
    return float4(ToLinear(color.rgb) * v.color.rgb * (1 + gGlowEnabled), color.a * v.color.a * gColorEnabled);
}
float4 ColorPixel(Varyings v) : SV_Target0 {
    float4 color = ColorSimplePixel(v);
    return float4(color.rgb, color.a * GetDepthFade(v));
}
float4 IntenseSimplePixel(Varyings v) : SV_Target0 {
    float4 color = ColorSimplePixel(v);
    return float4(color.rgb * 3, color.a);
}
float4 IntensePixel(Varyings v) : SV_Target0 {
    float4 color = ColorPixel(v);
    return float4(color.rgb * 3, color.a);
}

// The texture says which way the air bends the light: 0.5 is not at all.
float4 DistortionPixel(Varyings v) : SV_Target0 {
    float4 bend = SAMPLE(gSamplerParticle, v.uv);
    return float4(bend.rg, 0, bend.a * v.color.a * gDistortionEnabled);
}

float4 DebugPixel(Varyings v) : SV_Target0 {
    return float4(v.color.rgb, 0.2);
}
