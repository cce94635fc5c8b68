#pragma once

#include "tools/modelmaker/solid.h"

#include <filesystem>
#include <string>
#include <vector>

// The contents of a .model file: bones, and solids that are attached to them.
//
//     bone turret at 0 0 30              a bone, placed relative to the one that it is indented below
//         drum metal size 20 20 8        a solid on it, in a colour of the palette
//
// The first bone is the root. X is right, Y forward, Z up, whatever the bones do. A bone takes these options:
//     aim                  x is down, y forward, z right here and below, as the game wants it for aiming
//     like OTHER mirror x  a copy of that bone and all below it, on the other side of their parent
//     like OTHER turn 90   the same, turned about their parent
// A name such as l_core_01..12 makes that many bones in a ring around their parent.
//
// Solids stand on their place and grow upwards:
//     box, drum (round), prism (flat sides), ball, dome (half a ball)
//     plate metal outline 0 0 10 0 10 5 size 1 1 4     corners, scaled by the size
//     lathe metal profile 0 0 5 0 3 8 0 8 size 1 1 1   radius and height, scaled; from the axis to the axis
// They take these options:
//     at X Y Z, turn X Y Z (degrees), along x or y (grow that way instead of up)
//     taper X Y (how much of the size is left at the top), lean X Y (how far the top is moved)
//     sides N, hole SIZE (through a drum), bevel WIDTH (by default only large solids have one)
//     mirror x or y (a second one opposite), around N (so many, around the bone)
//
// "mesh NAME" puts the solids after it into a mesh of that name; roads read from it how to lay the mesh.
// "backwards" turns all that stands before it half round, and the model's animations with it. Mobs need it,
// because the game moves them towards their -Y.

namespace modelmaker {

struct Bone {
    std::string name;
    i32 parent;
    Float4 place; // the position in model space
    bool isAiming = false;
};

struct Solid {
    u32 mesh;
    i32 bone;
    Float4 coordinates; // the texture coordinates of its colour in the palette
    Surface surface;    // in model space
};

struct Description {
    std::vector<Bone> bones;
    std::vector<std::string> meshes;
    std::vector<Solid> solids;
    bool isBackwards = false;
};

// Returns the nearest folder, from the model's own upwards, that has a palette.txt. That file names the colours of
// the palette pictures beside it, cell by cell. A model outside of any content uses the palette of the game that the
// program was built with.
std::filesystem::path FindPalette(const std::filesystem::path& model);

Description ReadDescription(const std::filesystem::path& path, std::vector<std::string>& errors,
                            std::vector<std::filesystem::path>& inputs);

} // namespace modelmaker
