/* effect
{
    "samplers": { "gSamplerDepth": { "filter": "Point", "address": "Clamp" }, "gSamplerParticle": { "v": "Clamp" } },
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

// Particles are quads. Either the CPU builds their vertices (BillboardVertex), or the vertex shader builds them from
// one record for each particle (InstanceVertex). The techniques with "Simple" in their names do not read the scene's
// depth, which forward shading does not provide.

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
    v.color = float4(ToLinear(color.rgb) * lerp(1, gTintColor.rgb, gTintStrength), color.a * fade);
    v.uv = uv;
    return v;
}

// `corner` holds the corner's texture coordinates in x and y, and its position in the quad in z and w. `turn` holds the
// cosine and sine of the rotation, half the particle's size, and the left edge of its animation frame in the texture.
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

// Particles fade out where they touch the scene, which hides the hard edges of the quads.
float GetDepthFade(Varyings v) {
    // After the inverse projection, w is one over the scene's view depth.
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

// The texture holds the direction of the distortion in red and green, where 0.5 means none.
float4 DistortionPixel(Varyings v) : SV_Target0 {
    float4 bend = SAMPLE(gSamplerParticle, v.uv);
    return float4(bend.rg, 0, bend.a * v.color.a * gDistortionEnabled);
}

float4 DebugPixel(Varyings v) : SV_Target0 {
    return float4(v.color.rgb, 0.2);
}
