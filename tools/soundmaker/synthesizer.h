#pragma once

// Sounds from short recipes, so that the content needs no recordings. A recipe is an object:
//     seconds    length; with "tempo" (beats a minute) give "beats" instead, and all times below are beats
//     loop       what rings past the end comes back at the start, so that the loop has no seam
//     stereo     two channels
//     level      loudest point in decibels below full scale, -3 at first
//     echo       [time, strength]
//     parts      what sounds, each with
//         wave       sine, triangle, saw, square, noise, or a struck wood, metal or skin
//         pitch      hertz, a note such as "A3" or "F#4", or a list: a chord
//         slide      factor that the pitch reaches at the end
//         at         times at which the part sounds, 0 at first; or "every" and "times"
//         attack, hold, decay    seconds (never beats) of the volume's rise, rest and fall
//         gain       1 at first
//         lowpass, highpass      hertz, or [from, to] over the sound's life
//         spread     detuning in cents between the voices of the two channels

#include "host/sound/bank.h"

namespace Json {
class Value;
}

namespace soundmaker {

// Throws SourceError for a mistake in the recipe.
host::sound::Pcm Synthesize(const Json::Value& recipe);

} // namespace soundmaker
