// Sunlight and sky light, for the deferred lights and for effects that compute their own lighting.

#include "globals.hlsl"
#include "gbuffer.hlsl"

cbuffer SunLightConstants : register(b2) {
    float4 gAmbientSkyColor;
    float4 gAmbientGroundColor;
    float4 gAmbientHorizonColor;
    float4 gDebugLighting0;
    float4 gDebugLighting1;
    float4 gDebugLighting2;
    float4 gDebugLighting3;
    float4 gWaterRayleighScatterCoeffs;
    float4 gWaterSurfaceColor;
    float4 gWaterCoords; // the surface's height is in z
    float gWaterMieScatterCoeff;
    float gAmbientSkyColorIntensity;
    float gAmbientGroundColorIntensity;
    float gAmbientHorizonColorIntensity;
    float gNumReflectionMapMipLevels; // 0 if there is no reflection map
    float gObjectShadowsEpsilon;
    float gVarianceShadowMapPower;
    float gShadowFadeMulitplier;
    bool gWaterEnabled;
};

TEXTURE_2D(gSamplerObjectShadows, 14)
TextureCube gSamplerReflectionMap : register(t15);
SamplerState gSamplerReflectionMapState : register(s15);

// Returns what the shadow map stores for a depth: the depth, and the square of its distance from the middle of the
// range. That square needs less precision than the square of the depth.
float2 GetShadowMoments(float depth) {
    depth = saturate(depth); // towers may be higher than the scene
    float middle = depth * 2 - 1;
    return float2(depth, middle * middle);
}

// Returns 0 in the shadow and 1 in the sun. The map gives the mean and the variance of the depths around the texel.
// Chebyshev's inequality then limits how many of them can be behind the position.
float GetSunVisibility(float3 position) {
    float4 projected = mul(mul(float4(position, 1), gObjectShadowsViewProjectionMatrix),
                           gObjectShadowsPostProjTransformMatrix);
    projected.xyz /= projected.w;
    float2 moments = SAMPLE_LEVEL(gSamplerObjectShadows, projected.xy * float2(0.5, -0.5) + 0.5, 0).rg;
    float mean = moments.x * 2 - 1;
    float variance = max(moments.y - mean * mean, gObjectShadowsEpsilon);
    float behind = saturate(projected.z) * 2 - 1 - mean; // positions below the scene count as its ground
    float visibility = behind <= 0 ? 1 : pow(variance / (variance + behind * behind), gVarianceShadowMapPower);
    // There are no shadows outside the map, so they fade out towards its border.
    float inside = saturate((1 - max(abs(projected.x), abs(projected.y))) * gShadowFadeMulitplier);
    return lerp(1, visibility, inside);
}

// Returns the ambient light from a direction.
float3 GetAmbientLight(float3 direction) {
    float3 horizon = gAmbientHorizonColor.rgb * gAmbientHorizonColorIntensity;
    float3 sky = gAmbientSkyColor.rgb * gAmbientSkyColorIntensity;
    float3 ground = gAmbientGroundColor.rgb * gAmbientGroundColorIntensity;
    return lerp(horizon, direction.z > 0 ? sky : ground, abs(direction.z));
}

float3 GetReflectedLight(float3 direction, float roughness) {
    if (gNumReflectionMapMipLevels > 0)
        return gSamplerReflectionMap
            .SampleLevel(gSamplerReflectionMapState, direction, roughness * (gNumReflectionMapMipLevels - 1))
            .rgb;
    return GetAmbientLight(direction);
}

// Returns the fraction of light that reaches a position through the water.
float3 GetWaterTransmittance(float3 position) {
    float depth = max(gWaterCoords.z - position.z, 0);
    float3 loss = (gWaterEnabled ? depth * gWaterMieScatterCoeff : 0) * gWaterRayleighScatterCoeffs.rgb;
    return 1 / (1 + loss * (1 + loss * 0.6)); // close to exp(-loss), and much cheaper
}

struct SunLight {
    float3 ambient;
    float3 sun;
    float3 specular;
    float3 reflection;
};

// The occlusion is the visible fraction of the sky, and the visibility is that of the sun.
SunLight GetSunLight(Surface surface, float3 position, float occlusion, float visibility, bool isSimple,
                     float specularPower) {
    SunLight light;
    float facing = saturate(dot(surface.normal, gSunLightDirection));
    light.ambient = GetAmbientLight(surface.normal) * occlusion;
    light.sun = gSunLightColor * (facing * visibility);
    light.specular = 0;
    light.reflection = 0;
    if (!isSimple) {
        float3 view = normalize(gCameraPosition - position);
        float smoothness = 1 - surface.roughness;
        float power = specularPower * (1 + 30 * smoothness * smoothness);
        float highlight = pow(saturate(dot(surface.normal, normalize(view + gSunLightDirection))), power);
        // The fraction of light that the surface reflects like a mirror. It is higher at grazing angles.
        float edge = pow(1 - saturate(dot(surface.normal, view)), 5);
        float mirror = lerp(0.04, 1, surface.shine) + (1 - surface.roughness) * edge * 0.6;
        light.specular = light.sun * (highlight * (power + 8) / 25 * mirror);
        light.reflection =
            GetReflectedLight(reflect(-view, surface.normal), surface.roughness) * (mirror * occlusion * smoothness);
    }
    return light;
}

float3 Illuminate(Surface surface, SunLight light, float3 position) {
    float3 tint = lerp(1, surface.albedo, surface.shine);
    return (surface.albedo * (light.ambient + light.sun) + (light.specular + light.reflection) * tint) *
               GetWaterTransmittance(position) +
           surface.glow;
}
