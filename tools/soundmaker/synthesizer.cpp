/*
 * Renders a JSON recipe into 16-bit sound. Synthesize works out the length and reads each part
 * with ParsePart. For each pitch and channel, Sound makes one note from an oscillator or a struck
 * body, shapes its volume and filters it, and the note is added to the mix at each of the part's
 * times. Echo is applied to the finished mix, and last the loudest value is scaled to the wanted
 * level. Seeds are counted up rather than drawn at random, so the same recipe gives the same
 * sound.
 */
#include "tools/soundmaker/synthesizer.h"

#include "tools/soundmaker/source.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numbers>

namespace soundmaker {
namespace {

constexpr f32 cRate = 44100.0f;
constexpr f32 cTwoPi = 2.0f * std::numbers::pi_v<f32>;
constexpr f32 cMaxTime = 10000.0f;
constexpr f32 cSilence = 0.001f;        // -60 dB, where a decay has ended
constexpr f32 cHighestCutoff = 7000.0f; // of a filter that is still stable

// One resonance of a struck body: its frequency ratio, its share of the decay time, and its gain.
struct Mode {
    f32 ratio, decay, gain;
};
const std::map<std::string, std::vector<Mode>, std::less<>> cBodies = {
    {"wood", {{1.0f, 1.0f, 1.0f}, {2.57f, 0.5f, 0.45f}, {4.95f, 0.28f, 0.25f}, {8.1f, 0.15f, 0.12f}}},
    {"metal",
     {{1.0f, 1.0f, 1.0f},
      {1.52f, 0.9f, 0.5f},
      {2.41f, 0.8f, 0.6f},
      {3.89f, 0.6f, 0.35f},
      {5.42f, 0.45f, 0.3f},
      {7.63f, 0.3f, 0.18f}}},
    {"skin", {{1.0f, 1.0f, 1.0f}, {1.59f, 0.6f, 0.5f}, {2.14f, 0.45f, 0.35f}, {2.65f, 0.35f, 0.2f}}},
};
constexpr std::array<std::string_view, 5> cWaves = {"sine", "triangle", "saw", "square", "noise"};

// Moves from one frequency to the other by equal ratios: from 200 to 800, At(0.5) is 400. A range
// of zeros means that there is no filter, and At must not be called on it, since it would divide
// by zero.
struct Range {
    f32 from = 0, to = 0;
    f32 At(f32 part) const { return from * std::pow(to / from, part); }
};

struct Part {
    std::string wave;
    std::vector<f32> pitches;
    std::vector<f32> times; // seconds
    f32 slide, attack, hold, decay, gain, spread;
    Range lowpass, highpass;

    f32 GetSeconds() const { return attack + hold + decay; }

    // Rises in a straight line, holds, then falls exponentially: half way through the decay the
    // volume is about 0.03, or -30 dB. ParsePart keeps attack and decay above zero, so the
    // divisions are valid.
    f32 GetVolume(f32 time) const {
        if (time < attack)
            return time / attack;
        if (time < attack + hold)
            return 1.0f;
        return std::pow(cSilence, (time - attack - hold) / decay);
    }
};

// State-variable filter, stable at any cutoff below a sixth of the rate.
class Filter {
public:
    f32 Run(f32 input, f32 cutoff, bool isLowpass) {
        // At the highest cutoff, 7000 hertz, the factor is about 0.96; it reaches 1 at a sixth of
        // the rate.
        const f32 factor = 2.0f * std::sin(std::numbers::pi_v<f32> * (cutoff / cRate));
        mLow += factor * mBand;
        const f32 high = input - mLow - 1.4f * mBand;
        mBand += factor * high;
        return isLowpass ? mLow : high;
    }

private:
    // Carried from one value to the next, so each note needs its own filter and must run through
    // it in order.
    f32 mLow = 0, mBand = 0;
};

class Noise {
public:
    explicit Noise(u32 seed) : mState(seed * 2654435761u + 1u) {}
    f32 Next() {
        mState = mState * 1664525u + 1013904223u;
        // The upper 24 bits fit exactly into an f32, and the result runs from -1 to just below 1.
        return static_cast<f32>(mState >> 8) / 8388608.0f - 1.0f;
    }

private:
    u32 mState;
};

f32 ParseNote(const Json::Value& value) {
    if (value.isNumeric() && value.asFloat() > 0 && value.asFloat() < 20000)
        return value.asFloat();
    const std::string text = value.isString() ? value.asString() : "";
    constexpr std::array<i32, 7> cSemitones = {9, 11, 0, 2, 4, 5, 7}; // A to G, counted from C
    const bool isSharp = text.size() == 3 && text[1] == '#';
    // The size is tested first, so text[0] and back() are not reached for an empty text. A number
    // out of range also ends here, as it gives an empty text.
    if ((text.size() != 2 && !isSharp) || text[0] < 'A' || text[0] > 'G' || text.back() < '0' ||
        text.back() > '8')
        throw SourceError(value, "a pitch is a frequency or a note such as \"A3\" or \"F#4\"");
    // Semitones above C0, so A4 is 9 + 48 = 57 and gives 440 hertz. F#4 is 5 + 1 + 48 = 54, three
    // semitones lower, and gives about 370.
    const i32 key = cSemitones[static_cast<size_t>(text[0] - 'A')] + isSharp + 12 * (text.back() - '0');
    return 440.0f * std::exp2(static_cast<f32>(key - 57) / 12.0f);
}

Range ParseRange(const Json::Value& part, const char* name) {
    const Json::Value& value = part[name];
    // Zeros tell Sound to leave this filter out.
    if (value.isNull())
        return {};
    const auto isCutoff = [](const Json::Value& cutoff) {
        return cutoff.isNumeric() && cutoff.asFloat() >= 10 && cutoff.asFloat() <= cHighestCutoff;
    };
    if (isCutoff(value))
        return {value.asFloat(), value.asFloat()};
    if (!value.isArray() || value.size() != 2 || !isCutoff(value[0]) || !isCutoff(value[1]))
        throw SourceError(
            value, std::string("\"") + name + "\" is a frequency from 10 to 7000 hertz, or [from, to]");
    return {value[0].asFloat(), value[1].asFloat()};
}

// The unit is the length of a beat in seconds, or 1 without a tempo. It scales the times at which
// notes start, while attack, hold and decay are always in seconds.
Part ParsePart(const Json::Value& json, f32 unit) {
    CheckMembers(json, {"wave", "pitch", "slide", "at", "every", "times", "attack", "hold", "decay", "gain",
                        "lowpass", "highpass", "spread"});
    Part part;
    part.wave = GetText(json, "wave", "sine");
    if (!cBodies.contains(part.wave) && std::find(cWaves.begin(), cWaves.end(), part.wave) == cWaves.end())
        throw SourceError(json["wave"], "unknown wave \"" + part.wave + "\"");
    if (json["pitch"].isArray())
        for (const Json::Value& pitch : json["pitch"])
            part.pitches.push_back(ParseNote(pitch));
    else
        part.pitches.push_back(json.isMember("pitch") ? ParseNote(json["pitch"]) : 440.0f);
    part.slide = GetNumber(json, "slide", 1, 0.01f, 100);
    part.attack = GetNumber(json, "attack", 0.002f, 0.0005f, 60);
    part.hold = GetNumber(json, "hold", 0, 0, 600);
    part.decay = GetNumber(json, "decay", 0.2f, 0.001f, 60);
    part.gain = GetNumber(json, "gain", 1, 0, 100);
    part.spread = GetNumber(json, "spread", 0, 0, 100);
    part.lowpass = ParseRange(json, "lowpass");
    part.highpass = ParseRange(json, "highpass");

    if (json.isMember("every")) {
        const f32 every = GetNumber(json, "every", 1, 0.01f, 1000);
        const f32 first = GetNumber(json, "at", 0, 0, cMaxTime);
        // With "at" 1, "every" 0.5, "times" 3 and a unit of 0.5 the notes start at 0.5, 0.75 and 1
        // second. A fraction in "times" is dropped.
        for (u32 i = 0; i < static_cast<u32>(GetNumber(json, "times", 1, 1, 1000)); ++i)
            part.times.push_back((first + static_cast<f32>(i) * every) * unit);
    } else if (json["at"].isArray()) {
        for (const Json::Value& time : json["at"]) {
            if (!time.isNumeric() || time.asFloat() < 0 || time.asFloat() > cMaxTime)
                throw SourceError(time, "a time is a number from 0 to 10000");
            part.times.push_back(time.asFloat() * unit);
        }
    } else {
        part.times.push_back(GetNumber(json, "at", 0, 0, cMaxTime) * unit);
    }
    return part;
}

// The phase is a part of one cycle, from 0 to below 1. The triangle starts at -1 and reaches 1 at
// phase 0.5. Noise ignores the phase.
f32 GetWave(std::string_view wave, f32 phase, Noise& noise) {
    if (wave == "noise")
        return noise.Next();
    if (wave == "triangle")
        return 1.0f - 4.0f * std::abs(phase - 0.5f);
    if (wave == "saw")
        return 2.0f * phase - 1.0f;
    if (wave == "square")
        return phase < 0.5f ? 1.0f : -1.0f;
    return std::sin(cTwoPi * phase);
}

// Synthesises one note of a part at the given pitch.
std::vector<f32> Sound(const Part& part, f32 pitch, u32 seed) {
    const f32 seconds = part.GetSeconds();
    std::vector<f32> out(static_cast<size_t>(seconds * cRate) + 1);
    const auto body = cBodies.find(part.wave);
    Noise noise(seed);
    Filter lowpass, highpass;
    const f32 step = pitch / cRate;
    // Counted in cycles. Seeds 2 and 4, the first two notes in mono, start at 0.5 and 0.
    f32 phase =
        body == cBodies.end() ? 0.25f * static_cast<f32>(seed % 4) : 0.0f; // spreads the peaks of a chord
    for (size_t i = 0; i < out.size(); ++i) {
        const f32 time = static_cast<f32>(i) / cRate;
        const f32 life = time / seconds;
        f32 value = 0;
        if (body == cBodies.end()) {
            value = GetWave(part.wave, phase - std::floor(phase), noise) * part.GetVolume(time);
        } else {
            // The strike itself is a short burst of noise.
            value = noise.Next() * 0.4f * std::exp(-time * 700.0f);
            // Leaves out modes from 19845 hertz up, which come close to half the rate and would
            // fold back as false tones. Wood at 3000 hertz loses its mode at 24300 but keeps the
            // one at 14850.
            for (const Mode& mode : body->second)
                if (pitch * mode.ratio < 0.45f * cRate)
                    value += mode.gain * std::sin(cTwoPi * phase * mode.ratio) *
                             std::pow(cSilence, time / (part.decay * mode.decay));
            // A body does not use GetVolume. Its modes decay from the start of the note, the
            // attack just softens the beginning, and hold merely makes the note longer.
            value *= std::min(time / part.attack, 1.0f);
        }
        // Added up step by step, so a slide bends the pitch without jumps: with slide 2, a note of
        // 440 hertz ends near 880. The phase is not wrapped here, because the ratios of a body are
        // mostly no whole numbers and its modes would jump at each wrap.
        phase += step * std::pow(part.slide, life);
        if (part.lowpass.from > 0)
            value = lowpass.Run(value, part.lowpass.At(life), true);
        if (part.highpass.from > 0)
            value = highpass.Run(value, part.highpass.At(life), false);
        out[i] = value * part.gain;
    }
    return out;
}

} // namespace

host::sound::Pcm Synthesize(const Json::Value& recipe) {
    CheckMembers(recipe, {"seconds", "tempo", "beats", "loop", "stereo", "level", "echo", "parts"});
    const bool hasTempo = recipe.isMember("tempo");
    // With a tempo "seconds" is refused, and without one "beats" is.
    if (recipe.isMember(hasTempo ? "seconds" : "beats"))
        throw SourceError(recipe, "\"tempo\" and \"beats\" go together, in place of \"seconds\"");
    const f32 unit = hasTempo ? 60.0f / GetNumber(recipe, "tempo", 120, 20, 400) : 1.0f;
    // 8 beats at tempo 120 have a unit of 0.5 and last 4 seconds.
    const f32 length = GetNumber(recipe, hasTempo ? "beats" : "seconds", 1, 0.01f, 2000) * unit;
    const bool isLoop = GetSwitch(recipe, "loop");
    const u32 channels = GetSwitch(recipe, "stereo") ? 2 : 1;
    const size_t frames = static_cast<size_t>(length * cRate);
    if (length > 600.0f)
        throw SourceError(recipe, "a sound is at most ten minutes long");

    std::vector<std::vector<f32>> mix(channels, std::vector<f32>(frames));
    u32 seed = 0;
    for (const Json::Value& json : GetList(recipe, "parts")) {
        const Part part = ParsePart(json, unit);
        for (const f32 pitch : part.pitches) {
            ++seed;
            for (u32 channel = 0; channel < channels; ++channel) {
                // Dividing by 2400 instead of 1200 gives each channel half the spread: 12 puts
                // left and right 6 cents below and above the pitch, 12 apart.
                const f32 cents = channel ? part.spread : -part.spread;
                const std::vector<f32> sound =
                    Sound(part, pitch * std::exp2(cents / 2400.0f), seed * 2 + channel);
                // The note is made once and reused for each time. What runs past the end is
                // dropped, or wrapped round in a loop: with 44100 frames, position 44200 lands on
                // 100.
                for (const f32 time : part.times)
                    for (size_t i = 0, at = static_cast<size_t>(time * cRate); i < sound.size(); ++i, ++at)
                        if (at < frames)
                            mix[channel][at] += sound[i];
                        else if (isLoop)
                            mix[channel][at % frames] += sound[i];
            }
        }
    }

    if (recipe.isMember("echo")) {
        const Json::Value& echo = recipe["echo"];
        if (!echo.isArray() || echo.size() != 2 || !echo[0].isNumeric() || !echo[1].isNumeric() ||
            echo[0].asFloat() <= 0 || echo[1].asFloat() < 0 || echo[1].asFloat() > 0.9f)
            throw SourceError(echo, "\"echo\" is [time, strength], the strength at most 0.9");
        const size_t delay = static_cast<size_t>(echo[0].asFloat() * unit * cRate);
        for (std::vector<f32>& samples : mix) {
            // The echo is fed from samples, which already holds earlier echoes, so strength 0.5
            // repeats at 0.5, 0.25 and so on. Adding to the dry sound keeps further rounds from
            // piling it up.
            const std::vector<f32> dry = samples;
            // Around a loop the echo of the end reaches the start; a few rounds settle it.
            for (u32 round = 0; round < (isLoop ? 4u : 1u) && delay < frames; ++round)
                for (size_t i = 0; i < frames; ++i) {
                    // Before the first delay has passed, a loop reads from its end: with 1000
                    // frames and a delay of 300, frame 0 hears frame 700. The condition delay <
                    // frames keeps this index in range.
                    const f32 earlier = i >= delay ? samples[i - delay]
                                        : isLoop   ? samples[frames - delay + i]
                                                   : 0.0f;
                    samples[i] = dry[i] + earlier * echo[1].asFloat();
                }
        }
    }

    // Not zero, so a silent mix does not divide by zero below.
    f32 peak = 1e-9f;
    for (const std::vector<f32>& samples : mix)
        for (const f32 value : samples)
            peak = std::max(peak, std::abs(value));
    // The loudest value lands on the level, about 23197 at -3 dB, so the gains of parts matter
    // only relative to each other. A level of at most 0 keeps the values within 16 bits.
    const f32 scale = 32767.0f * std::pow(10.0f, GetNumber(recipe, "level", -3, -60, 0) / 20.0f) / peak;
    host::sound::Pcm pcm{static_cast<u32>(cRate), channels, {}};
    pcm.values.reserve(frames * channels);
    // Stereo is stored frame by frame, left before right.
    for (size_t i = 0; i < frames; ++i)
        for (u32 channel = 0; channel < channels; ++channel)
            pcm.values.push_back(static_cast<i16>(std::lround(mix[channel][i] * scale)));
    return pcm;
}

} // namespace soundmaker
