#pragma once

#include <filesystem>
#include <string>

// The texture file of a picture, with all its mip levels. Empty, with the reason, for a file that is no
// picture.
std::string CompileTexture(const std::filesystem::path& picture, std::string* error);
