/*
 * Sets up the game's input system on simulated hardware, as a fixture for the input tests. The
 * constructor creates the global managers and connects them to handlers that read mInput; the
 * destructor shuts them down and clears the pointers. Tests change mInput or mWindow, call Frame,
 * and then look at the globals. Since these globals are shared, two such worlds must not exist at
 * the same time.
 */
#pragma once

// The input system without a display. A test simulates the player through mInput and mWindow, and Frame makes the game read
// the devices.

#include "engine/core/kzgamemanager.h"
#include "engine/deviceio/kzdevicemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/deviceio/kzusermanager.h"
#include "engine/utilities/debug/kzinputrecorder.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "host/window/window.h"
#include "tests/engine/world.h"

#include <gmock/gmock.h>

namespace test {

// Replaces the game's user profile.
class UserProfile : public KZUserProfile {
public:
    // Touches no storage: loading sets mIsLoaded, saving clears it, and both succeed.
    bool SerializeProfile(u64 /*userId*/, bool isSaving, bool /*isShared*/) override {
        mIsLoaded = !isSaving;
        return true;
    }
    bool mIsLoaded = false;

    KZ_CLASS(UserProfile, KZUserProfile)
};

} // namespace test

class InputWorld : public World {
protected:
    explicit InputWorld(const char* options = "") {
        // The options come first, because objects created below depend on them, as the developer
        // bindings do.
        gpCommandLineArgs->Initialize(options);
        KZClassTypes::InstallFactories<test::UserProfile>();
        gpGameManager = &mGameManager;
        gpInputRecorder = new KZInputRecorder(0.0f);
        gpInputTable = new KZInputTable;
        gpInputBindingTable = new KZInputBindingTable;
        gpDeviceManager = new KZDeviceManager;
        gpObjectManager->RegisterMessageTarget(gpDeviceManager, cDeviceManagerHandle);
        const KZManagerInitParams params = {.mWindow = mWindow.get(),
                                            .mKeyboardHandler = &mKeyboard,
                                            .mMouseHandler = &mMouse,
                                            .mGamepadHandler = &mPads};
        gpDeviceManager->Initialize(&params);
        gpUserManager = new KZUserManager;
        // An inactive window receives no input, so tests would otherwise see nothing.
        mInput.SetActive(true);
    }
    ~InputWorld() override {
        gpUserManager->Shutdown();
        gpDeviceManager->Shutdown();
        Delete(gpUserManager);
        Delete(gpDeviceManager);
        Delete(gpInputBindingTable);
        Delete(gpInputTable);
        Delete(gpInputRecorder);
        gpGameManager = nullptr;
        // Keeps the options of this test from reaching the next one.
        gpCommandLineArgs->Initialize("");
    }

    void Frame() { gpDeviceManager->Update(0.1f); }

    host::window::Input mInput;
    std::string mError;
    // Open writes to mError while the members are being initialized, so mError has to be declared
    // before the window.
    const std::unique_ptr<host::window::Window> mWindow = host::window::Window::Open({}, &mError);

private:
    // Takes the pointer by reference, so that the global itself becomes null and not a copy.
    template <class T>
    static void Delete(T*& object) {
        delete object;
        object = nullptr;
    }

    KZGameManager mGameManager{nullptr};
    // The handlers keep the address of mInput, which is declared above them and therefore outlives
    // them.
    KZKeyboardHandler mKeyboard{&mInput};
    KZMouseHandler mMouse{&mInput};
    KZXboxGamepadHandler mPads{&mInput};
};
