#include "game/launcher/launchersettings.h"

#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzserialize.h"

#include <algorithm>

KZString LauncherSettings::GetOptions() const {
    return KZFormat(" -skiplauncher%s%s -windowsize %u %u -rendersize %u %u -gfx_quality %u",
                    mHasVSync ? " -vsync true" : "", mIsWindowed ? "" : " -fullscreen", mWidth, mHeight,
                    mWidth, mHeight, mQuality);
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
