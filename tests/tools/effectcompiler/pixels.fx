/* effect
{
    "samplers": {
        "gPicture": { "filter": "Point", "address": "Clamp" },
        "gVolume": { "filter": "Point", "address": "Clamp" }
    },
    "defaults": { "gDefault": [0.25, 0.5, 0.75, 1] },
    "states": {
        "Flat": { "Cull": "None", "DepthTest": false },
        "Alpha": { "Blend": true, "SourceFactor": "SourceAlpha", "TargetFactor": "InverseSourceAlpha" }
    },
    "techniques": [
        { "name": "Color", "vertex": "ColorVertex", "pixel": "ColorPixel", "layout": "PosColor" },
        { "name": "Blended", "vertex": "ColorVertex", "pixel": "ColorPixel", "layout": "PosColor",
          "states": ["Flat", "Alpha"] },
        { "name": "GreenOnly", "vertex": "ColorVertex", "pixel": "ColorPixel", "layout": "PosColor",
          "states": ["Flat", { "WriteMask": "g" }] },
        { "name": "Picture", "vertex": "PictureVertex", "pixel": "PicturePixel", "layout": "PosUV", "states": "Flat" },
        { "name": "Volume", "vertex": "PictureVertex", "pixel": "VolumePixel", "layout": "PosUV", "states": "Flat" },
        { "name": "Instanced", "vertex": "InstancedVertex", "pixel": "ColorPixel", "layout": "InstancedParticles",
          "states": "Flat" },
        { "name": "Skinned", "vertex": "SkinnedVertex", "pixel": "ColorPixel", "layout": "GrannyPwnt3432",
          "states": "Flat" },
        { "name": "Constant", "variants": [{ "WHICH": [0, 1, 2, 3, 4, 5, 6] }], "vertex": "PictureVertex",
          "pixel": "ConstantPixel", "layout": "PosUV", "states": "Flat" },
        { "name": "Structured", "vertex": "StructuredVertex", "pixel": "ColorPixel", "layout": "Pos", "states": "Flat" },
        { "name": "Geometry", "vertex": "ColorVertex", "geometry": "DoubleGeometry", "pixel": "ColorPixel",
          "layout": "PosColor", "states": "Flat" },
        { "name": "TwoTargets", "vertex": "ColorVertex", "pixel": "TwoPixel", "layout": "PosColor",
          "states": ["Flat", { "IndependentBlend": true, "Target1.Blend": true, "Target1.TargetFactor": "One" }] },
        { "name": "Uninterpolated", "vertex": "UninterpolatedVertex", "pixel": "UninterpolatedPixel",
          "layout": "PosColor", "states": "Flat" },
        { "name": "DepthOnly", "vertex": "ColorVertex", "layout": "PosColor" }
    ]
}
*/
#include "pixels.hlsl"

Texture2D gPicture : register(t0);
SamplerState gPictureSampler : register(s0);
Texture3D gVolume : register(t1);
SamplerState gVolumeSampler : register(s1);
StructuredBuffer<float4> gData : register(t2);

cbuffer PixelBones : register(b3) { row_major float4x4 gBones[3]; };

// The constants are placed so that wrong packing would change their values.
cbuffer PixelConstants : register(b2) {
    float3 gThree;
    float gOne;
    int2 gTwoInts;
    bool gSwitch;
    float4 gDefault;
    float4 gArray[2];
    row_major float4x4 gMatrix;
};

Varyings ColorVertex(float3 position : POSITION, float4 color : COLOR0) {
    return MakeVaryings(position, color, 0);
}

float4 ColorPixel(Varyings v) : SV_Target0 {
    return v.color;
}

float4 UninterpolatedVertex(float3 position : POSITION, inout nointerpolation float4 color : COLOR0) : SV_Position {
    return float4(position, 1);
}

float4 UninterpolatedPixel(nointerpolation float4 color : COLOR0) : SV_Target0 {
    return color;
}

Varyings PictureVertex(float3 position : POSITION, float2 uv : TEXCOORD0) {
    return MakeVaryings(position, 1, uv);
}

float4 PicturePixel(Varyings v) : SV_Target0 {
    return gPicture.Sample(gPictureSampler, v.uv);
}

float4 VolumePixel(Varyings v) : SV_Target0 {
    return gVolume.Sample(gVolumeSampler, float3(v.uv, 0.75));
}

// Each instance gives the corners of the quad a position and a colour.
Varyings InstancedVertex(float4 corner : TEXCOORD1, float3 position : POSITION, float4 color : COLOR0) {
    return MakeVaryings(corner.xyz + position, color, 0);
}

Varyings SkinnedVertex(float3 position : POSITION, float4 weights : BLENDWEIGHT, uint4 bones : BLENDINDICES) {
    float4 moved = 0;
    for (int i = 0; i < 4; ++i)
        moved += mul(float4(position, 1), gBones[bones[i]]) * weights[i];
    return MakeVaryings(moved.xyz, 1, 0);
}

float4 ConstantPixel(Varyings v) : SV_Target0 {
#if WHICH == 0
    return float4(gThree, gOne);
#elif WHICH == 1
    return float4(gSwitch ? 1 : 0, gTwoInts / 255.0, 1);
#elif WHICH == 2
    return gDefault;
#elif WHICH == 3
    return gArray[1];
#elif WHICH == 4
    return mul(float4(1, 0, 0, 0), gMatrix);
#elif WHICH == 5
    // fmod has the sign of its first parameter.
    return fmod(float4(7, -7, 7, -7), float4(4, 4, -4, -4)) / float4(4, -4, 4, -4);
#else
    return v.position / 255.0; // in pixels
#endif
}

Varyings StructuredVertex(float3 position : POSITION) {
    return MakeVaryings(position, gData[1], 0);
}

// Draws each triangle a second time, upside down.
[maxvertexcount(6)]
void DoubleGeometry(triangle Varyings corners[3], inout TriangleStream<Varyings> stream) {
    for (int turn = 0; turn < 2; ++turn) {
        for (int i = 0; i < 3; ++i) {
            Varyings v = corners[i];
            v.position.y *= turn == 0 ? 1 : -1;
            stream.Append(v);
        }
        stream.RestartStrip();
    }
}

struct TwoColors {
    float4 first : SV_Target0;
    float4 second : SV_Target1;
};

TwoColors TwoPixel(Varyings v) {
    TwoColors colors;
    colors.first = v.color;
    colors.second = v.color;
    return colors;
}
