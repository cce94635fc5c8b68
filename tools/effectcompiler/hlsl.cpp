/*
 * Compiles one entry point of an effect's HLSL in steps: glslang parses and links it and emits
 * SPIR-V, which a Translator turns into GLSL through SPIRV-Cross. On the way the Translator fills
 * the HlslShader with inputs, outputs, constant buffers and textures, and at the end it has
 * glslang parse the GLSL as a check. The Translator throws its errors as
 * spirv_cross::CompilerError; CompileHlsl catches them and returns them as text, like the other
 * faults. A step runs only if those before it succeeded.
 */
#include "tools/effectcompiler/hlsl.h"

#include <glslang/SPIRV/GlslangToSpv.h>
#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>
#include <spirv_cross/spirv_glsl.hpp>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <regex>
#include <set>
#include <sstream>

using host::graphics::ShaderStage;

namespace {

// Shaders are compiled on several threads, and constructing a regular expression is not thread-safe.
const std::regex cShadowSampler(R"(uniform sampler\w+Shadow (\w+))");

// Indexed by ShaderStage, so the order must be that of its values.
constexpr EShLanguage cLanguages[] = {EShLangVertex, EShLangFragment, EShLangGeometry};

struct Semantic {
    std::string name;
    u32 index = 0;
};

// Splits a semantic such as "TexCoord12" into TEXCOORD and 12.
Semantic ParseSemantic(std::string text) {
    std::ranges::transform(text, text.begin(), [](unsigned char c) { return std::toupper(c); });
    // In TEXCOORD12 the last character that is no digit is at 7, so end is 8. Without digits the
    // index is 0, which makes COLOR and COLOR0 the same. An empty text gives an empty name, since
    // npos + 1 is 0.
    const std::size_t end = text.find_last_not_of("0123456789") + 1;
    const u32 index = end < text.size() ? static_cast<u32>(std::strtoul(text.c_str() + end, nullptr, 10)) : 0;
    return {text.substr(0, end), index};
}

// Returns the location of a value that is passed between two stages, or -1 for a semantic that has none.
i32 GetVaryingLocation(const Semantic& semantic) {
    // Outputs of one stage and inputs of the next are placed separately and meet only through this
    // table: COLOR2 is at 16 + 2 = 18 on both sides. The ranges must not overlap, or two semantics
    // would share a location.
    static constexpr struct {
        const char* name;
        i32 first;
        u32 count;
    } cPlaces[] = {{"TEXCOORD", 0, 16}, {"COLOR", 16, 4},    {"NORMAL", 20, 2},
                   {"TANGENT", 22, 2},  {"BINORMAL", 24, 2}, {"POSITION", 26, 4}};
    for (const auto& [name, first, count] : cPlaces)
        if (semantic.name == name && semantic.index < count)
            return first + static_cast<i32>(semantic.index);
    return -1;
}

// glslang only warns about this, but the shader would read zeros.
constexpr std::string_view cIgnoredDefaults = "struct-member initializers ignored";

// Returns the errors of glslang's log, each as "FILE:LINE: text". Only the first error of a line is kept, since it
// causes the others.
std::string TidyLog(const std::string& log) {
    std::string errors, lastPlace;
    std::istringstream lines(log);
    for (std::string line; std::getline(lines, line);) {
        // The place, such as "glow.hlsl:7:", stands between the prefix and the quoted name; it is
        // kept and the rest replaced.
        if (const std::size_t ignored = line.find(cIgnoredDefaults); ignored != std::string::npos)
            errors += line.substr(std::strlen("WARNING: "), line.find(" '") - std::strlen("WARNING: ")) +
                      " constants have their defaults in the effect's description\n";
        if (!line.starts_with("ERROR: ") || line.find("No code generated") != std::string::npos)
            continue;
        const std::string error = line.substr(std::strlen("ERROR: "));
        const std::string place = error.substr(0, error.find(": "));
        // exchange stores the new place and returns the previous one, so of consecutive errors
        // with the same place only the first remains.
        if (std::exchange(lastPlace, place) != place)
            errors += error + "\n";
    }
    // If no line has the expected form, the whole log is returned, so that its message is not
    // lost.
    return errors.empty() ? log : errors;
}

// Returns the HLSL name of the type, such as "float4x4".
std::string GetTypeName(const spirv_cross::SPIRType& type) {
    std::string name = type.basetype == spirv_cross::SPIRType::Int    ? "int"
                       : type.basetype == spirv_cross::SPIRType::UInt ? "uint"
                                                                      : "float";
    if (type.vecsize > 1)
        name += std::to_string(type.vecsize);
    return type.columns > 1 ? name + "x" + std::to_string(type.columns) : name;
}

// Serves for one shader. Run appends to the lists of the HlslShader, so these must start empty; if
// it throws, they may be partly filled.
class Translator {
public:
    Translator(std::vector<u32> spirv, ShaderStage stage, HlslShader* shader)
        : mCompiler(std::move(spirv)), mStage(stage), mShader(shader) {}

    // Throws spirv_cross::CompilerError.
    void Run(const std::set<std::string>& bools) {
        spirv_cross::CompilerGLSL::Options options;
        options.version = 450;
        options.es = false;
        options.vertex.support_nonzero_base_instance = false;
        mCompiler.set_common_options(options);
        // has_active_builtin answers from this analysis, so it must come first.
        mCompiler.update_active_builtins();
        const auto isWritten = [&](spv::BuiltIn value) {
            return mCompiler.has_active_builtin(value, spv::StorageClassOutput);
        };
        mShader->writesPosition = isWritten(spv::BuiltInPosition);
        if (isWritten(spv::BuiltInClipDistance) || isWritten(spv::BuiltInCullDistance))
            throw spirv_cross::CompilerError("nothing is cut by distances; call clip in the pixel shader");
        // Restricts the resources to those the shader uses: an unused input, for example, needs no
        // semantic that has a place.
        const auto active = mCompiler.get_active_interface_variables();
        const spirv_cross::ShaderResources resources = mCompiler.get_shader_resources(active);

        host::graphics::ShaderCode code;
        code.stage = mStage;
        // These steps set the locations, names and bindings that compile writes into the GLSL, so
        // they must come before it.
        PlaceInputs(resources, &code);
        PlaceOutputs(resources);
        DescribeConstants(resources, bools);
        CombineTextures();
        mShader->usesStructuredBuffers = !resources.storage_buffers.empty();
        mCompiler.set_enabled_interface_variables(active);
        code.text = mCompiler.compile();
        // Passes that draw the same mesh with different shaders must get the same depths.
        if (const size_t main = code.text.rfind("void main()"); mShader->writesPosition)
            code.text.insert(std::min(main, code.text.find("\nlayout(")), "\ninvariant gl_Position;\n");
        // A texture sampled with a comparison is declared with a type such as sampler2DShadow, and
        // the name after it goes into the message.
        if (std::smatch found; std::regex_search(code.text, found, cShadowSampler))
            throw spirv_cross::CompilerError(found.str(1) + ": samplers do not compare; do it in the shader");
        CheckText(code.text);
        mShader->code = WriteShaderCode(code);
    }

private:
    Semantic GetSemantic(const spirv_cross::Resource& resource) const {
        return ParseSemantic(mCompiler.get_decoration_string(resource.id, spv::DecorationHlslSemanticGOOGLE));
    }

    void Place(const spirv_cross::Resource& resource, i32 location, std::vector<HlslValue>* values) {
        const Semantic semantic = GetSemantic(resource);
        const std::string text = semantic.name + std::to_string(semantic.index);
        // Without the name of its structure.
        const std::string name = resource.name.substr(resource.name.rfind('.') + 1);
        // Tested before the location, because a value without a semantic could otherwise be
        // reported as one whose semantic has no place.
        if (semantic.name.empty())
            throw spirv_cross::CompilerError(name + " has no semantic");
        if (location < 0)
            throw spirv_cross::CompilerError(name + ": there is no place for the semantic " + text +
                                             "; TEXCOORD has room for anything");
        if (std::ranges::find(*values, location, &HlslValue::location) != values->end())
            throw spirv_cross::CompilerError(name + ": two values have the semantic " + text +
                                             "; an array needs a name and a semantic for each element");
        // base_type_id is the type without its array. A geometry shader's input, an array over the
        // vertices of the primitive, is thus described by its element, such as float4.
        values->push_back({location, text, GetTypeName(mCompiler.get_type(resource.base_type_id))});
        mCompiler.set_decoration(resource.id, spv::DecorationLocation, static_cast<u32>(location));
    }

    void PlaceInputs(const spirv_cross::ShaderResources& resources, host::graphics::ShaderCode* code) {
        for (const auto& input : resources.stage_inputs) {
            const Semantic semantic = GetSemantic(input);
            if (mStage != ShaderStage::Vertex) {
                Place(input, GetVaryingLocation(semantic), &mShader->inputs);
                continue;
            }
            // Vertex inputs come from vertex buffers and not from another stage, so
            // GetVaryingLocation does not apply, and their semantics are also stored with the
            // shader code.
            Place(input, host::graphics::GetInputLocation(semantic.name, semantic.index), &mShader->inputs);
            code->inputs.push_back({semantic.name, semantic.index});
        }
    }

    void PlaceOutputs(const spirv_cross::ShaderResources& resources) {
        if (mStage == ShaderStage::Pixel)
            return; // SV_TARGET's index is the location already
        for (const auto& output : resources.stage_outputs)
            Place(output, GetVaryingLocation(GetSemantic(output)), &mShader->outputs);
    }

    // HLSL packs vectors more tightly than GLSL can.
    static void CheckPlace(const HlslConstant& constant, const spirv_cross::SPIRType& type) {
        // GLSL aligns a scalar to 4 bytes, a vector of two to 8, and wider vectors, matrices and
        // arrays to 16. HLSL puts a float3 after a float at byte 4, and 4 % 16 is not 0, so this
        // is an error. With the float3 first, the float lies at 12, a multiple of 4.
        const bool isWide = !type.array.empty() || type.columns > 1 || type.vecsize > 2;
        const u32 boundary = isWide ? 16 : type.vecsize * 4;
        if (constant.offset % boundary != 0)
            throw spirv_cross::CompilerError(
                constant.name + " begins at byte " + std::to_string(constant.offset) +
                " of its buffer, which is no multiple of " + std::to_string(boundary) +
                "; put wide constants before narrow ones");
    }

    void DescribeConstants(const spirv_cross::ShaderResources& resources,
                           const std::set<std::string>& bools) {
        for (const auto& block : resources.uniform_buffers) {
            const spirv_cross::SPIRType& type = mCompiler.get_type(block.base_type_id);
            HlslConstantBuffer buffer;
            buffer.name = mCompiler.get_name(block.base_type_id);
            buffer.slot = mCompiler.get_decoration(block.id, spv::DecorationBinding);
            for (u32 i = 0; i < type.member_types.size(); ++i) {
                HlslConstant constant;
                constant.name = mCompiler.get_member_name(type.self, i);
                constant.size = static_cast<u32>(mCompiler.get_declared_struct_member_size(type, i));
                constant.offset = mCompiler.type_struct_member_offset(type, i);
                const spirv_cross::SPIRType& memberType = mCompiler.get_type(type.member_types[i]);
                CheckPlace(constant, memberType);
                const auto kind = memberType.basetype;
                // SPIR-V has bools in buffers as unsigned integers, so the names found by
                // glslang's reflection are asked first. Unsigned integers become Int as well.
                constant.type = bools.contains(constant.name)          ? HlslType::Bool
                                : kind == spirv_cross::SPIRType::Float ? HlslType::Float
                                                                       : HlslType::Int;
                buffer.constants.push_back(std::move(constant));
            }
            mShader->constantBuffers.push_back(std::move(buffer));
        }
    }

    void CombineTextures() {
        // Loads need no sampler in HLSL, but one in GLSL.
        const spirv_cross::VariableID none = mCompiler.build_dummy_sampler_for_combined_images();
        // Makes one GLSL sampler for each texture and sampler used together. The dummy must exist
        // by now, or loads would have nothing to pair with.
        mCompiler.build_combined_image_samplers();
        for (const auto& pair : mCompiler.get_combined_image_samplers()) {
            const std::string name = mCompiler.get_name(pair.image_id);
            if (!mCompiler.has_decoration(pair.image_id, spv::DecorationBinding))
                throw spirv_cross::CompilerError(name + ": textures cannot be passed to functions");
            const u32 slot = mCompiler.get_decoration(pair.image_id, spv::DecorationBinding);
            // A load is paired with the dummy, which has no slot to compare.
            if (pair.sampler_id != none &&
                mCompiler.get_decoration(pair.sampler_id, spv::DecorationBinding) != slot)
                throw spirv_cross::CompilerError(name + ": texture and sampler must be in the same slot");
            mCompiler.set_name(pair.combined_id, name);
            mCompiler.set_decoration(pair.combined_id, spv::DecorationBinding, slot);
            // A texture that is both sampled and loaded occurs in two pairs with the same name and
            // slot, but is listed once.
            if (std::ranges::find(mShader->textures, HlslTexture{name, slot}) == mShader->textures.end())
                mShader->textures.push_back({name, slot});
        }
    }

    // Some HLSL passes the earlier steps but turns into GLSL that a driver would reject at the first draw.
    void CheckText(const std::string& glsl) const {
        glslang::TShader shader(cLanguages[static_cast<u32>(mStage)]);
        const char* text = glsl.c_str();
        shader.setStrings(&text, 1);
        if (shader.parse(GetDefaultResources(), 450, false, EShMsgDefault))
            return;
        const std::string error = TidyLog(shader.getInfoLog()); // "0:LINE: text"
        // Keeps what lies between the first ": " and the end of the line. The line number is
        // dropped, as it counts lines of the generated GLSL and not of the effect.
        throw spirv_cross::CompilerError(
            "not supported: " + error.substr(error.find(": ") + 2, error.find('\n') - error.find(": ") - 2));
    }

    spirv_cross::CompilerGLSL mCompiler;
    ShaderStage mStage;
    HlslShader* mShader;
};

} // namespace

// The error text must be empty at the call, because the check after the reflection takes any text
// in it for a failure. The shader is complete only if the result is true.
bool CompileHlsl(const std::string& source, const std::string& entryPoint, ShaderStage stage,
                 HlslShader* shader, std::string* errors) {
    // A static local is initialized once even if several threads arrive together, and the others
    // wait until glslang is ready.
    static const bool isInitialized = glslang::InitializeProcess();
    (void)isInitialized;
    const EShLanguage language = cLanguages[static_cast<u32>(stage)];
    constexpr auto cMessages = static_cast<EShMessages>(EShMsgReadHlsl | EShMsgSpvRules | EShMsgVulkanRules);

    // The preamble set below goes before the source. Its macro turns fmod(-5.5, 2) into -5.5 - 2 *
    // trunc(-2.75) = -1.5, with the sign of the dividend as in HLSL; rounding down would give 0.5.
    glslang::TShader glslangShader(language);
    const char* text = source.c_str();
    glslangShader.setStrings(&text, 1);
    // glslang's own fmod takes the sign of the divisor.
    glslangShader.setPreamble("#define fmod(x, y) ((x) - (y) * trunc((x) / (y)))\n");
    glslangShader.setEntryPoint(entryPoint.c_str());
    glslangShader.setSourceEntryPoint(entryPoint.c_str());
    glslangShader.setEnvInput(glslang::EShSourceHlsl, language, glslang::EShClientVulkan, 100);
    glslangShader.setEnvClient(glslang::EShClientVulkan, glslang::EShTargetVulkan_1_0);
    glslangShader.setEnvTarget(glslang::EShTargetSpv, glslang::EShTargetSpv_1_0);
    glslangShader.setEnvTargetHlslFunctionality1(); // keeps the semantics
    // Gives w of a pixel shader's SV_POSITION the meaning it has in Direct3D, not the reciprocal
    // that Vulkan supplies.
    glslangShader.setDxPositionW(true);
    const bool isParsed = glslangShader.parse(GetDefaultResources(), 500, false, cMessages);
    if (const std::string log = glslangShader.getInfoLog();
        !isParsed || log.find(cIgnoredDefaults) != std::string::npos) {
        *errors = TidyLog(log);
        return false;
    }
    // Declared after the shader and so destroyed before it, as glslang requires.
    glslang::TProgram program;
    program.addShader(&glslangShader);
    const bool isLinked = program.link(cMessages);
    // Linking can succeed without the entry point, in which case only the log tells.
    if (!isLinked ||
        std::string_view(program.getInfoLog()).find("Entry point not found") != std::string_view::npos) {
        *errors = isLinked ? "there is no function " + entryPoint + "\n" : TidyLog(program.getInfoLog());
        return false;
    }

    // Only glslang's own reflection distinguishes bools from integers, and a missing register from register 0.
    std::set<std::string> bools;
    // The option also lists block members that the shader does not use. DescribeConstants
    // describes those too and would otherwise take an unused bool for an Int.
    program.buildReflection(EShReflectionAllBlockVariables);
    const auto checkRegister = [&](const glslang::TObjectReflection& object) {
        if (object.name == "$Global")
            *errors += "constants need a cbuffer around them\n";
        else if (object.getBinding() < 0)
            *errors += object.name + ": has no register\n";
    };
    for (int i = 0; i < program.getNumUniformBlocks(); ++i)
        checkRegister(program.getUniformBlock(i));
    for (int i = 0; i < program.getNumUniformVariables(); ++i) {
        const glslang::TObjectReflection& uniform = program.getUniform(i);
        constexpr int cFirstBoolType = 0x8B56, cLastBoolType = 0x8B59; // GL_BOOL to GL_BOOL_VEC4
        if (uniform.index < 0) // only textures and samplers lie outside all blocks
            checkRegister(uniform);
        // An array may be listed as gFlags[0]; cutting at the bracket gives the member name that
        // DescribeConstants looks up.
        if (uniform.glDefineType >= cFirstBoolType && uniform.glDefineType <= cLastBoolType)
            bools.insert(uniform.name.substr(0, uniform.name.find('[')));
    }
    if (!errors->empty())
        return false;

    spv::SpvBuildLogger logger;
    std::vector<u32> spirv;
    glslang::GlslangToSpv(*program.getIntermediate(language), spirv, &logger);
    // Any message of the logger counts as a failure, even a warning.
    if (const std::string messages = logger.getAllMessages(); !messages.empty()) {
        *errors = entryPoint + ": " + messages;
        return false;
    }
    try {
        Translator(std::move(spirv), stage, shader).Run(bools);
    } catch (const spirv_cross::CompilerError& error) {
        *errors = entryPoint + ": " + error.what() + "\n";
        return false;
    }
    return true;
}
