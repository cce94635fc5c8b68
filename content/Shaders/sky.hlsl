// The sky texture is a panorama. Its columns go once around the horizon, with north in the middle and east to the right
// of it. Its rows go from straight up to straight down.

TEXTURE_2D(gSamplerSky, 12)

cbuffer SkyConstants : register(b4) {
    row_major float4x4 gWorldMatrix; // rotates the sky
};

float3 GetSky(float3 direction) {
    direction = mul(direction, (float3x3)gWorldMatrix);
    // atan2 is undefined straight up and straight down.
    float bearing = dot(direction.xy, direction.xy) > 0 ? atan2(direction.x, direction.y) : 0;
    float2 uv = float2(bearing / 6.2831853 + 0.5, acos(clamp(direction.z, -1, 1)) / 3.1415927);
    return ToLinear(SAMPLE_LEVEL(gSamplerSky, uv, 0).rgb);
}
