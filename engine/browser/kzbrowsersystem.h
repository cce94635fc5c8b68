#pragma once

// Shows web pages inside the program's own windows. Everything here belongs to the main thread.

#include "engine/allocator/kzcontainers.h"
#include "engine/messages/kzmessagetarget.h"
#include "host/browser/desktop.h"

// One page, and the rules for where it may lead.
class KZBrowserClientHandler {
public:
    struct AllowedUrl {
        KZString mText;
        bool mIsExact = true; // otherwise the text may stand anywhere in the URL
    };

    // Returns true to cancel the navigation. A refused link leaves the program only if the user clicked it and it
    // leads to an http or https address.
    bool OnBeforeBrowse(std::string_view url, bool isClicked) const;
    // Null once the browser has been closed.
    host::browser::View* GetBrowser() const { return mBrowser.get(); }

    bool mFilterNavigation = false;
    bool mOpenOthersExternally = false;
    KZArray<AllowedUrl> mAllowedUrls;

private:
    friend class KZBrowserSystem;

    std::unique_ptr<host::browser::View> mBrowser;
};

class KZBrowserSystem : public KZMessageTarget {
public:
    using Handler = std::shared_ptr<KZBrowserClientHandler>;

    ~KZBrowserSystem() override;

    // Loads the browser on the first call. Returns null, after one log line, if there can be none.
    host::browser::Desktop* GetDesktop();

    // The page begins to load in the next DoMessageLoopWork, so the handler's rules can be set before.
    Handler CreateBrowser(i32 width, i32 height, const KZString& url, host::browser::LauncherWindow* parent);
    static void LoadUrl(const Handler& handler, const KZString& url);
    static void CloseBrowser(const Handler& handler);

    // Call it once for each turn of the window loop.
    void DoMessageLoopWork();

private:
    host::browser::Desktop* mDesktop = nullptr;
    bool mHasTriedDesktop = false;
    KZArray<Handler> mHandlers;

    KZ_CLASS(KZBrowserSystem, KZMessageTarget)
};

inline KZBrowserSystem* gpBrowserSystem = nullptr;
