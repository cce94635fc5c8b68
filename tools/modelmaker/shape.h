#pragma once

#include "tools/modelmaker/solid.h"
#include "tools/modelmaker/source.h"

namespace modelmaker {

// Throws when there is no such solid.
void CheckSolid(const std::string& kind);

// Reads the rest of a line after a solid's kind and colour (see description.h). The surface is relative to its bone.
Surface ReadSolid(const std::string& kind, Line& line);

// Reads the axis after the word "mirror", and returns the matrix that mirrors along it.
Matrix ReadMirror(Line& line);

} // namespace modelmaker
