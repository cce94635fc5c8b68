#pragma once

// The glTF library, without pictures and without access to files: a model file is whole, or it is refused.

#define TINYGLTF_NO_STB_IMAGE
#define TINYGLTF_NO_STB_IMAGE_WRITE
#define TINYGLTF_NO_EXTERNAL_IMAGE
#define TINYGLTF_NO_FS
#include <tiny_gltf.h>

#include "host/types.h"

#include <span>
#include <string>

namespace host::models {

// For those who make model files: each appends numbers to the document and gives the accessor that reads
// them.
i32 AddNumbers(tinygltf::Model& document, std::span<const f32> numbers, int type = TINYGLTF_TYPE_SCALAR);
i32 AddIndices(tinygltf::Model& document, std::span<const u32> indices);

std::string WriteBinary(const tinygltf::Model& document);

} // namespace host::models
