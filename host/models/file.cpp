#include "host/models/import.h"
#include "host/models/memory.h"

#include <algorithm>
#include <limits>
#include <string_view>

namespace host::models {
namespace {

struct File : GrannyFile {
    std::pmr::monotonic_buffer_resource memory{Memory()};
};

// The library parses nested JSON recursively, so a damaged file could overflow the stack.
bool IsDeeplyNested(std::string_view json) {
    constexpr u32 cMaxDepth = 100;
    u32 depth = 0;
    bool inText = false;
    for (size_t i = 0; i < json.size() && depth < cMaxDepth; ++i) {
        const char c = json[i];
        if (inText && c == '\\') {
            ++i;
        } else if (c == '"') {
            inText = !inText;
        } else if (!inText) {
            depth += c == '[' || c == '{';
            depth -= depth > 0 && (c == ']' || c == '}');
        }
    }
    return depth == cMaxDepth;
}

tinygltf::Model Parse(std::string_view bytes) {
    if (bytes.size() > std::numeric_limits<u32>::max()) {
        throw Damaged{"the file is too large"};
    }
    // The JSON document follows the header, whose second-to-last word is its length.
    constexpr size_t cHeader = 20;
    u32 length = 0;
    if (bytes.size() > cHeader) {
        std::memcpy(&length, bytes.data() + cHeader - 8, sizeof length);
    }
    if (length > 0 && IsDeeplyNested(bytes.substr(cHeader, length))) {
        throw Damaged{"the document is nested too deeply"};
    }
    tinygltf::TinyGLTF reader;
    reader.SetImageLoader([](auto...) { return true; }, nullptr);
    tinygltf::Model document;
    std::string errors;
    if (!reader.LoadBinaryFromMemory(&document, &errors, nullptr,
                                     reinterpret_cast<const unsigned char*>(bytes.data()),
                                     static_cast<u32>(bytes.size()))) {
        throw Damaged{errors.empty() ? "the file is no binary glTF" : errors.substr(0, errors.find('\n'))};
    }
    return document;
}

void ReadFile(std::string_view bytes, File& file) {
    const tinygltf::Model document = Parse(bytes);
    Import import(document, file.memory);
    const std::vector<const GrannyMesh*> meshes = import.ReadMeshes();
    std::vector<const GrannyAnimation*> animations;
    for (const tinygltf::Animation& animation : document.animations) {
        animations.push_back(import.ReadAnimation(animation));
    }
    const char* name = import.mBones[0].name;
    const GrannySkeleton* skeleton = import.KeepOne(GrannySkeleton{name, import.Keep(import.mBones)});
    const GrannyModel* model = import.KeepOne(GrannyModel{name, skeleton, {}, import.Keep(meshes)});
    file.sectionCount = 1;
    file.info = {import.Keep(std::vector{skeleton}), import.Keep(std::vector{model}),
                 import.Keep(animations)};
}

} // namespace

std::vector<std::string> DescribeUnusedParts(std::string_view bytes) {
    const tinygltf::Model document = Parse(bytes);
    std::vector<std::string> texts;
    for (const tinygltf::Mesh& mesh : document.meshes) {
        const auto report = [&](auto isUnused, const char* text) {
            if (std::ranges::any_of(mesh.primitives, isUnused)) {
                texts.push_back("the mesh \"" + mesh.name + "\" has " + text);
            }
        };
        report([](const tinygltf::Primitive& primitive) { return !primitive.targets.empty(); },
               "morph targets (shape keys), which the game does not play; move it with bones");
        report([](const tinygltf::Primitive& primitive) { return primitive.attributes.contains("COLOR_0"); },
               "vertex colours, which the game does not draw; map it onto a texture such as palette.png");
    }
    for (const tinygltf::Material& material : document.materials) {
        // Modelling programs use grey for a material that has only been named.
        const std::vector<double>& color = material.pbrMetallicRoughness.baseColorFactor;
        if (color.size() >= 3 && (color[0] != color[1] || color[1] != color[2])) {
            texts.push_back("the colour of the material \"" + material.name +
                            "\" is not used; give the material a texture in a .materials file");
        }
    }
    if (!document.images.empty()) {
        texts.push_back(
            "the pictures inside the file are not used; save them as .png files, name them in a "
            ".materials file, and take them out of the materials before exporting");
    }
    return texts;
}

GrannyFile* GrannyReadEntireFileFromMemory(size_t size, const void* bytes, std::string* reason) {
    File* file = New<File>();
    std::string problem;
    try {
        ReadFile({static_cast<const char*>(bytes), size}, *file);
        return file;
    } catch (const Damaged& damaged) {
        problem = damaged.reason;
    } catch (const std::exception& exception) {
        problem = exception.what();
    }
    Delete(file);
    if (reason) {
        *reason = problem;
    }
    return nullptr;
}

const GrannyFileInfo* GrannyGetFileInfo(const GrannyFile* file) {
    return &file->info;
}

void GrannyFreeFileSection(GrannyFile* file, u32 section) {
    if (section == 0) {
        file->info = {};
        static_cast<File*>(file)->memory.release();
    }
}

void GrannyFreeFile(GrannyFile* file) {
    Delete(static_cast<File*>(file));
}

} // namespace host::models
