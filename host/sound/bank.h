#pragma once

// A sound bank holds named events and the samples that they play. Both are in one file with the extension
// ".msscmp", which has a JSON header followed by the samples' data. tools/soundmaker creates the banks.

#include "host/types.h"

#include <array>
#include <optional>
#include <string>
#include <vector>

namespace host::sound {

enum class Bus : u8 { Music, Effects, Dialogue };
inline constexpr std::array<const char*, 3> cBusNames = {"music", "effects", "dialogue"};

// One of several samples that an event plays at once. Its gain may follow a variable, so that layers of equal
// length cross-fade at constant power. A layer that fades in is silent at 0 and at full volume at 1, and
// one that fades out is the reverse.
struct Layer {
    enum class Follow : u8 { Nothing, FadeIn, FadeOut };

    std::vector<u32> samples; // one is chosen at random each time
    f32 gain = 1.0f;
    Follow follow = Follow::Nothing;
    std::string variable;
};

struct Event {
    std::string name; // may be a pattern for many names
    Bus bus = Bus::Effects;
    bool loop = false;
    bool isPersistent = false; // An event that stops its bus leaves it playing.
    // So many instances are heard at once, the nearest ones, and only one starts in a pass. 0 means any number.
    u32 limit = 0;
    f32 pitchSpread = 0.0f;    // the pitch varies randomly by up to this fraction
    f32 minDistance = 100.0f;  // full volume up to this distance
    f32 maxDistance = 3000.0f; // silent beyond this distance
    std::vector<Layer> layers;
    std::vector<Bus> stops; // the buses that playing the event stops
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

// A decoded sample that is ready to play.
struct Pcm {
    u32 rate = 44100;
    u32 channels = 1;
    std::vector<i16> values; // interleaved
};

// Whether the event's name is a pattern with *, ? or a set such as [0-9].
bool IsPattern(const std::string& event);
// Whether an event of this name plays when a sound is asked for. Case is ignored.
bool IsNameOf(const std::string& event, const std::string& sound);

// Returns nothing and sets `error` if the file is missing, truncated or not a bank.
std::optional<Bank> ReadBank(const std::string& path, std::string& error);
// Returns the bytes of the bank's file.
std::string WriteBank(const Bank& bank);

// Saves interleaved stereo at 44,100 Hz as a WAV file, and returns whether that worked.
bool WriteWave(const std::string& path, const std::vector<i16>& stereo);

// Returns nothing if the data is damaged.
std::optional<Pcm> Decode(const StoredSample& sample);

} // namespace host::sound
