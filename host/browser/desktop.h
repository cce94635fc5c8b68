#pragma once

// Native windows outside the game's own: the launcher, web pages inside it, and a folder picker. Everything here
// belongs to the main thread, and callbacks run only inside Desktop::Pump.

#include "host/types.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace host::browser {

// Is asked before every navigation, also for a new window. Returns whether the page may be shown.
using NavigationFilter = std::function<bool(const std::string& url, bool isClicked)>;

// A web page. Destroying it takes it out of its window.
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
};

class Desktop {
public:
    // Loads the browser module on the first call. Returns null and the reason without a display or the module.
    static Desktop* Get(std::string* error);

    virtual std::unique_ptr<LauncherWindow> CreateLauncher(LauncherForm form) = 0;
    // Waits for the user. Returns an empty text if no folder was chosen.
    virtual std::string PickFolder(const std::string& title) = 0;
    // Handles the events that are waiting, without waiting for more.
    virtual void Pump() = 0;

protected:
    virtual ~Desktop() = default;
};

// Hands a web address or an absolute path to the user's own browser or file manager. No shell is involved.
bool OpenWithDefaultProgram(const std::string& address);

} // namespace host::browser

// What the module exports. Returns null without a display.
extern "C" host::browser::Desktop* OpenDesktop();
