#include "host/video/film.h"

#include "host/module.h"

namespace host::video {

std::unique_ptr<Film> Film::Open(const std::string& path, std::string* error) {
    auto* open = LoadModuleFunction<decltype(OpenFilm)>("vorlune2_video.so", "OpenFilm", error);
    return std::unique_ptr<Film>(open ? open(path.c_str(), error) : nullptr);
}

} // namespace host::video
