#pragma once

// Native windows outside the game's own: the launcher, web pages inside it, and a folder picker. Use them
// only on the main thread. Callbacks run only inside Desktop::Pump.

#include "host/types.h"
#include "host/window/icon.h"
#include "host/window/messagebox.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace host::browser {

// Called before every navigation, including one to a new window. Returns true if the page may be shown.
using NavigationFilter = std::function<bool(const std::string& url, bool isClicked)>;

// A web page. Destroying it removes it from its window.
class View {
public:
    virtual ~View() = default;
    virtual void Load(const std::string& url) = 0;
};

struct LauncherChoices {
    u32 resolution = 0; // an index into the form's list
    bool isWindowed = false;
    bool hasVSync = false;
    u32 quality = 0;
};

struct LauncherForm {
    std::string title;
    window::Icon icon;
    std::vector<std::string> resolutions;
    u32 highestQuality = 0;
    LauncherChoices choices;
    std::function<void(const LauncherChoices&)> onPlay;
    std::function<void()> onReportBug;
    std::function<void()> onClose;
};

// A window with room for a page above its controls. Destroy its view before it.
class LauncherWindow {
public:
    virtual ~LauncherWindow() = default;
    virtual std::unique_ptr<View> AddView(i32 width, i32 height, NavigationFilter filter) = 0;
    virtual void Show() = 0;
    // Shows a message box above the window, which ignores the user until it is answered.
    virtual window::Answer Ask(const char* title, const char* text, window::Buttons buttons) = 0;
};

class Desktop {
public:
    // Loads the browser module on the first call. If there is no display or no module, it returns null and
    // sets `error`.
    static Desktop* Get(std::string* error);

    virtual std::unique_ptr<LauncherWindow> CreateLauncher(LauncherForm form) = 0;
    // Blocks until the user has chosen. Returns an empty string if no folder was chosen.
    virtual std::string PickFolder(const std::string& title) = 0;
    // Handles the events that are waiting, without waiting for more.
    virtual void Pump() = 0;

protected:
    virtual ~Desktop() = default;
};

// Opens a web address or an absolute path in the user's browser or file manager. No shell is involved. If there is no such
// program, another thread calls `onFailure`, or this returns false.
bool OpenWithDefaultProgram(const std::string& address, std::function<void()> onFailure = nullptr);

} // namespace host::browser

// The module's entry point. Returns null if there is no display.
extern "C" host::browser::Desktop* OpenDesktop();
