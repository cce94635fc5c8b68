#pragma once

// Files for tests, in folders that end with the test.

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>

// Returns an empty string if there is no such file.
inline std::string ReadFile(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Creates the file's folder too.
inline void WriteFile(const std::filesystem::path& path, std::string_view bytes) {
    if (path.has_parent_path())
        std::filesystem::create_directories(path.parent_path());
    std::ofstream(path, std::ios::binary) << bytes;
}

class TemporaryFolder {
public:
    TemporaryFolder() {
        const char* chosen = std::getenv("TMPDIR");
        const std::string folder = chosen ? chosen : "/tmp";
        std::string path = folder + "/vorlune2-XXXXXX";
        if (!mkdtemp(path.data())) {
            std::perror((folder + ": no temporary folder can be made here").c_str());
            std::exit(1);
        }
        mPath = path;
    }
    ~TemporaryFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(mPath, ignored);
    }
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    const std::filesystem::path& GetPath() const { return mPath; }
    std::filesystem::path operator/(const std::filesystem::path& name) const { return mPath / name; }

private:
    std::filesystem::path mPath;
};

// A temporary folder that is the working folder as long as it exists.
class TemporaryWorkingFolder : public TemporaryFolder {
public:
    TemporaryWorkingFolder() { std::filesystem::current_path(GetPath()); }
    ~TemporaryWorkingFolder() { std::filesystem::current_path(mPrevious); }

private:
    const std::filesystem::path mPrevious = std::filesystem::current_path();
};
