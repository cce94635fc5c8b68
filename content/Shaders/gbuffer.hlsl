// What is seen in each pixel, as the models write it and the lights read it.

struct Surface {
    float3 albedo;
    float3 normal;
    float roughness;
    float3 glow; // light of its own
    float shine; // how much of a mirror it is
};

// A surface may glow brighter than white.
static const float cMostGlow = 2.5;

struct GBuffer {
    float4 albedo : SV_Target0;
    float4 normal : SV_Target1; // with the roughness
    float4 glow : SV_Target2;   // with the shine
};

GBuffer PackSurface(Surface surface) {
    GBuffer buffer;
    buffer.albedo = float4(surface.albedo, 1);
    buffer.normal = float4(surface.normal * 0.5 + 0.5, surface.roughness);
    buffer.glow = float4(surface.glow / cMostGlow, surface.shine);
    return buffer;
}

Surface UnpackSurface(float4 albedo, float4 normal, float4 glow) {
    Surface surface;
    surface.albedo = albedo.rgb;
    surface.normal = normalize(normal.xyz * 2 - 1);
    surface.roughness = normal.a;
    surface.glow = glow.rgb * cMostGlow;
    surface.shine = glow.a;
    return surface;
}
