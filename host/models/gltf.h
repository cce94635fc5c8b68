#pragma once

// Includes the glTF library without image loading or file access, so a model file must be self-contained.

#define TINYGLTF_NO_STB_IMAGE
#define TINYGLTF_NO_STB_IMAGE_WRITE
#define TINYGLTF_NO_EXTERNAL_IMAGE
#define TINYGLTF_NO_FS
#include <tiny_gltf.h>

#include "host/types.h"

#include <span>
#include <string>

namespace host::models {

// Appends numbers to the document and returns the accessor for them. It is meant for code that writes model
// files. The type is one of the library's, such as TINYGLTF_TYPE_VEC3, and the numbers are f32, u16 or u32.
template <class Number>
i32 AddNumbers(tinygltf::Model& document, std::span<const Number> numbers, int type);

std::string WriteBinary(const tinygltf::Model& document);

// Returns one sentence, with a remedy, for each feature of a valid model file that the import ignores.
std::vector<std::string> DescribeUnusedParts(std::string_view bytes);

} // namespace host::models
