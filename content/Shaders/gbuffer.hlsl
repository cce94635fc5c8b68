// The surface that each pixel shows. Models and terrain write it to the G-buffer, and the lights read it.

struct Surface {
    float3 albedo;
    float3 normal;
    float roughness;
    float3 glow; // the light that the surface emits
    float shine; // 1 for a metal mirror, 0 for a dull surface
};

// The brightest glow that the G-buffer can store. White is 1.
static const float cMostGlow = 2.5;

struct GBuffer {
    float4 albedo : SV_Target0;
    float4 normal : SV_Target1; // the roughness is in alpha
    float4 glow : SV_Target2;   // the shine is in alpha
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
