#include "game/launcher/launchermode.h"

#include "engine/core/app/kzmain.h"
#include "engine/core/kzgamemanager.h"
#include "engine/fileio/kzfile.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/launcher/launchersettings.h"
#include "game/windowicon.h"
#include "host/window/messagebox.h"
#include "host/window/window.h"

#include <algorithm>
#include <cstring>
#include <filesystem>

namespace {

constexpr const char* cSettingsFile = "launcher.settings";
constexpr const char* cPageFile = "launcher/index.html";
constexpr i32 cPageWidth = 727;
constexpr i32 cPageHeight = 509;

KZFileName GetPlayersFile() {
    return KZFile::GetDocumentsFolder() + "\\" + cSettingsFile;
}

// Escaped as the browser reports it, since the navigation filter compares byte for byte.
KZString MakeFileUrl(const char* fileName) {
    KZString url = "file://";
    for (const unsigned char c : std::filesystem::absolute(fileName).string())
        url += KZFormat(std::isalnum(c) || std::strchr("/-._~", c) ? "%c" : "%%%02X", c);
    return url;
}

void ShowError(const char* text) {
    KZLogPrintf(KZLogCategory::LauncherMode, KZLogLevel::Error, "%s", text);
    host::window::ShowMessageBox("Error", text, host::window::Buttons::Ok);
}

// There is no service that takes reports, so the player gets the logs to send.
void ReportBug() {
    const auto fail = [] {
        ShowError(
            "The folder \"logs\" beside the game cannot be opened without xdg-open and a file manager.");
    };
    if (!host::browser::OpenWithDefaultProgram(std::filesystem::absolute("logs"), fail))
        fail();
}

} // namespace

bool LauncherMode::IsAvailable() {
    return gpBrowserSystem->GetDesktop() != nullptr;
}

void LauncherMode::Activate() {
    KZApplicationMode::Activate();
    StartLoad();
    // A developer who cycles through the modes of a running game keeps its window.
    if (!mResolutions.empty() || gpCommandLineArgs->IsSpecified(KZOption::SkipLauncher))
        return;
    gpGraphicsDevice->GetDisplayModes(&mResolutions);
    if (mResolutions.empty()) {
        KZLogPrintf(KZLogCategory::LauncherMode, KZLogLevel::Error,
                    "Could not find any supported graphics device resolutions!");
        mResolutions.push_back({1280, 720});
    }
    AddSmallerResolutions(&mResolutions);
    mShouldOpen = true;
}

void LauncherMode::MainThreadUpdate() {
    if (mShouldOpen.exchange(false) && IsAvailable())
        OpenLauncherWindow();
}

void LauncherMode::OpenLauncherWindow() {
    LauncherSettings settings;
    if (!SerializeLauncherSettings(GetPlayersFile(), &settings, false))
        SerializeLauncherSettings(cSettingsFile, &settings, false);
    mGivenOptions.Initialize(gpCommandLineArgs->GetCommandLineText());
    settings.Read(mGivenOptions);
    const KZDisplayMode chosen = {settings.mWidth, settings.mHeight};
    if (mGivenOptions.IsSpecified(KZOption::WindowSize) && !std::ranges::count(mResolutions, chosen))
        mResolutions.push_back(chosen);
    host::browser::LauncherForm form;
    form.title = "Vorlune 2 Launcher";
    form.icon = MakeWindowIcon();
    form.highestQuality = LauncherSettings::cHighestQuality;
    form.choices = {0, settings.mIsWindowed, settings.mHasVSync, settings.mQuality};
    for (const auto& [width, height] : mResolutions)
        form.resolutions.push_back(KZFormat("%ux%u", width, height).GetUtf8Ptr());

    // The saved resolution is selected if it still exists, and otherwise the screen's.
    const host::window::Size screen = gpGameManager->GetWindow()->GetDesktopSize();
    for (const KZDisplayMode wanted :
         {KZDisplayMode{static_cast<u32>(screen.mWidth), static_cast<u32>(screen.mHeight)}, chosen}) {
        if (const auto found = std::ranges::find(mResolutions, wanted); found != mResolutions.end())
            form.choices.resolution = static_cast<u32>(found - mResolutions.begin());
    }
    form.onPlay = [this](const host::browser::LauncherChoices& choices) { Play(choices); };
    form.onReportBug = &ReportBug;
    form.onClose = [] { gpGameManager->RequestQuit(); };

    gpGameManager->GetWindow()->Hide();
    mWindow = gpBrowserSystem->GetDesktop()->CreateLauncher(std::move(form));
    host::window::SetShowBox([this](const char* title, const char* text, host::window::Buttons buttons) {
        return mWindow->Ask(title, text, buttons);
    });
    const KZString url = MakeFileUrl(cPageFile);
    mBrowser = gpBrowserSystem->CreateBrowser(cPageWidth, cPageHeight, url, mWindow.get());
    mBrowser->mFilterNavigation = true;
    mBrowser->mOpenOthersExternally = true;
    mBrowser->mAllowedUrls = {{url, true}};
    mWindow->Show();
}

void LauncherMode::Play(const host::browser::LauncherChoices& choices) {
    const auto [width, height] = mResolutions[choices.resolution];
    LauncherSettings settings = {width, height, choices.isWindowed, choices.quality, choices.hasVSync};
    const KZFileName file = GetPlayersFile();
    if (!KZFile::CreateDirectories(KZFile::GetDocumentsFolder()) ||
        !SerializeLauncherSettings(file, &settings, true))
        KZLogPrintf(KZLogCategory::LauncherMode, KZLogLevel::Warning, "The choices could not be saved in %s.",
                    file.GetUtf8Ptr());
    if (!KZRequestRestart(settings.GetCommandLine(mGivenOptions).GetUtf8Ptr()))
        ShowError("The game could not be started, because its program file is gone or has been replaced.");
}

void LauncherMode::Shutdown() {
    KZBrowserSystem::CloseBrowser(std::exchange(mBrowser, nullptr));
    host::window::SetShowBox(nullptr);
    mWindow.reset();
}
