#pragma once

// Decodes a film file (WebM, Matroska, Ogg, MP4 or ASF) into pictures and sound. One thread uses a film at a time.
// A file that is damaged, or that names other files, is refused or ends early.

#include "host/types.h"

#include <memory>
#include <string>
#include <vector>

namespace host::video {

constexpr u32 cSampleRate = 44100;
constexpr u32 cLargestSide = 4096;

// Either one picture or a stretch of sound.
struct Piece {
    f64 begin = 0, end = 0;   // in seconds from the start of the film
    std::vector<u8> pixels;   // red, green, blue and 255, with the top row first
    std::vector<i16> samples; // interleaved stereo
};

class Film {
public:
    // Returns null and the reason if the file is no film or the video module cannot be loaded.
    static std::unique_ptr<Film> Open(const std::string& path, std::string* error);
    virtual ~Film() = default;

    virtual u32 GetWidth() const = 0;
    virtual u32 GetHeight() const = 0;
    // Decodes the next piece in the order of the file. Returns false at the end.
    virtual bool Read(Piece* piece) = 0;
    virtual bool Rewind() = 0;
};

} // namespace host::video

// What the module exports.
extern "C" host::video::Film* OpenFilm(const char* path, std::string* error);
