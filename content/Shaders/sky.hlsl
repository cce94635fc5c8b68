// The sky's picture goes once around the horizon, from north over east, and from the zenith down to the nadir.

TEXTURE_2D(gSamplerSky, 12)

float3 GetSky(float3 direction) {
    // Straight up and straight down have no bearing.
    float bearing = dot(direction.xy, direction.xy) > 0 ? atan2(direction.x, direction.y) : 0;
    float2 uv = float2(bearing / 6.2831853 + 0.5, acos(clamp(direction.z, -1, 1)) / 3.1415927);
    return ToLinear(SAMPLE_LEVEL(gSamplerSky, uv, 0).rgb);
}
