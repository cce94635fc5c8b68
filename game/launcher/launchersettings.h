#pragma once

// The player's choices in the launcher. They are kept in "launcher.settings" in the player's folder, because several
// players may share the program. A file of that name beside the program holds the choices for everybody who has made none.

#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "engine/utilities/kzstring.h"

struct LauncherSettings {
    static constexpr u32 cHighestQuality = 4;

    u32 mWidth = 0; // 0 until a resolution has been chosen
    u32 mHeight = 0;
    bool mIsWindowed = false;
    u32 mQuality = cHighestQuality;
    bool mHasVSync = true;

    // Takes over the choices that the player has made on the command line.
    void Read(const KZCommandLineArgs& options);
    // Returns the options that start the game with these choices, each after a space.
    KZString GetOptions() const;
    // Returns the command line that starts the game with these choices, and with all else that was given.
    KZString GetCommandLine(const KZCommandLineArgs& given) const;

    bool operator==(const LauncherSettings&) const = default;
};

// A file that is missing, damaged or of an unknown version changes nothing.
bool SerializeLauncherSettings(const KZString& fileName, LauncherSettings* settings, bool isWriting);

// Adds common sizes below the largest one, and sorts the list. Many displays report only their own size, but a smaller
// picture is what makes a slow machine fast enough.
void AddSmallerResolutions(KZArray<KZDisplayMode>* modes);
