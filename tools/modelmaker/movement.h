#pragma once

#include "tools/modelmaker/description.h"

#include <filesystem>
#include <map>
#include <string>
#include <vector>

// The contents of an .animation file, which says how the bones of a model move.
//
//     model gun.model
//     length 0.5
//     event_fire 0 0.25                        text events and their times
//     bone barrel_1                            keys: a time, and where the bone is then, seen from its rest
//         0
//         0.05 move 0 -4 0
//         0.3
//     bone barrel_2 like barrel_1 later 0.25   the same in turn; "mirror x" and "turn 90" suit a bone
//                                              that the model mirrored or turned so
//
// A key takes the options move X Y Z, turn X Y Z (degrees) and size X Y Z. With "evenly" the bone reaches the key at
// constant speed; otherwise it eases in and out. Whatever a key does not mention is at rest.
//
// In place of length and bones, "reverse deploy.animation" plays another file backwards, without its events.

namespace modelmaker {

struct Key {
    f32 time;
    Float4 move = {}, turn = {}, size = {1, 1, 1, 0};
    bool isEven = false;
    f32 heading = 0; // The whole track is turned left by this many degrees. Sizes still apply along X and Y.
};

struct Track {
    std::vector<Key> keys;
    f32 delay = 0; // Keys that are delayed past the end wrap around to the start.
};

struct Movement {
    Description model;
    f32 length = 0;
    bool isReversed = false;
    std::map<i32, Track> tracks; // by bone
    std::vector<std::pair<std::string, f32>> events;
};

Movement ReadMovement(const std::filesystem::path& path, std::vector<std::string>& errors,
                      std::vector<std::filesystem::path>& inputs);

// Returns the pose of the track's bone at a time within the animation's length.
Key Evaluate(const Movement& movement, const Track& track, f32 time);

} // namespace modelmaker
