#pragma once

// The services that the program provides to its movies. They are called on the thread that advances the
// movie.

#include "host/movies/drawlist.h"

#include <cstdarg>
#include <optional>
#include <string>
#include <string_view>

namespace host::movies {

class Fonts;

// The bytes of a file. `owner` keeps them valid for as long as the player needs them.
struct File {
    const u8* data = nullptr;
    size_t size = 0;
    std::shared_ptr<const void> owner;

    std::string_view GetText() const { return {reinterpret_cast<const char*>(data), size}; }
};

class FileOpener {
public:
    virtual ~FileOpener() = default;
    // Paths use "/" as the separator. A path that a movie requests is resolved against the movie's own path.
    virtual std::optional<File> OpenFile(const std::string& url) = 0;
};

class Translator {
public:
    virtual ~Translator() = default;
    // Gets the text to show for a key. If it returns false, the key itself is shown.
    virtual bool Translate(const std::string& key, std::string& text) = 0;
};

// A log message's id combines a channel and a level.
enum LogId : u32 {
    LogGeneral = 0x1000,
    LogScript = 0x4000,
    LogParse = 0x5000,
    LogInfo = 0x00000,
    LogWarning = 0x20000,
    LogError = 0x30000,
};

class Log {
public:
    virtual ~Log() = default;
    virtual void LogMessageVarg(u32 id, const char* format, va_list arguments) = 0;
    void LogMessage(u32 id, const char* format, ...) __attribute__((format(printf, 3, 4)));
};

class ImageCreator {
public:
    virtual ~ImageCreator() = default;
    // Creates the image for a URL that begins with "img://". Returns null if there is none.
    virtual std::shared_ptr<const Image> CreateImage(const std::string& url) = 0;
};

// Only the file opener and the log are required.
struct Services {
    std::shared_ptr<FileOpener> files;
    std::shared_ptr<Log> log;
    std::shared_ptr<Translator> translator;
    std::shared_ptr<ImageCreator> images;
    std::shared_ptr<Fonts> fonts;
};

} // namespace host::movies
