/*
 * Builds a tiny glTF model in memory and passes such models through the real writer and reader. A
 * test takes a fresh document, changes what it is about, and hands it to Read, which returns an
 * owned file or null. Other tests address nodes, accessors and even buffer bytes by number, so the
 * order in which things are added here matters.
 */
#pragma once

#include "host/models/gltf.h"
#include "host/models/models.h"

#include <memory>

// A post with an arm two units up, which carries a triangle and swings by a quarter turn to the left in a
// second, and a tip one unit ahead of the arm. ("Up" and "ahead" are ours: glTF has them as Y and -Z.)
inline tinygltf::Model SmallDocument() {
    using namespace host::models;
    tinygltf::Model document;
    document.nodes.resize(3);
    document.nodes[0].name = "post";
    document.nodes[0].children = {1};
    document.nodes[1].name = "arm";
    document.nodes[1].translation = {0, 2, 0};
    document.nodes[1].children = {2};
    document.nodes[1].mesh = 0;
    document.nodes[2].name = "tip";
    document.nodes[2].translation = {0, 0, -1};
    document.scenes.resize(1);
    document.scenes[0].nodes = {0};
    document.materials.resize(1);
    document.materials[0].name = "paint";

    tinygltf::Primitive primitive;
    primitive.mode = TINYGLTF_MODE_TRIANGLES;
    primitive.material = 0;
    // Each call adds an accessor, so the numbers follow the calls: 0 positions, 1 normals, 2
    // texture coordinates, 3 indices, 4 key times, 5 rotations.
    primitive.attributes["POSITION"] =
        AddNumbers<f32>(document, std::vector<f32>{0, 0, 0, 1, 0, 0, 0, 0, -1}, TINYGLTF_TYPE_VEC3);
    primitive.attributes["NORMAL"] =
        AddNumbers<f32>(document, std::vector<f32>{0, 1, 0, 0, 1, 0, 0, 1, 0}, TINYGLTF_TYPE_VEC3);
    primitive.attributes["TEXCOORD_0"] =
        AddNumbers<f32>(document, std::vector<f32>{0, 1, 1, 1, 0, 0}, TINYGLTF_TYPE_VEC2);
    // The values before this take 36 + 36 + 24 bytes, so the first index starts at byte 96 of the
    // buffer.
    primitive.indices = AddNumbers<u32>(document, std::vector<u32>{0, 1, 2}, TINYGLTF_TYPE_SCALAR);
    document.meshes.resize(1);
    // The primitive is copied here, so it must be complete by now.
    document.meshes[0].primitives = {primitive};

    document.animations.resize(1);
    // A reference into the vector: resizing document.animations after this would leave it
    // dangling.
    tinygltf::Animation& swing = document.animations[0];
    swing.name = "swing";
    swing.samplers.resize(1);
    swing.samplers[0].input = AddNumbers<f32>(document, std::vector<f32>{0, 1}, TINYGLTF_TYPE_SCALAR);
    // Quaternions as x, y, z, w: no turn, then sin 45° = cos 45° = 0.7071 about Y, which takes -Z
    // to -X.
    swing.samplers[0].output = AddNumbers<f32>(
        document, std::vector<f32>{0, 0, 0, 1, 0, 0.70710678f, 0, 0.70710678f}, TINYGLTF_TYPE_VEC4);
    swing.channels.resize(1);
    swing.channels[0].sampler = 0;
    swing.channels[0].target_node = 1;
    swing.channels[0].target_path = "rotation";
    return document;
}

struct FreeFile {
    // unique_ptr skips its deleter for null, so a refused file does not get here.
    void operator()(host::models::GrannyFile* file) const { GrannyFreeFile(file); }
};
using FilePtr = std::unique_ptr<host::models::GrannyFile, FreeFile>;

inline FilePtr Read(const tinygltf::Model& document, std::string* reason = nullptr) {
    // These bytes are gone when Read returns, so the loaded file must not point into them.
    const std::string bytes = host::models::WriteBinary(document);
    return FilePtr(host::models::GrannyReadEntireFileFromMemory(bytes.size(), bytes.data(), reason));
}
