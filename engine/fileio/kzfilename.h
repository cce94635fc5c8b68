#pragma once

// Names of files and folders. Inside the program "\" separates folders; only KZFile and KZStream translate a
// name for the operating system.

#include "engine/utilities/kzstring.h"

class KZFileName : public KZString {
public:
    static const KZString BackslashString;
    static const KZString ForwardSlashString;

    KZFileName() = default;
    KZFileName(const char* name);
    KZFileName(const KZString& name);
    KZFileName& operator=(const char* name);
    KZFileName& operator=(const KZString& name);

    // For "folder\name.ext", these give "ext", "folder\name", "folder\" and "name.ext". A missing part gives
    // an empty result, and RemoveExtension does nothing if there is no extension.
    KZString GetExtension() const;
    void RemoveExtension();
    KZFileName GetDirectory() const;
    KZFileName GetFileName() const;

    // Removes "./" and resolves "../" in place. A name that climbs above its starting folder asserts and
    // becomes empty.
    void CollapseRelativePath();

    // Rewrites the name as seen from the folder: "UI\Game\Menu.gfx" from "UI\Engine\" is "..\Game\Menu.gfx".
    void MakeRelativeTo(const KZFileName& folder);

    // Returns true if the name cannot escape from a folder that it is appended to. Check this before writing
    // to a name that came from a peer or from user-made content.
    bool IsSafeRelative() const;
};
