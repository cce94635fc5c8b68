#pragma once

// The JSON documents that movies and fonts are described in.

#include "host/movies/services.h"

#include <json/value.h>

namespace host::movies {

// Opens and reads a document, which must be one object. None when that fails; the log says why and where.
std::optional<File> OpenDocument(FileOpener& files, Log& log, const std::string& url, Json::Value& document);

// The full path of what a file names relative to itself.
std::string ResolvePath(const std::string& file, std::string path);

} // namespace host::movies
