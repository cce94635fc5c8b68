#pragma once

// A sound bank: events, which callers name, and the samples that they play. One file (extension ".msscmp")
// holds both: a JSON head that says what there is, then the samples' bytes. Banks are made by
// tools/soundmaker.

#include "host/types.h"

#include <array>
#include <optional>
#include <string>
#include <vector>

namespace host::sound {

enum class Bus : u8 { Music, Effects, Dialogue };
inline constexpr std::array<const char*, 3> cBusNames = {"music", "effects", "dialogue"};

// One of several samples that an event plays at once. Its gain may follow a variable, so that layers of one
// length blend: fading in (0 silent, 100 full) or out, at equal power.
struct Layer {
    enum class Follow : u8 { Nothing, FadeIn, FadeOut };

    std::vector<u32> samples; // one is drawn at each play
    f32 gain = 1.0f;
    Follow follow = Follow::Nothing;
    std::string variable;
};

struct Event {
    std::string name;
    Bus bus = Bus::Effects;
    bool loop = false;
    bool isPersistent = false; // An event that stops its bus leaves it playing.
    u32 limit = 0;            // instances that may play at once, and only one starts in a pass; 0: any number
    f32 pitchSpread = 0.0f;   // each play is up to this part higher or lower
    f32 minDistance = 100.0f; // full volume up to here
    f32 maxDistance = 3000.0f; // silent from here
    std::vector<Layer> layers;
    std::vector<Bus> stops; // what playing the event stops
};

// A sample as stored: Ogg Vorbis, or 16-bit PCM of the rate and channels given.
struct StoredSample {
    std::string name;
    bool isVorbis = false;
    u32 rate = 44100;
    u32 channels = 1;
    std::vector<u8> bytes;
};

struct Bank {
    std::vector<Event> events;
    std::vector<StoredSample> samples;
};

// Sound ready to play.
struct Pcm {
    u32 rate = 44100;
    u32 channels = 1;
    std::vector<i16> values; // interleaved
};

// Nothing, with the reason in error, for a file that is missing, cut or not a bank.
std::optional<Bank> ReadBank(const std::string& path, std::string& error);
// The bytes of its file.
std::string WriteBank(const Bank& bank);

// Saves interleaved stereo at 44,100 Hz as a WAV file, and returns whether that worked.
bool WriteWave(const std::string& path, const std::vector<i16>& stereo);

// Nothing for damaged data.
std::optional<Pcm> Decode(const StoredSample& sample);

} // namespace host::sound
