#pragma once

#include "tools/modelmaker/description.h"

#include <filesystem>
#include <map>
#include <string>
#include <vector>

// What an .animation file describes: how the bones of a model move.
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
// A key's words: move X Y Z, turn X Y Z (degrees), size X Y Z, and evenly, to come there at an even speed;
// otherwise a bone speeds up and slows down between its keys. What a key does not tell is at rest.
//
// In place of length and bones, "reverse deploy.animation" plays another file backwards, without its events.

namespace modelmaker {

struct Key {
    f32 time;
    Float4 move = {}, turn = {}, size = {1, 1, 1, 0};
    bool isEven = false;
    f32 heading = 0; // degrees to the left, by which all of it is turned; but sizes stay along X and Y
};

struct Track {
    std::vector<Key> keys;
    f32 delay = 0; // what runs out at the end goes on at the start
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

// Where the track has its bone at a time within the length.
Key Evaluate(const Movement& movement, const Track& track, f32 time);

} // namespace modelmaker
