#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace host::online {

// Reads a file that a person has written, of at most 1 MB. Returns nothing if that fails, and describes the reason.
std::optional<std::string> ReadTextFile(const std::filesystem::path& path, std::string* mistake);

} // namespace host::online
