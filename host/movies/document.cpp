/*
 * Loads JSON documents and helps their readers to report positions and to find neighbouring files.
 * The text that is parsed is the one that GetText returns afterwards, so offsets in the parsed
 * values fit it.
 */
#include "host/movies/document.h"

#include <json/reader.h>

#include <algorithm>
#include <filesystem>

namespace host::movies {

std::optional<File> OpenDocument(FileOpener& files, Log& log, const std::string& url, Json::Value& document) {
    std::optional<File> file = files.OpenFile(url);
    if (!file) {
        log.LogMessage(LogGeneral | LogError, "%s: no such movie", url.c_str());
        return std::nullopt;
    }
    if (constexpr std::string_view cByteOrderMark = "\xEF\xBB\xBF";
        file->GetText().starts_with(cByteOrderMark)) {
        // The mark is cut off the file itself and not just skipped for the parser, because
        // FindPlace applies the parser's offsets to this text.
        file->data += cByteOrderMark.size();
        file->size -= cByteOrderMark.size();
    }
    Json::CharReaderBuilder builder;
    Json::CharReaderBuilder::strictMode(&builder.settings_);
    const std::unique_ptr<Json::CharReader> reader(builder.newCharReader());
    const std::string_view text = file->GetText();
    std::string error;
    try {
        if (reader->parse(text.data(), text.data() + text.size(), &document, &error) && document.isObject())
            return file;
    } catch (const Json::Exception& exception) { // nested too deeply
        error = exception.what();
    }
    log.LogMessage(LogParse | LogError, "%s: %s", url.c_str(), error.c_str());
    return std::nullopt;
}

std::string FindPlace(const std::string& url, std::string_view text, const Json::Value& value) {
    const auto line = 1 + std::count(text.begin(), text.begin() + value.getOffsetStart(), '\n');
    return url + ":" + std::to_string(line) + ": ";
}

std::string ResolvePath(const std::string& file, std::string path) {
    std::replace(path.begin(), path.end(), '\\', '/');
    // For "Movies/Main.json" and "../Fonts/A.otf", this joins "Movies/../Fonts/A.otf" and shortens
    // it to "Fonts/A.otf". An absolute path replaces the folder.
    return (std::filesystem::path(file).parent_path() / path).lexically_normal().generic_string();
}

} // namespace host::movies
