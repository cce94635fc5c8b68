#pragma once

// Makes a sound bank from its source, a JSON file:
//     sounds    by name: a recipe (see synthesizer.h), or the path of an Ogg Vorbis or WAV file beside the source
//     events    by name, as the game asks for them, each with the members below. In a name, * stands for any text, and
//               [0-9] for a digit. An event with the whole name goes before such a one.
//         play          a sound, or a list of sounds from which one is chosen at random each time
//         layers        in place of play: sounds that play together, each { play, volume, fadeIn or fadeOut },
//                       where the last two name the variable that controls the fade
//         bus           effects (the default), music or dialogue
//         volume        decibels
//         loop, limit, pitchSpread, distances [full, silent]
//         stops         buses that the event silences
//         persistent    true if other events' "stops" do not silence this one
//         like          another event, from which all missing members are taken

#include <string>
#include <vector>

namespace soundmaker {

struct BankResult {
    std::string bytes;               // the contents of a .msscmp file
    std::vector<std::string> errors; // Each is "FILE:LINE: TEXT". If there are any, the bytes are invalid.
    std::vector<std::string> inputs; // files read besides the source
    std::vector<std::string> events; // the names of its events
};

// It is thread-safe.
BankResult MakeBank(const std::string& source);

} // namespace soundmaker
