/* effect
{
    "samplers": {
        "gSamplerDepth": { "filter": "Point", "address": "Clamp" },
        "gSamplerGBuffer0": { "filter": "Point", "address": "Clamp" },
        "gSamplerGBuffer1": { "filter": "Point", "address": "Clamp" },
        "gSamplerGBuffer2": { "filter": "Point", "address": "Clamp" },
        "gSamplerSSAO": { "address": "Clamp" },
        "gSamplerObjectShadows": { "address": "Clamp" }
    },
    "states": {
        "FullScreen": { "Cull": "None", "DepthTest": false, "DepthWrite": false },
        "Sun": { "Cull": "None", "DepthComparison": "Greater", "DepthWrite": false, "Blend": true, "TargetFactor": "One" },
        "Light": { "DepthComparison": "GreaterEqual", "DepthWrite": false, "Blend": true, "TargetFactor": "One" },
        "Shape": { "DepthTest": false, "DepthWrite": false, "SolidFill": false, "Blend": true, "TargetFactor": "One" }
    },
    "techniques": [
        { "name": "PointLightShapes", "vertex": "PointVertex", "pixel": "PointShapePixel",
          "layout": "InstancedPointLight", "states": "Shape" },
        { "name": "PointLightShape", "vertex": "SinglePointVertex", "pixel": "PointShapePixel", "layout": "Pos", "states": "Shape" },
        { "name": "SpotLightShape", "vertex": "SpotVertex", "pixel": "SpotShapePixel", "layout": "Pos", "states": "Shape" },

        { "name": "RenderDirectionalLightGBuffer", "variants": ["DEBUG_VIEW", "SSAO", "REDUCED", "SHADOWS"],
          "vertex": "SunVertex", "pixel": "SunPixel", "layout": "PosUV", "states": "Sun" },
        { "name": "RenderPointLightInstancedGBuffer", "vertex": "PointVertex", "pixel": "PointPixel",
          "layout": "InstancedPointLight", "states": "Light" },
        { "name": "RenderPointLightGBuffer", "vertex": "SinglePointVertex", "pixel": "PointPixel", "layout": "Pos", "states": "Light" },
        { "name": "RenderSpotLightGBuffer", "vertex": "SpotVertex", "pixel": "SpotPixel", "layout": "Pos", "states": "Light" },

        { "name": "RenderDirectionalLight", "variants": ["DEBUG_VIEW", "SSAO", "REDUCED", "SHADOWS"],
          "vertex": "SunVertex", "pixel": "SunLightPixel", "layout": "PosUV", "states": "Sun" },
        { "name": "RenderPointLightInstanced", "vertex": "PointVertex", "pixel": "PointLightPixel",
          "layout": "InstancedPointLight", "states": "Light" },
        { "name": "RenderPointLight", "vertex": "SinglePointVertex", "pixel": "PointLightPixel", "layout": "Pos", "states": "Light" },
        { "name": "RenderSpotLight", "vertex": "SpotVertex", "pixel": "SpotLightPixel", "layout": "Pos", "states": "Light" },

        { "name": "RenderScreenSpaceAmbientOcclusionGBuffer", "vertex": "QuadVertex", "pixel": "OcclusionPixel",
          "layout": "PosUV", "states": "FullScreen" },
        { "name": "AmbientOcclusionBlur", "vertex": "QuadVertex", "pixel": "OcclusionBlurPixel", "layout": "PosUV",
          "states": "FullScreen" }
    ]
}
*/
#include "sunlight.hlsl"

// The techniques with "GBuffer" in their names are for deferred shading. They combine the light with the materials in
// the G-buffer. The others are for deferred lighting. They accumulate only the light, and the materials follow later.

TEXTURE_2D(gSamplerDepth, 0)
TEXTURE_2D(gSamplerGBuffer0, 1)
TEXTURE_2D(gSamplerGBuffer1, 2)
TEXTURE_2D(gSamplerGBuffer2, 3)
TEXTURE_2D(gSamplerSSAO, 4)
TEXTURE_2D(gSamplerCloudShadows, 5)

cbuffer LightConstants : register(b3) {
    row_major float4x4 gWorldMatrix;
    float4 gLightColor;
    float3 gLightPosition;
    float gLightIntensity;
    float3 gLightDirection;
    float gSpotLightCosOuterAngle;
    float4 gSSAOUVScaleAndBias;
    float gSpotLightCosInnerAngle;
    float gSpecularPower;
    float gMaxLightResolution;
    float2 gCloudShadowsOffset;
    float2 gCloudShadowsMultiplier;
    float gCloudShadowsIntensity; // 0 without clouds
    float gLightRadius;
    float4 gLightAttenuationIntensity;
};

cbuffer OcclusionConstants : register(b4) {
    float4 gSampleOffsets[64];
    float4 gPyramidOffsets;
    float2 gRadiusScale;
    float2 gTargetDimensions;
    float gOcclusionScale;
    float gOcclusionBias;
};

Surface ReadSurface(float4 position) {
    int3 pixel = int3(position.xy, 0);
    return UnpackSurface(gSamplerGBuffer0.Load(pixel), gSamplerGBuffer1.Load(pixel), gSamplerGBuffer2.Load(pixel));
}

float3 ReadNormal(float4 position) {
    return normalize(gSamplerGBuffer1.Load(int3(position.xy, 0)).xyz * 2 - 1);
}

float3 ReadWorldPosition(float4 position, float2 screen) {
    return GetWorldPosition(screen, gSamplerDepth.Load(int3(position.xy, 0)).r);
}

// Sunlight and sky light. They apply to every pixel that is nearer than the far plane.

QuadVaryings SunVertex(float3 position : POSITION, float2 uv : TEXCOORD0) {
    QuadVaryings v = QuadVertex(position, uv);
    v.position.z = 1;
    return v;
}

#if defined(SHADOWS)
// Returns the fraction of sunlight that passes through the clouds.
float GetCloudVisibility(float3 position) {
    float2 uv = position.xy * gCloudShadowsMultiplier + gCloudShadowsOffset;
    return lerp(1, SAMPLE_LEVEL(gSamplerCloudShadows, uv, 0).r, gCloudShadowsIntensity);
}

SunLight GetSunLight(QuadVaryings v, Surface surface, float3 position) {
    float occlusion = SSAO ? SAMPLE_LEVEL(gSamplerSSAO, v.uv * gSSAOUVScaleAndBias.xy + gSSAOUVScaleAndBias.zw, 0).r : 1;
    float visibility = SHADOWS ? GetSunVisibility(position) * GetCloudVisibility(position) : 1;
    return GetSunLight(surface, position, occlusion, visibility, REDUCED, gSpecularPower);
}

float4 SunPixel(QuadVaryings v) : SV_Target0 {
    Surface surface = ReadSurface(v.position);
    float3 position = ReadWorldPosition(v.position, v.screen);
    SunLight light = GetSunLight(v, surface, position);
#if DEBUG_VIEW
    float3 mirrored = reflect(normalize(position - gCameraPosition), surface.normal);
    float water = saturate((gWaterCoords.z - position.z) / 100);
    return float4(surface.albedo * gDebugLighting0.y + (surface.normal * 0.5 + 0.5) * gDebugLighting0.z +
                      surface.glow * gDebugLighting0.w + GetAmbientLight(surface.normal) * gDebugLighting1.x +
                      light.ambient / max(GetAmbientLight(surface.normal), 0.001) * gDebugLighting1.y +
                      surface.roughness * gDebugLighting1.z + GetSunVisibility(position) * gDebugLighting1.w +
                      (light.specular + light.reflection) * gDebugLighting2.x + (mirrored * 0.5 + 0.5) * gDebugLighting2.y +
                      length(position - gCameraPosition) / 5000 * gDebugLighting2.z + water * gDebugLighting2.w +
                      GetReflectedLight(mirrored, surface.roughness) * gDebugLighting3.x +
                      light.specular * gDebugLighting3.y + surface.shine * gDebugLighting3.z,
                  1);
#else
    // Simple lighting ignores the loss of light under water, which saves computing the position.
    return float4(Illuminate(surface, light, REDUCED ? gWaterCoords.xyz : position), 1);
#endif
}

float4 SunLightPixel(QuadVaryings v) : SV_Target0 {
    Surface surface;
    surface.albedo = 1;
    surface.normal = ReadNormal(v.position);
    surface.roughness = 1;
    surface.glow = 0;
    surface.shine = 0;
    float3 position = ReadWorldPosition(v.position, v.screen);
    SunLight light = GetSunLight(v, surface, position);
    return float4((light.ambient + light.sun) * GetWaterTransmittance(position), 1);
}
#endif

// Point lights. Each draws the far side of a sphere, which is visible even if the camera is inside.

struct PointVaryings {
    float4 position : SV_Position;
    float4 clip : TEXCOORD0;
    float4 centerAndRadius : TEXCOORD1;
    float4 color : TEXCOORD2;
    float4 attenuation : TEXCOORD3;
};

PointVaryings GetPointVaryings(float3 position, float3 center, float radius, float4 color, float4 attenuation) {
    // The mesh's flat faces lie inside the true sphere, so it is enlarged to contain it.
    float size = radius * 1.06;
    PointVaryings v;
    v.position = mul(float4(center + position * size, 1), gCameraViewProjectionMatrix);
    v.clip = v.position;
    v.centerAndRadius = float4(center, radius);
    v.color = color;
    v.attenuation = attenuation;
    return v;
}

PointVaryings PointVertex(float3 position : POSITION, float3 center : TEXCOORD0, float4 color : COLOR0,
                          float4 attenuation : TEXCOORD1, float radius : TEXCOORD2) {
    return GetPointVaryings(position, center, radius, float4(ToLinear(color.rgb), color.a), attenuation);
}
PointVaryings SinglePointVertex(float3 position : POSITION) {
    return GetPointVaryings(position, gLightPosition, gLightRadius, gLightColor, gLightAttenuationIntensity);
}

float3 GetPointLight(PointVaryings v, float3 normal) {
    float3 position = ReadWorldPosition(v.position, v.clip.xy / v.clip.w);
    float3 toLight = v.centerAndRadius.xyz - position;
    float distanceSquared = dot(toLight, toLight);
    float strength = max(v.attenuation.y / (1 + v.attenuation.x * distanceSquared) + v.attenuation.z, 0);
    // Real lamps have a size, so their light also reaches surfaces that face slightly away.
    float facing = saturate(dot(normal, toLight * rsqrt(distanceSquared)) * 0.85 + 0.15);
    return v.color.rgb * (strength * facing);
}

// Makes the albedo greyer, so that a coloured light remains visible on surfaces of another colour.
float3 GetLampAlbedo(Surface surface) {
    return lerp(surface.albedo, dot(surface.albedo, 1 / 3.0), 0.4);
}

float4 PointPixel(PointVaryings v) : SV_Target0 {
    Surface surface = ReadSurface(v.position);
    return float4(GetLampAlbedo(surface) * GetPointLight(v, surface.normal), 1);
}
float4 PointLightPixel(PointVaryings v) : SV_Target0 {
    return float4(GetPointLight(v, ReadNormal(v.position)), 1);
}
float4 PointShapePixel(PointVaryings v) : SV_Target0 {
    return float4(ToPicture(v.color.rgb) * 0.3, 1);
}

// Spot lights. Each draws a cone.

struct SpotVaryings {
    float4 position : SV_Position;
    float4 clip : TEXCOORD0;
};

SpotVaryings SpotVertex(float3 position : POSITION) {
    SpotVaryings v;
    v.position = mul(mul(float4(position, 1), gWorldMatrix), gCameraViewProjectionMatrix);
    v.clip = v.position;
    return v;
}

float3 GetSpotLight(SpotVaryings v, float3 normal) {
    float3 fromLight = ReadWorldPosition(v.position, v.clip.xy / v.clip.w) - gLightPosition;
    float range = length(gLightDirection);
    float distance = length(fromLight);
    float3 direction = fromLight / distance;
    float cone = smoothstep(gSpotLightCosOuterAngle, gSpotLightCosInnerAngle, dot(direction, gLightDirection / range));
    float falloff = saturate(1 - distance / range);
    return gLightColor.rgb * (gLightIntensity * cone * falloff * falloff * saturate(dot(normal, -direction)));
}

float4 SpotPixel(SpotVaryings v) : SV_Target0 {
    Surface surface = ReadSurface(v.position);
    return float4(GetLampAlbedo(surface) * GetSpotLight(v, surface.normal), 1);
}
float4 SpotLightPixel(SpotVaryings v) : SV_Target0 {
    return float4(GetSpotLight(v, ReadNormal(v.position)), 1);
}
float4 SpotShapePixel(SpotVaryings v) : SV_Target0 {
    return float4(ToPicture(gLightColor.rgb) * 0.3, 1);
}

// Ambient occlusion. Each pixel samples four places around it and estimates how much of the sky they hide from the
// surface. The places differ within each block of 4 x 4 pixels, and the blur then evens out the result.

float4 OcclusionPixel(QuadVaryings v) : SV_Target0 {
    float depth = SAMPLE_LEVEL(gSamplerDepth, v.uv, 0).r;
    float3 position = GetWorldPosition(v.screen, depth);
    float3 normal = normalize(SAMPLE_LEVEL(gSamplerGBuffer1, v.uv, 0).xyz * 2 - 1);
    float distance = length(position - gCameraPosition);
    // `reach` is the sampling radius in world units, and `radius` is its size on the screen at this distance.
    const float reach = gRadiusScale.x * 3;
    float2 radius = gRadiusScale * (3 * gProjectionMatrix[0].x * 0.5 / distance);
    uint2 cell = uint2(v.position.xy) % 4;
    uint first = (cell.y * 4 + cell.x) * 4;
    float hidden = 0;
    for (uint i = 0; i < 4; ++i) {
        float2 offset = gSampleOffsets[first + i].xy * radius;
        float2 uv = v.uv + offset;
        float3 other = GetWorldPosition(v.screen + offset * float2(2, -2), SAMPLE_LEVEL(gSamplerDepth, uv, 0).r);
        float3 toOther = other - position;
        float length2 = dot(toOther, toOther);
        float above = dot(toOther, normal) * rsqrt(length2 + 1);
        // An object far in front of the surface does not hide its sky.
        float near = saturate(2 - length2 / (reach * reach));
        hidden += saturate(above * gOcclusionScale * 0.2 + gOcclusionBias) * near;
    }
    return depth < 1 ? 1 - hidden * 0.25 : 1;
}

float4 OcclusionBlurPixel(QuadVaryings v) : SV_Target0 {
    float sum = SAMPLE_LEVEL(gSamplerSSAO, v.uv, 0).r * 0.2;
    for (int side = -1; side <= 1; side += 2)
        sum += SAMPLE_LEVEL(gSamplerSSAO, v.uv + gPyramidOffsets.xy * side, 0).r * 0.15 +
               SAMPLE_LEVEL(gSamplerSSAO, v.uv + gPyramidOffsets.zw * side, 0).r * 0.25;
    return sum;
}
