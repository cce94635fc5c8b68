#pragma once

// Synthesises sounds from short recipes, so that the content needs no recordings. A recipe is a JSON object:
//     seconds    length; with "tempo" (in beats per minute) give "beats" instead, and all times below are in beats
//     loop       true if the sound repeats; its end then rings on into its start, so that the loop has no seam
//     stereo     two channels
//     level      the peak level in decibels relative to full scale, -3 by default
//     echo       [time, strength]
//     parts      a list of parts, each with
//         wave       sine, triangle, saw, square, noise, or struck wood, metal or skin
//         pitch      hertz, a note such as "A3" or "F#4", or a list of them for a chord
//         slide      the factor by which the pitch has changed at the end
//         at         the times at which the part begins, 0 by default; or "every" and "times"
//         attack, hold, decay    how long the volume rises, stays and falls, always in seconds
//         gain       1 by default
//         lowpass, highpass      the cutoff in hertz, up to 7000, or [from, to] if it changes over the part's length
//         spread     detuning in cents between the voices of the two channels

#include "host/sound/bank.h"

namespace Json {
class Value;
}

namespace soundmaker {

// Throws SourceError for a mistake in the recipe.
host::sound::Pcm Synthesize(const Json::Value& recipe);

} // namespace soundmaker
