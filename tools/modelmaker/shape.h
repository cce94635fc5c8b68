#pragma once

#include "tools/modelmaker/solid.h"
#include "tools/modelmaker/source.h"

namespace modelmaker {

// Throws when there is no such solid.
void CheckSolid(const std::string& kind);

// What a line tells after a solid's kind and colour (description.h), as it stands around its bone.
Surface ReadSolid(const std::string& kind, Line& line);

// The axis after the word "mirror": what turns things to the other side.
Matrix ReadMirror(Line& line);

} // namespace modelmaker
