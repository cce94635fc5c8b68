#pragma once

// A ".ucc" file describes one piece of user-created content in four lines: its group, the item that a player must
// own, its name, and the handle of its upload, which is 0 until then. Its packs lie in "UCC/GROUP/NAME".

#include "engine/fileio/kzfilename.h"

#include <optional>

struct UCCMetadata {
    KZString mGroup;
    u32 mItemIndex = 0;
    KZString mName;
    u64 mHandle = 0;

    // Returns nothing if the file cannot be read, is malformed, or names a folder outside "UCC". The problem is then
    // described.
    static std::optional<UCCMetadata> Read(const KZFileName& fileName, KZString* problem = nullptr);
    bool Write(const KZFileName& fileName) const;

    KZFileName GetFolder() const;
};
