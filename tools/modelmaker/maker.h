#pragma once

#include <filesystem>
#include <string>
#include <vector>

// Makes the model files that the game loads (host/models/models.h). Sources are descriptions of models and of
// animations (description.h, movement.h), or binary glTF from a modelling program, which stays as it is.

namespace modelmaker {

struct MakeResult {
    std::string bytes;                 // the contents of a .glb file
    std::vector<std::string> errors;   // Each is "FILE:LINE: TEXT". If there are any, the bytes are invalid.
    std::vector<std::string> warnings; // about what the game will not use
    std::vector<std::filesystem::path> inputs; // files read besides the source
    std::vector<std::string> bones, materials; // the names in a file with meshes
    std::vector<std::string> events;           // that its animations raise
};

// Ignores the case, because the content's sources may be written either way.
bool HasEnding(const std::filesystem::path& source, const char* ending);

// It is thread-safe.
MakeResult MakeModel(const std::filesystem::path& source);

} // namespace modelmaker
