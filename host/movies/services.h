#pragma once

// What the program provides to the movies it plays, called on the thread that advances the movie.

#include "host/movies/drawlist.h"

#include <cstdarg>
#include <optional>
#include <string>
#include <string_view>

namespace host::movies {

class Fonts;

// The bytes of a file. The owner keeps them in place for as long as the player needs them.
struct File {
    const u8* data = nullptr;
    size_t size = 0;
    std::shared_ptr<const void> owner;

    std::string_view GetText() const { return {reinterpret_cast<const char*>(data), size}; }
};

class FileOpener {
public:
    virtual ~FileOpener() = default;
    // Paths have "/" between their folders. What a movie asks for is joined with the movie's own path.
    virtual std::optional<File> OpenFile(const std::string& url) = 0;
};

class Translator {
public:
    virtual ~Translator() = default;
    // Gives the text to show for a key; false shows the key itself.
    virtual bool Translate(const std::string& key, std::string& text) = 0;
};

// A message id is a channel and a level.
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
    // Makes an image for a reference that begins with "img://"; null when there is none.
    virtual std::shared_ptr<const Image> CreateImage(const std::string& url) = 0;
};

// Only the file opener and the log are needed by every movie.
struct Services {
    std::shared_ptr<FileOpener> files;
    std::shared_ptr<Log> log;
    std::shared_ptr<Translator> translator;
    std::shared_ptr<ImageCreator> images;
    std::shared_ptr<Fonts> fonts;
};

} // namespace host::movies
