/*
 * Maps the engine's file names, with backslashes and any letter case, to a case-sensitive POSIX
 * file system. GetNativeName does the translation, and the functions that touch existing files or
 * folders pass their names through it first. Listing, unique names and standard folders build on
 * that and give engine names back. Failures are reported through return values or empty results,
 * not exceptions from the file system calls.
 */
#include "engine/fileio/kzfile.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include <dirent.h>
#include <pwd.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

KZFileName FromNative(const fs::path& path) {
    return KZFileName(path.c_str());
}

// Returns the folder's entry that matches the name case-insensitively, or an empty string.
std::string FindEntry(const std::string& folder, const std::string& name) {
    // An empty folder means the current one. If several entries differ only in case, the first
    // that readdir returns wins, and that order is not defined.
    DIR* entries = opendir(folder.empty() ? "." : folder.c_str());
    if (!entries)
        return {};
    std::string found;
    while (const dirent* entry = readdir(entries)) {
        if (strcasecmp(entry->d_name, name.c_str()) == 0) {
            found = entry->d_name;
            break;
        }
    }
    closedir(entries);
    return found;
}

fs::path GetHomeFolder() {
    const char* home = std::getenv("HOME");
    if (home && *home == '/')
        return home;
    // The strings in the entry live in the local buffer, so the path must be built before
    // returning. If the lookup fails, the current folder is used.
    passwd entry = {};
    passwd* found = nullptr;
    char buffer[4096];
    getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found);
    return found ? found->pw_dir : ".";
}

} // namespace

std::string KZFile::GetNativeName(const KZFileName& name) {
    std::string native = name.GetUtf8Ptr();
    std::replace(native.begin(), native.end(), '\\', '/');
    // Most of the work is skipped when the spelling is already right.
    if (access(native.c_str(), F_OK) == 0)
        return native;

    // Use the spelling on disk for as much of the path as exists.
    std::string resolved;
    // If the disk has "ui/Keys.txt", the name "UI\keys.txt" first resolves to "ui/" and then to
    // "ui/Keys.txt". An empty part, as before a leading slash, adds only its slash, so absolute
    // paths stay absolute.
    for (size_t begin = 0; begin < native.size();) {
        const size_t end = std::min(native.find('/', begin), native.size());
        const std::string part = native.substr(begin, end - begin);
        if (!part.empty() && access((resolved + part).c_str(), F_OK) != 0) {
            const std::string found = FindEntry(resolved, part);
            // Nothing matches from here on, so the rest keeps the caller's spelling. That lets a
            // new file be created inside an existing folder.
            if (found.empty())
                return resolved + native.substr(begin);
            resolved += found;
        } else {
            resolved += part;
        }
        if (end < native.size())
            resolved += '/';
        begin = end + 1;
    }
    return resolved;
}

bool KZFile::Exists(const KZFileName& name) {
    return access(GetNativeName(name).c_str(), F_OK) == 0;
}

// Returns false if the file does not exist.
bool KZFile::Delete(const KZFileName& name) {
    return unlink(GetNativeName(name).c_str()) == 0;
}

bool KZFile::GetLastWriteTime(const KZFileName& name, u64* time) {
    struct stat status;
    if (stat(GetNativeName(name).c_str(), &status) != 0)
        return false;
    // The result counts steps of 100 nanoseconds since 1601, as Windows file times do. The start
    // of 1970 gives 116444736000000000. The time is left untouched on failure.
    constexpr i64 cSecondsFrom1601To1970 = 11644473600;
    *time = static_cast<u64>((status.st_mtim.tv_sec + cSecondsFrom1601To1970) * 10000000 +
                             status.st_mtim.tv_nsec / 100);
    return true;
}

void KZFile::GetFileNames(KZArray<KZFileName>* names, const KZFileName& folder, const KZString& extension,
                          bool recurse, bool fullPaths) {
    // Names are appended, and only the new ones are sorted, so earlier entries keep their places.
    const size_t first = names->size();
    const std::string root = folder.IsEmpty() ? "." : GetNativeName(folder);
    KZString prefix = folder;
    if (!prefix.IsEmpty() && !prefix.EndsWith("\\"))
        prefix.Append("\\");

    std::error_code error;
    // A folder that cannot be opened sets the error and adds no names. An error while advancing
    // ends the loop with the names found so far.
    fs::recursive_directory_iterator entry(root, fs::directory_options::skip_permission_denied, error);
    for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
        // Advancing turns recursion on again, so it has to be switched off for every entry.
        if (!recurse)
            entry.disable_recursion_pending();
        std::error_code unreadable;
        if (!entry->is_regular_file(unreadable))
            continue;
        const KZFileName name = FromNative(entry->path().filename());
        if (KZStrCmp(name.GetExtension().GetUtf8Ptr(), extension.GetUtf8Ptr(), true) != 0)
            continue;
        if (!fullPaths) {
            names->push_back(name);
            continue;
        }
        // The path starts with the folder as the caller spelled it, not as it is on disk.
        KZString path = prefix;
        path.Append(FromNative(entry->path().lexically_relative(root)));
        names->push_back(path);
    }
    std::sort(names->begin() + first, names->end());
}

bool KZFile::CreateDirectories(const KZFileName& name) {
    std::error_code error;
    const std::string native = GetNativeName(name);
    fs::create_directories(native, error);
    // create_directories also returns false when the folder already exists, so success is judged
    // by whether it is there afterwards.
    return fs::is_directory(native, error);
}

KZFileName KZFile::MakeUniqueFileName(const KZFileName& name, u32* number) {
    KZFileName stem = name;
    stem.RemoveExtension();
    // Whatever RemoveExtension took off is put back after the number. A stem of "shot" with ".png"
    // gives "shot0001.png", then "shot0002.png" if the first exists. Numbers above 9999 simply
    // grow longer. The file is not created, so a second call may return the same name.
    const KZString extension = name.Mid(stem.GetLength(), name.GetLength());
    for (u32 i = 1;; ++i) {
        KZFileName candidate;
        candidate.Format("%s%04u%s", stem.GetUtf8Ptr(), i, extension.GetUtf8Ptr());
        if (Exists(candidate))
            continue;
        if (number)
            *number = i;
        return candidate;
    }
}

bool KZFile::GetFullPath(char* buffer, u32 size, const KZFileName& name) {
    std::error_code error;
    // The name is always appended to the current folder. A path that does not fit is cut to the
    // buffer's size, including the final null.
    std::snprintf(buffer, size, "%s\\%s", FromNative(fs::current_path(error)).GetUtf8Ptr(),
                  name.GetUtf8Ptr());
    return true;
}

KZFileName KZFile::GetDocumentsFolder() {
    // A relative path in this variable is to be ignored, as every program does.
    const char* data = std::getenv("XDG_DATA_HOME");
    // An unset or empty variable also leads to the default below the home folder. The folder is
    // only named here, not created.
    const fs::path base = data && *data == '/' ? fs::path(data) : GetHomeFolder() / ".local/share";
    return FromNative(base / "vorlune2");
}

int KZCompareFileTime(u64 a, u64 b) {
    // Gives -1, 0 or 1. Subtracting the unsigned 64-bit times would not fit the int result.
    return a < b ? -1 : a > b;
}
