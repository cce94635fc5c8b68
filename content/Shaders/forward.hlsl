// Forward shading draws a surface once, lit by the sun and the sky only.

#include "sunlight.hlsl"

cbuffer ForwardConstants : register(b8) {
    float gOutputGamma; // 1 if the target takes linear colours
};

#if defined(SHADOWS)
float4 ShadeForward(Surface surface, float3 position, bool isSimple) {
    SunLight light = GetSunLight(surface, position, 1, SHADOWS ? GetSunVisibility(position) : 1, isSimple, 8);
    return float4(pow(Expose(Illuminate(surface, light, position)), gOutputGamma), 1);
}
#endif
