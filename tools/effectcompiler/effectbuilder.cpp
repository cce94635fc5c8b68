/*
 * Compiles an effect description into the bytes of one effect file. Each combination of entry
 * point and macros is compiled once per stage, on several threads, and passes refer to the results
 * by index. Then the inputs of each stage are checked against what the stage before it gives, and
 * the buffers and textures of all shaders are merged into two shared lists, which shaders refer to
 * by bit masks. Errors are collected in the effect along the way, and a file is only written if
 * there are none.
 */
#include "tools/effectcompiler/effectbuilder.h"

#include "engine/graphics/device/kzvertexdeclaration.h"
#include "tools/effectcompiler/effectdescription.h"
#include "tools/effectcompiler/hlsl.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <map>
#include <sstream>
#include <thread>

namespace fs = std::filesystem;
using host::graphics::ShaderStage;

namespace {

constexpr u32 cMaxConstantSlots = 14;
constexpr u32 cMaxTextureSlots = 16;
constexpr u32 cStageCount = 3;
// Written for a stage that a pass leaves out. Real indices share the same 16 bits and must stay
// below this value.
constexpr u16 cNoShader = 0xFFFF;

// AddShader fills the fields by position and CheckPass unpacks them by position, so a new or moved
// field needs a change in both.
struct Shader {
    u32 line; // the line of one of the passes that use the shader
    std::string entryPoint;
    std::string source; // the macros, followed by the text with all its includes
    HlslShader compiled;
    std::string errors;
};

// Appends values without padding, names or offsets. A reader has to take them in the same order
// and with the same widths.
class FileWriter {
public:
    void Write(const void* data, std::size_t size) {
        const auto* bytes = static_cast<const u8*>(data);
        mBytes.insert(mBytes.end(), bytes, bytes + size);
    }
    // The argument's type decides how many bytes are written, so the casts at the calls are part
    // of the file format.
    template <class T>
    void WriteNumber(T number) {
        // The bytes are copied as they are in memory, which gives little-endian numbers only on
        // such a machine.
        static_assert(std::endian::native == std::endian::little);
        Write(&number, sizeof number);
    }
    // Counts take 16 bits, so a list may have at most 65535 entries.
    void WriteCount(std::size_t count) { WriteNumber(static_cast<u16>(count)); }
    void WriteText(const std::string& text) {
        // The length comes first and no zero byte follows the text.
        WriteNumber(static_cast<u32>(text.size()));
        Write(text.data(), text.size());
    }
    std::vector<u8> Take() { return std::move(mBytes); }

private:
    std::vector<u8> mBytes;
};

// Works on references into the effect and the description, so both must outlive it. The effect
// needs at least one dependency, the first being the effect's own source, and that list must not
// grow meanwhile, since the path is a reference to its first element.
class EffectBuilder {
public:
    EffectBuilder(const EffectDescription& description, CompiledEffect* effect)
        : mPath(effect->dependencies[0]),
          mDependencies(effect->dependencies),
          mDescription(description),
          mErrors(effect->errors) {}

    // The order matters. All shaders are added before any is compiled, because the compile step
    // keeps pointers into the lists. The checks need the compiled inputs, outputs and resources,
    // so they run only if everything compiled. The resource lists must be complete before writing,
    // because the masks count positions in them. CheckPass and CollectResources both run even if
    // the first finds errors, so that one build reports both kinds.
    std::vector<u8> Run() {
        for (const TechniqueDescription& technique : mDescription.techniques)
            for (const PassDescription& pass : technique.passes)
                for (u32 stage = 0; stage < cStageCount; ++stage)
                    AddShader(stage, pass, technique.macros);
        CompileShaders();
        if (!mErrors.empty())
            return {};
        for (const TechniqueDescription& technique : mDescription.techniques)
            for (const PassDescription& pass : technique.passes)
                CheckPass(pass, technique.macros);
        CollectResources();
        return mErrors.empty() ? WriteFile() : std::vector<u8>();
    }

private:
    void Fail(u32 line, const std::string& text) {
        AddError(mPath.string() + ":" + std::to_string(line) + ": " + text);
    }

    void AddError(const std::string& text) {
        if (std::ranges::find(mErrors, text) == mErrors.end()) // Variants usually fail with the same error.
            mErrors.push_back(text);
    }

    // The compiler names files as the source's #line directives do, relative to the effect's folder.
    void FailInShader(const Shader& shader, const std::string& error) {
        // For an effect fx/a.fx, the message "b.h:7: ..." becomes "fx/b.h:7: ..." and is kept if
        // fx/b.h is a dependency. The colon keeps a file from matching another whose name merely
        // starts the same. A message that names no known file is reported at the line of the pass
        // instead.
        const std::string full = (mPath.parent_path() / error).string();
        const bool namesFile = std::ranges::any_of(
            mDependencies, [&](const fs::path& file) { return full.starts_with(file.string() + ":"); });
        namesFile ? AddError(full) : Fail(shader.line, error);
    }

    // An empty entry point is never added, so a stage that the pass leaves out gives cNoShader
    // here.
    u16 FindShader(u32 stage, const std::string& entryPoint, const std::string& macros) const {
        const auto found = mShaderIndices[stage].find({entryPoint, macros});
        return found == mShaderIndices[stage].end() ? cNoShader : found->second;
    }

    void AddShader(u32 stage, const PassDescription& pass, const std::string& macros) {
        const std::string& entryPoint = pass.entryPoints[stage];
        if (entryPoint.empty())
            return;
        std::vector<Shader>& shaders = mShaders[stage];
        // The list's size before the insertion is the index that the new shader will have. If two
        // passes use the same entry point with the same macros, the second finds the key and adds
        // nothing; other macros give a shader of their own. The macros stand before the text so
        // that they apply to all of it.
        if (mShaderIndices[stage].try_emplace({entryPoint, macros}, static_cast<u16>(shaders.size())).second)
            shaders.push_back({pass.line, entryPoint, macros + mDescription.text, {}, {}});
    }

    void CompileShaders() {
        // The pointers stay valid because no shader is added from here on.
        std::vector<std::pair<Shader*, ShaderStage>> work;
        for (u32 stage = 0; stage < cStageCount; ++stage)
            for (Shader& shader : mShaders[stage])
                work.push_back({&shader, static_cast<ShaderStage>(stage)});
        // Hands out the work. Each increment returns a different number, so no shader is compiled
        // twice. With three shaders and two threads, the thread that finishes first takes the
        // third, and then both get numbers past the end and stop. A thread writes only to the
        // shader it took, so no lock is needed.
        std::atomic<std::size_t> next = 0;
        const auto compile = [&] {
            for (std::size_t i = next++; i < work.size(); i = next++) {
                const auto [shader, stage] = work[i];
                CompileHlsl(shader->source, shader->entryPoint, stage, &shader->compiled, &shader->errors);
            }
        };
        {
            // The number of processors may be reported as 0. Then no helper starts and the calling
            // thread does all the work, as it also does with a single shader.
            const std::size_t threads =
                std::min<std::size_t>(std::thread::hardware_concurrency(), work.size());
            // The threads are joined when this list goes out of scope, so the results below are
            // read only after all of them have finished.
            std::vector<std::jthread> helpers;
            for (std::size_t i = 1; i < threads; ++i)
                helpers.emplace_back(compile);
            compile();
        }
        // Errors are reported on one thread and in the order of the work list, so they do not
        // depend on which shader was finished first. Any line of text that is not empty counts as
        // an error and stops the build.
        for (const auto& [shader, stage] : work) {
            std::istringstream lines(shader->errors);
            for (std::string line; std::getline(lines, line);)
                if (!line.empty())
                    FailInShader(*shader, line);
        }
    }

    // Returns the inputs that a vertex layout provides, with the types that a shader must declare. The number of
    // components may differ.
    static std::vector<HlslValue> GetLayoutValues(const std::string& layout) {
        using host::graphics::ElementType;
        // An unknown layout gives an empty list, and CheckPass then reports each input of the
        // vertex shader as missing.
        std::vector<HlslValue> values;
        for (const KZStandardVertexDeclaration& standard : cStandardVertexDeclarations) {
            if (layout != standard.mName)
                continue;
            KZVertexDeclaration declaration;
            declaration.Create(standard.mElements, standard.mName);
            for (const host::graphics::InputElement& element : declaration.GetElements()) {
                const bool isInteger =
                    element.type == ElementType::UnsignedByte || element.type == ElementType::UnsignedInt;
                values.push_back({host::graphics::GetInputLocation(element.semantic, element.index),
                                  {},
                                  isInteger ? "uint" : "float"});
            }
        }
        return values;
    }

    // Checks that every stage's inputs are provided. A driver would report this only at the first draw.
    void CheckPass(const PassDescription& pass, const std::string& macros) {
        // What the previous stage gives and its name for messages. Both start with the vertex
        // layout and move on with each stage that the pass has.
        std::vector<HlslValue> given = GetLayoutValues(pass.layout);
        std::string giver = "the layout " + pass.layout;
        bool hasPosition = false;
        for (const ShaderStage stage : {ShaderStage::Vertex, ShaderStage::Geometry, ShaderStage::Pixel}) {
            const u32 index = static_cast<u32>(stage);
            const u16 found = FindShader(index, pass.entryPoints[index], macros);
            // A stage that is left out changes nothing, so without a geometry shader the pixel
            // shader is checked against the vertex shader.
            if (found == cNoShader)
                continue;
            const auto& [line, entryPoint, source, compiled, errors] = mShaders[index][found];
            for (const HlslValue& input : compiled.inputs) {
                // Values are matched by location; the semantic only appears in the messages. For
                // the vertex stage the start of the type is enough, so "float3" fits a layout's
                // "float". Between stages the types must be the same, so "float3" does not fit
                // "float4".
                const auto match = std::ranges::find(given, input.location, &HlslValue::location);
                const std::string taken = entryPoint + " takes " + input.semantic;
                if (match == given.end())
                    Fail(pass.line, taken + ", which " + giver + " does not give");
                else if (stage == ShaderStage::Vertex ? !input.type.starts_with(match->type)
                                                      : input.type != match->type)
                    Fail(pass.line, taken + " as " + input.type + ", and " + giver + " gives " + match->type);
            }
            // The outputs replace the earlier ones. What the pixel shader takes must therefore be
            // passed on by a geometry shader if there is one.
            given = compiled.outputs;
            giver = entryPoint;
            // The last stage before the pixel shader decides, so a geometry shader has to write
            // the position itself.
            hasPosition = stage == ShaderStage::Pixel ? hasPosition : compiled.writesPosition;
        }
        if (!hasPosition)
            Fail(pass.line, "nothing gives SV_Position");
    }

    // Collects the buffers and textures that the shaders use, each once. All shaders must agree on them.
    void CollectResources() {
        // Resources are listed in the order in which the shaders first use them. This order is the
        // one in the file and gives each its bit in the masks.
        for (const auto& shaders : mShaders) {
            for (const Shader& shader : shaders) {
                for (const HlslConstantBuffer& buffer : shader.compiled.constantBuffers)
                    Collect(shader, buffer, cMaxConstantSlots, &mConstantBuffers);
                for (const HlslTexture& texture : shader.compiled.textures)
                    Collect(shader, texture, cMaxTextureSlots, &mTextures);
            }
        }
        for (const auto& [name, sampler] : mDescription.samplers)
            if (std::ranges::none_of(mTextures, [&, n = name](const HlslTexture& t) { return t.name == n; }))
                Fail(sampler.line, "no shader uses the texture " + name);
        for (const auto& [name, value] : mDescription.defaults)
            CheckDefault(name, value);
    }

    template <class Resource>
    void Collect(const Shader& shader, const Resource& resource, u32 slotCount,
                 std::vector<Resource>* known) {
        // Equal resources are done with here, so one with the same name further down must differ
        // in some way. It is added to the list even after an error, as the file will not be
        // written then.
        if (std::ranges::find(*known, resource) != known->end())
            return;
        if (resource.slot >= slotCount)
            Fail(shader.line, resource.name + " is in slot " + std::to_string(resource.slot) +
                                  ", and there are " + std::to_string(slotCount));
        for (const Resource& other : *known) {
            if (other.name == resource.name)
                Fail(shader.line, resource.name + " differs between shaders");
            else if (other.slot == resource.slot)
                Fail(shader.line, other.name + " and " + resource.name + " are in the same slot");
        }
        known->push_back(resource);
    }

    void CheckDefault(const std::string& name, const EffectDefault& value) {
        const std::size_t count = value.values.size();
        for (const HlslConstantBuffer& buffer : mConstantBuffers)
            for (const HlslConstant& constant : buffer.constants)
                if (constant.name == name) {
                    // Sizes are in bytes and a value takes 4, so a constant of 16 bytes has room
                    // for 4 values. Fewer are fine, as WriteConstant fills up with zeros. The
                    // first constant of this name decides.
                    if (count > constant.size / 4)
                        Fail(value.line, "the default of " + name + " has " + std::to_string(count) +
                                             " values, and there is room for " +
                                             std::to_string(constant.size / 4));
                    return;
                }
        Fail(value.line, "no shader has the constant " + name);
    }

    // Sets bit i if the shader uses entry i of the merged list. Using the second and fourth
    // entries gives 2 + 8 = 10. The 32 bits suffice because Collect refuses shared slots and slots
    // of 16 or more, so a file that gets written has at most 16 entries per list.
    template <class Resource>
    static u32 GetMask(const std::vector<Resource>& all, const std::vector<Resource>& used) {
        u32 mask = 0;
        for (u32 i = 0; i < all.size(); ++i)
            if (std::ranges::find(used, all[i]) != used.end())
                mask |= 1u << i;
        return mask;
    }

    std::vector<u8> WriteFile() {
        constexpr u16 cVersion = 10;
        mFile.WriteNumber(cVersion);
        mFile.WriteText(mPath.stem().string());
        // No stage number is written. The position tells the stage, so a stage without shaders
        // still writes its count of 0.
        for (const auto& shaders : mShaders) {
            mFile.WriteCount(shaders.size());
            for (const Shader& shader : shaders)
                WriteShader(shader);
        }
        mFile.WriteCount(mDescription.techniques.size());
        for (const TechniqueDescription& technique : mDescription.techniques)
            WriteTechnique(technique);
        mFile.WriteCount(mTextures.size());
        for (const HlslTexture& texture : mTextures)
            WriteTexture(texture);
        mFile.WriteCount(mConstantBuffers.size());
        for (const HlslConstantBuffer& buffer : mConstantBuffers) {
            mFile.WriteText(buffer.name);
            mFile.WriteNumber(static_cast<u16>(buffer.slot));
            mFile.WriteCount(buffer.constants.size());
            for (const HlslConstant& constant : buffer.constants)
                WriteConstant(constant);
        }
        return mFile.Take();
    }

    void WriteShader(const Shader& shader) {
        mFile.WriteText(shader.entryPoint);
        mFile.WriteNumber(static_cast<u32>(shader.compiled.usesStructuredBuffers));
        // The bits stand for positions in the lists that follow later in the file, not for slots.
        // A texture in slot 5 that comes first in the list has bit 0.
        mFile.WriteNumber(GetMask(mTextures, shader.compiled.textures));
        mFile.WriteNumber(GetMask(mConstantBuffers, shader.compiled.constantBuffers));
        mFile.WriteNumber(static_cast<u32>(shader.compiled.code.size()));
        mFile.Write(shader.compiled.code.data(), shader.compiled.code.size());
        mFile.WriteText(shader.source);
    }

    void WriteTechnique(const TechniqueDescription& technique) {
        mFile.WriteText(technique.name);
        mFile.WriteText(technique.variantFormat);
        mFile.WriteCount(technique.passes.size());
        // Passes hold indices into the shader lists of each stage, so shared shaders are in the
        // file once.
        for (const PassDescription& pass : technique.passes) {
            mFile.WriteText(pass.name);
            for (u32 stage = 0; stage < cStageCount; ++stage)
                mFile.WriteNumber(FindShader(stage, pass.entryPoints[stage], technique.macros));
            mFile.WriteText(pass.layout);
            mFile.WriteCount(pass.states.size());
            for (const auto& [state, value] : pass.states) {
                mFile.WriteNumber(state);
                mFile.WriteNumber(value);
            }
        }
    }

    void WriteTexture(const HlslTexture& texture) {
        const auto found = mDescription.samplers.find(texture.name);
        // A texture that the description does not mention gets the default sampler, so the record
        // looks the same in both cases.
        const EffectSampler sampler = found == mDescription.samplers.end() ? EffectSampler() : found->second;
        mFile.WriteText(texture.name);
        mFile.WriteNumber(static_cast<u16>(texture.slot));
        // These bytes have no count before them, so a reader has to know their number.
        mFile.Write(sampler.bytes.data(), sampler.bytes.size());
        mFile.WriteNumber(sampler.mipBias);
    }

    void WriteConstant(const HlslConstant& constant) {
        constexpr u8 cBool = 0;
        constexpr u8 cOther = 1;
        constexpr std::size_t cMaxBools = 8;
        const std::size_t count = constant.size / 4;
        // A bool constant with up to 8 values takes one byte for each, and everything else takes
        // 4. With 16 bytes it has 4 values and writes 4 bytes; with 64 bytes it has 16 values, is
        // marked as cOther and writes 64.
        const bool isBool = constant.type == HlslType::Bool && count <= cMaxBools;
        mFile.WriteText(constant.name);
        mFile.WriteNumber(static_cast<u16>(constant.size));
        mFile.WriteNumber(static_cast<u16>(constant.offset));
        mFile.WriteNumber(u16{0});
        mFile.WriteNumber(isBool ? cBool : cOther);

        // The values start as zeros, so a constant without a default, or the rest of a short one,
        // is written as 0. The default 1 2 for four floats becomes 1 2 0 0.
        std::vector<f64> values(count);
        if (const auto found = mDescription.defaults.find(constant.name);
            found != mDescription.defaults.end())
            std::ranges::copy(found->second.values, values.begin());
        // Integers and large bool arrays go through the last branch, which cuts off fractions: 2.7
        // becomes 2.
        for (const f64 value : values) {
            if (isBool)
                mFile.WriteNumber(static_cast<u8>(value != 0));
            else if (constant.type == HlslType::Float)
                mFile.WriteNumber(static_cast<f32>(value));
            else
                mFile.WriteNumber(static_cast<i32>(value));
        }
    }

    const fs::path& mPath;
    const std::vector<fs::path>& mDependencies;
    const EffectDescription& mDescription;
    std::vector<std::string>& mErrors;
    // One list per stage. The position in it is the index that passes store in the file, so
    // entries are only ever appended.
    std::vector<Shader> mShaders[cStageCount];
    // The key is the entry point and the macros.
    std::map<std::pair<std::string, std::string>, u16> mShaderIndices[cStageCount];
    std::vector<HlslConstantBuffer> mConstantBuffers;
    std::vector<HlslTexture> mTextures;
    FileWriter mFile;
};

} // namespace

// Errors from reading the description end the build before anything is compiled. The builder adds
// its own errors to the same list, so a result with errors has an empty file.
CompiledEffect BuildEffect(const fs::path& source) {
    CompiledEffect effect;
    const EffectDescription description = ReadEffectDescription(source, &effect.dependencies, &effect.errors);
    if (effect.errors.empty())
        effect.file = EffectBuilder(description, &effect).Run();
    return effect;
}
