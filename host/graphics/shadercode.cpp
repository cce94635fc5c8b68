#include "host/graphics/shadercode.h"

#include <algorithm>
#include <cstring>

namespace host::graphics {

static constexpr char cMark[8] = {'G', 'L', 'S', 'H', 'A', 'D', 'E', '1'};

static u64 ComputeSum(std::span<const u8> bytes) {
    u64 sum = 0xCBF29CE484222325;
    for (const u8 byte : bytes)
        sum = (sum ^ byte) * 0x100000001B3;
    return sum;
}

// The format is the signature, a checksum of the rest, the stage, the number of inputs, the inputs (name, 0,
// index) and the text.
std::vector<u8> WriteShaderCode(const ShaderCode& code) {
    std::string body;
    body += static_cast<char>(code.stage);
    body += static_cast<char>(code.inputs.size());
    for (const ShaderInput& input : code.inputs) {
        body += input.semantic;
        body += '\0';
        body += static_cast<char>(input.index);
    }
    body += code.text;
    const u64 sum = ComputeSum({reinterpret_cast<const u8*>(body.data()), body.size()});
    std::string bytes(cMark, sizeof cMark);
    bytes.append(reinterpret_cast<const char*>(&sum), sizeof sum);
    bytes += body;
    return {bytes.begin(), bytes.end()};
}

std::optional<ShaderCode> ReadShaderCode(std::span<const u8> bytes) {
    u64 sum = 0;
    constexpr std::size_t cHeader = sizeof cMark + sizeof sum;
    if (bytes.size() < cHeader + 2 || std::memcmp(bytes.data(), cMark, sizeof cMark) != 0)
        return {};
    std::memcpy(&sum, bytes.data() + sizeof cMark, sizeof sum);
    bytes = bytes.subspan(cHeader);
    if (sum != ComputeSum(bytes))
        return {};

    ShaderCode code;
    code.stage = static_cast<ShaderStage>(bytes[0]);
    code.inputs.resize(bytes[1]);
    bytes = bytes.subspan(2);
    for (ShaderInput& input : code.inputs) {
        const std::size_t length = std::find(bytes.begin(), bytes.end(), 0) - bytes.begin();
        if (length + 2 > bytes.size())
            return {};
        input.semantic.assign(bytes.begin(), bytes.begin() + length);
        input.index = bytes[length + 1];
        bytes = bytes.subspan(length + 2);
    }
    code.text.assign(bytes.begin(), bytes.end());
    return code;
}

i32 GetInputLocation(std::string_view semantic, u32 index) {
    // OpenGL guarantees only 16 vertex attributes.
    static constexpr struct {
        std::string_view semantic;
        u32 index;
    } cInputs[16] = {
        {"POSITION", 0}, {"NORMAL", 0},   {"BLENDWEIGHT", 0},  {"BLENDINDICES", 0},
        {"COLOR", 0},    {"COLOR", 1},    {"COLOR", 2},        {"COLOR", 3},
        {"TEXCOORD", 0}, {"TEXCOORD", 1}, {"TEXCOORD", 2},     {"TEXCOORD", 3},
        {"TANGENT", 0},  {"BINORMAL", 0}, {"BLENDINDICES", 1}, {"PSIZE", 0},
    };
    if (semantic == "SV_POSITION")
        semantic = "POSITION";
    for (i32 location = 0; location < 16; ++location)
        if (cInputs[location].semantic == semantic && cInputs[location].index == index)
            return location;
    return -1;
}

} // namespace host::graphics
