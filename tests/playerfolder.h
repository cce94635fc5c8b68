#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

// Points XDG_DATA_HOME at a new temporary folder, so that tests and benchmarks never touch the player's files.
// Programs that they start inherit it.
class TemporaryPlayerFolder {
public:
    TemporaryPlayerFolder() {
        if (!mkdtemp(mPath.data()))
            std::abort();
        if (const char* previous = std::getenv("XDG_DATA_HOME"))
            mPrevious = previous;
        setenv("XDG_DATA_HOME", mPath.c_str(), 1);
    }
    ~TemporaryPlayerFolder() {
        if (!mPrevious.empty())
            setenv("XDG_DATA_HOME", mPrevious.c_str(), 1);
        std::error_code ignored;
        std::filesystem::remove_all(mPath, ignored);
    }
    TemporaryPlayerFolder(const TemporaryPlayerFolder&) = delete;
    TemporaryPlayerFolder& operator=(const TemporaryPlayerFolder&) = delete;

private:
    std::string mPrevious;
    std::string mPath = (std::filesystem::temp_directory_path() / "vorlune2-XXXXXX").string();
};
