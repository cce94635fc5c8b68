#include "engine/browser/kzbrowsersystem.h"

#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

bool KZBrowserClientHandler::OnBeforeBrowse(std::string_view url, bool isClicked) const {
    const std::string_view page = url.substr(0, url.find('#'));
    const auto allows = [page](const AllowedUrl& allowed) {
        return allowed.mIsExact ? page == allowed.mText.GetView()
                                : page.find(allowed.mText.GetView()) != page.npos;
    };
    if (!mFilterNavigation || std::ranges::any_of(mAllowedUrls, allows))
        return false;
    const bool isWebAddress = url.starts_with("http://") || url.starts_with("https://");
    if (mOpenOthersExternally && isClicked && isWebAddress &&
        !host::browser::OpenWithDefaultProgram(std::string(url)))
        KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning,
                    "The link cannot be opened, because xdg-open is missing.");
    return true;
}

KZBrowserSystem::~KZBrowserSystem() {
    std::ranges::for_each(mHandlers, &CloseBrowser);
}

host::browser::Desktop* KZBrowserSystem::GetDesktop() {
    if (std::exchange(mHasTriedDesktop, true))
        return mDesktop;
    std::string error;
    mDesktop = host::browser::Desktop::Get(&error);
    if (!mDesktop)
        KZLogPrintf(KZLogCategory::General, KZLogLevel::Info, "There will be no launcher or browser: %s.",
                    error.c_str());
    return mDesktop;
}

KZBrowserSystem::Handler KZBrowserSystem::CreateBrowser(i32 width, i32 height, const KZString& url,
                                                        host::browser::LauncherWindow* parent) {
    std::erase_if(mHandlers, [](const Handler& handler) { return !handler->GetBrowser(); });
    const Handler handler = mHandlers.emplace_back(std::make_shared<KZBrowserClientHandler>());
    handler->mBrowser =
        parent->AddView(width, height, [rules = handler.get()](const std::string& target, bool isClicked) {
            return !rules->OnBeforeBrowse(target, isClicked);
        });
    LoadUrl(handler, url);
    return handler;
}

void KZBrowserSystem::LoadUrl(const Handler& handler, const KZString& url) {
    if (handler && handler->mBrowser)
        handler->mBrowser->Load(url.GetUtf8Ptr());
}

void KZBrowserSystem::CloseBrowser(const Handler& handler) {
    if (handler)
        handler->mBrowser.reset();
}

void KZBrowserSystem::DoMessageLoopWork() {
    if (mDesktop)
        mDesktop->Pump();
}
