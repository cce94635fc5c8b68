#pragma once

// Shows web pages inside the program's own windows. Use everything here only on the main thread.

#include "engine/allocator/kzcontainers.h"
#include "engine/messages/kzmessagetarget.h"
#include "host/browser/desktop.h"

// One page, and the rules for where it may navigate.
class KZBrowserClientHandler {
public:
    struct AllowedUrl {
        KZString mText;
        bool mIsExact = true; // otherwise the text may occur anywhere in the URL
    };

    // Returns true to cancel the navigation. A refused link is opened in an external browser only if the user
    // clicked it and it is an http or https address.
    bool OnBeforeBrowse(std::string_view url, bool isClicked) const;
    // Returns null once the browser has been closed.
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

    // Loads the browser on the first call. If it is unavailable, this logs one line and returns null.
    host::browser::Desktop* GetDesktop();

    // The page starts loading in the next DoMessageLoopWork, so the handler's rules can be set first.
    Handler CreateBrowser(i32 width, i32 height, const KZString& url, host::browser::LauncherWindow* parent);
    static void LoadUrl(const Handler& handler, const KZString& url);
    static void CloseBrowser(const Handler& handler);

    // Call this once for each iteration of the window loop.
    void DoMessageLoopWork();

private:
    host::browser::Desktop* mDesktop = nullptr;
    bool mHasTriedDesktop = false;
    KZArray<Handler> mHandlers;

    KZ_CLASS(KZBrowserSystem, KZMessageTarget)
};

inline KZBrowserSystem* gpBrowserSystem = nullptr;
