#pragma once

// Decodes a video file (WebM, Matroska, Ogg, MP4 or ASF) into frames and sound. Only one thread may use a
// film at a time. A file that is damaged or refers to other files is rejected or ends early.

#include "host/types.h"

#include <memory>
#include <string>
#include <vector>

namespace host::video {

constexpr u32 cSampleRate = 44100;
constexpr u32 cLargestSide = 4096;

// Either one video frame or a block of sound.
struct Piece {
    f64 begin = 0, end = 0;   // in seconds from the start of the film
    std::vector<u8> pixels;   // opaque RGBA, with the top row first
    std::vector<i16> samples; // interleaved stereo
};

class Film {
public:
    // Returns null and sets `error` if the file is not a video or the video module cannot be loaded.
    static std::unique_ptr<Film> Open(const std::string& path, std::string* error);
    virtual ~Film() = default;

    virtual u32 GetWidth() const = 0;
    virtual u32 GetHeight() const = 0;
    // Returns the width for a height of 1, as the film is to be shown. Its pixels need not be squares.
    virtual f32 GetShape() const = 0;
    // Decodes the next piece in the order of the file. Returns false at the end.
    virtual bool Read(Piece* piece) = 0;
    virtual bool Rewind() = 0;
};

} // namespace host::video

// The module's entry point.
extern "C" host::video::Film* OpenFilm(const char* path, std::string* error);
