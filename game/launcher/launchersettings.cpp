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
