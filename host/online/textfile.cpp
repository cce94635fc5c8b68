/*
 * Reads a whole small file in one go and tells a failed read from a file that is too large.
 */
#include "host/online/textfile.h"

#include <cerrno>
#include <cstring>
#include <fstream>

namespace host::online {

std::optional<std::string> ReadTextFile(const std::filesystem::path& path, std::string* mistake) {
    constexpr size_t cMaxSize = 1 << 20;
    // The extra byte reveals a file above the limit. Shorter files set the stream's fail bit, so
    // only bad() counts as an error.
    std::string text(cMaxSize + 1, '\0');
    std::ifstream file(path, std::ios::binary);
    file.read(text.data(), static_cast<std::streamsize>(text.size()));
    if (!file.is_open() || file.bad()) {
        *mistake = std::strerror(errno);
        return std::nullopt;
    }
    text.resize(static_cast<size_t>(file.gcount()));
    if (text.size() <= cMaxSize)
        return text;
    *mistake = "It is larger than 1 MB.";
    return std::nullopt;
}

} // namespace host::online
