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

// For those who make model files: appends numbers to the document and gives the accessor that reads them. The
// type is one of the library's, such as TINYGLTF_TYPE_VEC3; the numbers are f32, u16 or u32.
template <class Number>
i32 AddNumbers(tinygltf::Model& document, std::span<const Number> numbers, int type);

std::string WriteBinary(const tinygltf::Model& document);

// Returns one sentence for each kind of thing in a sound model file that the import does not use, with its remedy.
std::vector<std::string> DescribeUnusedParts(std::string_view bytes);

} // namespace host::models
