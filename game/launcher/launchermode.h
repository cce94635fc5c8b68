#pragma once

// The first window that a player sees. It shows the game's page and offers the graphics options. Play saves the
// choices and starts the program again with them. The game's own window stays hidden.

#include "engine/browser/kzbrowsersystem.h"
#include "engine/core/kzapplicationmode.h"
#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/utilities/kzcommandlineargs.h"

class LauncherMode : public KZApplicationMode {
public:
    // Returns false if there is no display or no browser module. Call it on the main thread.
    static bool IsAvailable();

    void Activate() override;
    void MainThreadUpdate() override;
    void Shutdown() override;

private:
    void OpenLauncherWindow();
    void Play(const host::browser::LauncherChoices& choices);

    KZArray<KZDisplayMode> mResolutions; // filled when the mode is activated
    KZCommandLineArgs mGivenOptions;     // as they were before the launcher changed some for itself
    std::atomic<bool> mShouldOpen = false;
    std::unique_ptr<host::browser::LauncherWindow> mWindow;
    KZBrowserSystem::Handler mBrowser;

    KZ_CLASS(LauncherMode, KZApplicationMode)
};
