#include "game/launcher/launchersettings.h"

#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzserialize.h"

#include <algorithm>
#include <regex>
#include <string>

void LauncherSettings::Read(const KZCommandLineArgs& options) {
    if (options.IsSpecified(KZOption::WindowSize)) {
        mWidth = static_cast<u32>(std::max(options.GetInt(KZOption::WindowSize, 0), 1));
        mHeight = static_cast<u32>(std::max(options.GetInt(KZOption::WindowSize, 1), 1));
    }
    if (options.IsSpecified(KZOption::WindowSize) || options.IsSpecified(KZOption::FullScreen))
        mIsWindowed = !options.IsSpecified(KZOption::FullScreen);
    if (options.IsSpecified(KZOption::GfxQuality))
        mQuality = std::min(static_cast<u32>(options.GetInt(KZOption::GfxQuality)), cHighestQuality);
    if (options.IsSpecified(KZOption::VSync))
        mHasVSync = options.GetBool(KZOption::VSync);
}

KZString LauncherSettings::GetOptions() const {
    return KZFormat(" -skiplauncher%s%s -windowsize %u %u -rendersize %u %u -gfx_quality %u",
                    mHasVSync ? " -vsync true" : "", mIsWindowed ? "" : " -fullscreen", mWidth, mHeight,
                    mWidth, mHeight, mQuality);
}

KZString LauncherSettings::GetCommandLine(const KZCommandLineArgs& given) const {
    // A later option replaces an earlier one, but nothing takes back this one.
    static const std::regex cFullScreen("(^|\\s)-fullscreen(?!\\S)", std::regex::icase);
    const std::string text = given.GetCommandLineText().GetUtf8Ptr();
    KZString line = KZString(std::regex_replace(text, cFullScreen, "")) + GetOptions();
    if (given.IsSpecified(KZOption::VSync) && !mHasVSync)
        line += " -vsync false";
    if (given.IsSpecified(KZOption::RenderSize)) // The launcher does not offer it.
        line += KZFormat(" -rendersize %d %d", given.GetInt(KZOption::RenderSize, 0),
                         given.GetInt(KZOption::RenderSize, 1));
    return line;
}

bool SerializeLauncherSettings(const KZString& fileName, LauncherSettings* settings, bool isWriting) {
    constexpr u32 cVersion = 3;
    KZStream stream;
    if ((!isWriting && !KZFile::Exists(fileName)) || !stream.Open(fileName, isWriting))
        return false;
    KZSerializeContext context(fileName);
    const auto serialize = [&](auto* value) { return KZSerialize(&context, &stream, isWriting, value); };
    LauncherSettings copy = *settings;
    u32 version = cVersion;
    const bool ok = serialize(&version) && version >= 1 && version <= cVersion && serialize(&copy.mWidth) &&
                    serialize(&copy.mHeight) && serialize(&copy.mIsWindowed) &&
                    (version < 2 || serialize(&copy.mQuality)) &&
                    (version < 3 || serialize(&copy.mHasVSync)) && stream.Close();
    copy.mQuality = std::min(copy.mQuality, LauncherSettings::cHighestQuality);
    if (ok)
        *settings = copy;
    return ok;
}

void AddSmallerResolutions(KZArray<KZDisplayMode>* modes) {
    const auto getSize = [](const KZDisplayMode& mode) { return std::pair(mode.mWidth, mode.mHeight); };
    const KZDisplayMode largest = std::ranges::max(*modes, {}, getSize);
    for (const u32 width : {960u, 1280u, 1600u, 1920u}) {
        if (width >= largest.mWidth)
            break;
        // In the display's own shape, because a full screen is stretched. Displays have even heights.
        const u32 height = 2 * ((width * largest.mHeight + largest.mWidth) / (2 * largest.mWidth));
        const KZDisplayMode mode = {width, height};
        if (!std::ranges::count(*modes, mode))
            modes->push_back(mode);
    }
    std::ranges::sort(*modes, {}, getSize);
}
