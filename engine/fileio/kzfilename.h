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

    // "folder\name.ext": "ext", "folder\name", "folder\", "name.ext". Each is empty where the name has no
    // such part, except that RemoveExtension leaves a name without one alone.
    KZString GetExtension() const;
    void RemoveExtension();
    KZFileName GetDirectory() const;
    KZFileName GetFileName() const;

    // Drops "./" and resolves "../" in place. A name that leaves its first folder becomes empty.
    void CollapseRelativePath();

    // Rewrites the name as seen from the folder: "UI\Game\Menu.gfx" from "UI\Engine\" is "..\Game\Menu.gfx".
    void MakeRelativeTo(const KZFileName& folder);

    // Whether the name stays below the folder it is joined to. Ask before writing under a name from a peer or
    // from user-made content.
    bool IsSafeRelative() const;
};
