/*
 * Takes names apart and rewrites them purely as text. The constructors and assignments turn "/"
 * into "\", and the helper that finds the last part relies on that. The queries cut a view of the
 * string at the last separator or dot. The path functions work part by part, build the result in a
 * separate string and assign it last, because their views point into the name itself.
 */
#include "engine/fileio/kzfilename.h"

#include "engine/utilities/kztypes.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

const KZString KZFileName::BackslashString("\\");
const KZString KZFileName::ForwardSlashString("/");

namespace {

// Returns the index at which the last part of the name begins.
size_t FileNameStart(std::string_view name) {
    const size_t separator = name.rfind('\\');
    return separator == std::string_view::npos ? 0 : separator + 1;
}

// Returns the index of the extension's dot, or npos. Dots in folder names are ignored.
size_t ExtensionDot(std::string_view name) {
    const size_t dot = name.rfind('.');
    // "a.b\c" has its last dot at 1 but its last part begins at 4, so it has no extension.
    return dot != std::string_view::npos && dot >= FileNameStart(name) ? dot : std::string_view::npos;
}

std::vector<std::string_view> Split(std::string_view name) {
    std::vector<std::string_view> parts;
    // A trailing separator adds no empty part, so "a\b\" and "a\b" both give two parts. A leading
    // separator gives an empty first part.
    for (size_t begin = 0; begin < name.size();) {
        const size_t end = std::min(name.find_first_of("\\/", begin), name.size());
        parts.push_back(name.substr(begin, end - begin));
        begin = end + 1;
    }
    return parts;
}

} // namespace

KZFileName::KZFileName(const char* name) : KZString(name) {
    Replace('/', '\\');
}
KZFileName::KZFileName(const KZString& name) : KZString(name) {
    Replace('/', '\\');
}

KZFileName& KZFileName::operator=(const char* name) {
    KZString::operator=(name);
    Replace('/', '\\');
    return *this;
}

KZFileName& KZFileName::operator=(const KZString& name) {
    KZString::operator=(name);
    Replace('/', '\\');
    return *this;
}

KZString KZFileName::GetExtension() const {
    const size_t dot = ExtensionDot(GetView());
    return dot == std::string_view::npos ? KZString() : KZString(GetView().substr(dot + 1));
}

void KZFileName::RemoveExtension() {
    const size_t dot = ExtensionDot(GetView());
    if (dot != std::string_view::npos)
        Erase(static_cast<u32>(dot), GetLength());
}

KZFileName KZFileName::GetDirectory() const {
    return KZString(GetView().substr(0, FileNameStart(GetView())));
}

KZFileName KZFileName::GetFileName() const {
    return KZString(GetView().substr(FileNameStart(GetView())));
}

void KZFileName::CollapseRelativePath() {
    const std::string_view name = GetView();
    std::vector<size_t> folders; // where each kept folder begins in the result
    std::string result;
    for (size_t begin = 0; begin < name.size();) {
        // Each part keeps its separator. If the last part has none, npos is cut to the last index
        // and the part ends with the name.
        const size_t end = std::min(name.find_first_of("\\/", begin), name.size() - 1) + 1;
        const std::string_view part = name.substr(begin, end - begin);
        begin = end;
        if (part == "./" || part == ".\\")
            continue;
        if (part == "../" || part == "..\\") {
            if (folders.empty()) {
                KZ_FAIL(
                    "Attempting to use ../ to back up when no more parent directories exist in the string.");
                *this = "";
                return;
            }
            // For "a\b\..\c", folders holds 0 and 2 here, so "a\b\" shrinks to "a\" and the result
            // is "a\c".
            result.resize(folders.back());
            folders.pop_back();
            continue;
        }
        folders.push_back(result.size());
        result += part;
    }
    *this = result.c_str();
}

void KZFileName::MakeRelativeTo(const KZFileName& folder) {
    const std::vector<std::string_view> from = Split(folder.GetView());
    const std::vector<std::string_view> to = Split(GetView());
    // The comparison is case-sensitive. From "A\B\C\" to "A\D.x" only "A" is shared, which leaves
    // two steps up: "..\..\D.x".
    const auto [fromRest, toRest] = std::mismatch(from.begin(), from.end(), to.begin(), to.end());
    std::string result;
    for (auto part = fromRest; part != from.end(); ++part)
        result += "..\\";
    for (auto part = toRest; part != to.end(); ++part) {
        result += *part;
        if (part + 1 != to.end())
            result += '\\';
    }
    *this = result.c_str();
}

bool KZFileName::IsSafeRelative() const {
    const std::string_view name = GetView();
    if (name.empty() || name[0] == '\\' || name[0] == '/' || name.find(':') != name.npos ||
        name.find('\0') != name.npos)
        return false;
    // Whole parts are compared, so "a..b" passes, but "a\..\b" is refused although it would stay
    // inside the folder.
    const std::vector<std::string_view> parts = Split(name);
    return std::find(parts.begin(), parts.end(), "..") == parts.end();
}
