#pragma once

// The JSON documents that movies and fonts are described in.

#include "host/movies/services.h"

#include <json/value.h>

namespace host::movies {

// Opens and parses a document, which must be a single object. On failure, it logs why and where, and returns
// nothing.
std::optional<File> OpenDocument(FileOpener& files, Log& log, const std::string& url, Json::Value& document);

// Returns "FILE:LINE: " for a value of a document that was opened from there.
std::string FindPlace(const std::string& url, std::string_view text, const Json::Value& value);

// Resolves a path that is relative to the given file.
std::string ResolvePath(const std::string& file, std::string path);

} // namespace host::movies
