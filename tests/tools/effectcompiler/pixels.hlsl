struct Varyings {
    float4 position : SV_Position;
    float4 color : COLOR0;
    float2 uv : TEXCOORD0;
};

Varyings MakeVaryings(float3 position, float4 color, float2 uv) {
    Varyings v;
    v.position = float4(position, 1);
    v.color = color;
    v.uv = uv;
    return v;
}
