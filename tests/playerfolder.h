#pragma once

#include "tests/files.h"

// Points XDG_DATA_HOME at a new temporary folder, so that tests and benchmarks never touch the player's files.
// Programs that they start inherit it.
class TemporaryPlayerFolder {
public:
    TemporaryPlayerFolder() {
        if (const char* previous = std::getenv("XDG_DATA_HOME"))
            mPrevious = previous;
        setenv("XDG_DATA_HOME", mFolder.GetPath().c_str(), 1);
    }
    ~TemporaryPlayerFolder() {
        if (!mPrevious.empty())
            setenv("XDG_DATA_HOME", mPrevious.c_str(), 1);
    }

    const std::filesystem::path& GetPath() const { return mFolder.GetPath(); }

private:
    std::string mPrevious;
    const TemporaryFolder mFolder;
};
