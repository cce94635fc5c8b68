#include <fstream>

#define TINYGLTF_IMPLEMENTATION
#include "host/models/gltf.h"

#include <algorithm>
#include <sstream>

namespace host::models {

template <class Number>
i32 AddNumbers(tinygltf::Model& document, std::span<const Number> numbers, int type) {
    if (document.buffers.empty()) {
        document.buffers.emplace_back();
    }
    std::vector<unsigned char>& buffer = document.buffers[0].data;
    tinygltf::BufferView view;
    view.buffer = 0;
    view.byteOffset = buffer.size();
    view.byteLength = numbers.size_bytes();
    const auto* bytes = reinterpret_cast<const unsigned char*>(numbers.data());
    buffer.insert(buffer.end(), bytes, bytes + numbers.size_bytes());

    const size_t components = tinygltf::GetNumComponentsInType(type);
    tinygltf::Accessor accessor;
    accessor.bufferView = static_cast<int>(document.bufferViews.size());
    accessor.type = type;
    accessor.componentType = std::is_same_v<Number, f32>   ? TINYGLTF_COMPONENT_TYPE_FLOAT
                             : std::is_same_v<Number, u16> ? TINYGLTF_COMPONENT_TYPE_UNSIGNED_SHORT
                                                           : TINYGLTF_COMPONENT_TYPE_UNSIGNED_INT;
    accessor.count = numbers.size() / components;
    for (size_t i = 0; i < numbers.size(); ++i) {
        const double number = numbers[i];
        if (i < components) {
            accessor.minValues.push_back(number);
            accessor.maxValues.push_back(number);
        }
        accessor.minValues[i % components] = std::min(accessor.minValues[i % components], number);
        accessor.maxValues[i % components] = std::max(accessor.maxValues[i % components], number);
    }
    document.bufferViews.push_back(view);
    document.accessors.push_back(accessor);
    return static_cast<i32>(document.accessors.size()) - 1;
}

template i32 AddNumbers(tinygltf::Model&, std::span<const f32>, int);
template i32 AddNumbers(tinygltf::Model&, std::span<const u16>, int);
template i32 AddNumbers(tinygltf::Model&, std::span<const u32>, int);

std::string WriteBinary(const tinygltf::Model& document) {
    std::ostringstream stream;
    tinygltf::TinyGLTF().WriteGltfSceneToStream(const_cast<tinygltf::Model*>(&document), stream, false, true);
    return stream.str();
}

} // namespace host::models
