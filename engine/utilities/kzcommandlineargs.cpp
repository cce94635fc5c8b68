#include "engine/utilities/kzcommandlineargs.h"

#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzserializecontext.h"
#include "engine/fileio/kzstream.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzusersettings.h"

#include <algorithm>

namespace {

struct Description {
    KZOption mOption;
    const char* mName;
    u32 mParameterCount;
    const char* mDefaults[4] = {"", "", "", ""};
};

constexpr Description cDescriptions[] = {
    {KZOption::Mode, "mode", 1, {""}},
    {KZOption::LowResTerrain, "lowresterrain", 0},
    {KZOption::Host, "host", 0},
    {KZOption::JoinHost, "joinhost", 1, {""}},
    {KZOption::Port, "port", 1, {"1000"}},
    {KZOption::LocalAutoHostJoin, "localautohostjoin", 0},
    {KZOption::Stress, "stress", 0},
    {KZOption::AllowVersionMismatch, "allowversionmismatch", 0},
    {KZOption::ArmorLevel, "armorlevel", 1, {"4"}},
    {KZOption::FullScreen, "fullscreen", 0},
    {KZOption::NumJobThreads, "numjobthreads", 1, {"0"}},
    {KZOption::Record, "record", 1, {"input.recording"}},
    {KZOption::Playback, "playback", 1, {"input.recording"}},
    {KZOption::PlaybackSpeed, "playbackspeed", 1, {"1"}},
    {KZOption::DumpSize, "dumpsize", 1, {"2"}},
    {KZOption::WindowPos, "windowpos", 2, {"0", "0"}},
    {KZOption::RenderSize, "rendersize", 2, {"1280", "720"}},
    {KZOption::WindowSize, "windowsize", 2, {"1280", "720"}},
    {KZOption::HiRes, "hires", 2, {"1920", "1080"}},
    {KZOption::WmvName, "wmvname", 1, {""}},
    {KZOption::Hwnd, "hwnd", 1, {"0"}},
    {KZOption::SimpleRenderer, "simplerenderer", 0},
    {KZOption::NoCulling, "noculling", 0},
    {KZOption::NoInstancing, "noinstancing", 0},
    {KZOption::VSync, "vsync", 1, {"false"}},
    {KZOption::DebugPort, "debugport", 1, {"4000"}},
    {KZOption::IPad, "ipad", 0},
    {KZOption::AssetsFromAmp, "assetsfromamp", 0},
    {KZOption::PreferPackFiles, "preferpackfiles", 0},
    {KZOption::PreferLocalFiles, "preferlocalfiles", 0},
    {KZOption::PreferLatestFiles, "preferlatestfiles", 0},
    {KZOption::LogAssetLoads, "log_asset_loads", 0},
    {KZOption::DebugDX, "debugdx", 0},
    {KZOption::MilesAudition, "milesaudition", 0},
    {KZOption::Attach, "attach", 0},
    {KZOption::NoSound, "nosound", 0},
    {KZOption::NoMusic, "nomusic", 0},
    {KZOption::DeferredShading, "deferredshading", 0},
    {KZOption::DeferredLighting, "deferredlighting", 0},
    {KZOption::ForwardShading, "forwardshading", 0},
    {KZOption::DisableStructuredBuffers, "disablestructuredbuffers", 0},
    {KZOption::Dev, "dev", 1, {"0"}},
    {KZOption::FpsLock, "fpslock", 1, {"1"}},
    {KZOption::TimeRate, "timerate", 1, {"100"}},
    {KZOption::MinDX, "mindx", 1, {"10.0"}},
    {KZOption::MaxDX, "maxdx", 1, {"11.0"}},
    {KZOption::Assert, "assert", 1, {"false"}},
    {KZOption::ResetStats, "reset_stats", 0},
    {KZOption::ResetAchievements, "reset_achievements", 0},
    {KZOption::Ssao, "ssao", 1, {"2"}},
    {KZOption::Shadows, "shadows", 1, {"4"}},
    {KZOption::Bloom, "bloom", 1, {"2"}},
    {KZOption::Terrain, "terrain", 1, {"1"}},
    {KZOption::Lighting, "lighting", 1, {"2"}},
    {KZOption::Distortion, "distortion", 1, {"1"}},
    {KZOption::GfxQuality, "gfx_quality", 1, {"4"}},
    {KZOption::FreeCamera, "freecamera", 0},
    {KZOption::Asset, "asset", 1, {""}},
    {KZOption::Mission, "mission", 1, {""}},
    {KZOption::Vlw, "vlw", 1, {""}},
    {KZOption::Osc, "osc", 3, {"127.0.0.1", "7000", "60"}},
    {KZOption::Zel, "zel", 0},
    {KZOption::TitleSafeMargins, "titlesafemargins", 4, {"0", "0", "0", "0"}},
    {KZOption::DebugHealthBars, "debughealthbars", 0},
    {KZOption::MpCampaignId, "mpcampaignid", 1, {""}},
    {KZOption::MpChapterId, "mpchapterid", 1, {""}},
    {KZOption::MpMissionId, "mpmissionid", 1, {""}},
    {KZOption::Controller, "controller", 1, {""}},
    {KZOption::KioskMode, "kioskmode", 0},
    {KZOption::Tool, "tool", 1, {""}},
    {KZOption::IgnoreGameplayAssets, "ignoregameplayassets", 0},
    {KZOption::SkipLauncher, "skiplauncher", 0},
    {KZOption::NoDialogue, "nodialogue", 0},
    {KZOption::NoFlythrough, "noflythrough", 0},
};

// An id without a name counts as the last option, which takes no values.
const Description& Describe(KZOption option) {
    return *std::find_if(std::begin(cDescriptions), std::end(cDescriptions) - 1,
                         [option](const Description& description) { return description.mOption == option; });
}

// The file holds one object by pointer. It is read in place, since nothing that makes objects exists yet.
void ReadUserSettings(KZUserSettings* settings) {
    const KZFileName fileName = KZFile::GetDocumentsFolder() + "\\usersettings\\usersettings.userbin";
    KZStream stream;
    if (!KZFile::Exists(fileName) || !stream.OpenAndReadAll(fileName))
        return;
    KZSerializeContext context(fileName);
    u64 key = 0;
    u32 typeHash = 0;
    const bool isRead = KZSerializeContext::SerializeVersion(&context, &stream, false) &&
                        stream.ReadU64(&key, context.mSwapBytes) &&
                        stream.ReadU32(&typeHash, context.mSwapBytes) &&
                        typeHash == settings->GetTypeHash() &&
                        KZSerializeContext::SerializeObject(&context, &stream, false, settings);
    if (isRead)
        return;
    settings->mUserSettings.clear();
    KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning, "Failed to read %s", fileName.GetUtf8Ptr());
}

// The option of a word such as "-windowpos", or null.
const Description* FindOption(const KZString& word) {
    if (!word.StartsWith("-"))
        return nullptr;
    for (const Description& description : cDescriptions) {
        if (KZStrCmp(word.GetUtf8Ptr() + 1, description.mName, true) == 0)
            return &description;
    }
    return nullptr;
}

// Never destroyed, since assertions ask for `assert` to the very end.
union ArgsForever {
    constexpr ArgsForever() : mArgs() {}
    ~ArgsForever() {}
    KZCommandLineArgs mArgs;
};
constinit ArgsForever sArgs;

} // namespace

constinit KZCommandLineArgs* const gpCommandLineArgs = &sArgs.mArgs;

void KZCommandLineArgs::Initialize(const KZString& commandLine) {
    KZScopedLock lock(mLock);
    mText = commandLine;
    for (const Description& description : cDescriptions) {
        Option& option = mOptions[static_cast<u32>(description.mOption)];
        std::copy(std::begin(description.mDefaults), std::end(description.mDefaults), option.mParameters);
        option.mIsSpecified = false;
    }
    ApplyUserSettings();
    Parse(commandLine);
}

void KZCommandLineArgs::ApplyUserSettings() {
    KZUserSettings settings;
    ReadUserSettings(&settings);
    for (const Description& description : cDescriptions) {
        const KZUserSetting* setting = settings.GetSetting(description.mName, false);
        const std::size_t count = setting ? setting->mValues.size() : 0;
        for (u32 i = 0; i < description.mParameterCount && i < count; ++i)
            mOptions[static_cast<u32>(description.mOption)].mParameters[i] = setting->mValues[i];
    }
}

void KZCommandLineArgs::Parse(const KZString& commandLine) {
    KZArray<KZString> words;
    commandLine.Tokenize(" \t\r\n", &words, false, true);
    const Description* current = nullptr;
    u32 parameter = 0;
    for (const KZString& word : words) {
        if (const Description* description = FindOption(word)) {
            current = description;
            parameter = 0;
            SetSpecified(description->mOption, true);
        } else if (current && parameter < current->mParameterCount) {
            mOptions[static_cast<u32>(current->mOption)].mParameters[parameter++] = word;
        } else if (word.StartsWith("-")) {
            KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning, "Unknown option %s", word.GetUtf8Ptr());
        }
    }
}

KZString KZCommandLineArgs::GetParameter(KZOption option, u32 index) const {
    const u32 count = Describe(option).mParameterCount;
    if (!KZ_ASSERT(index < count,
                   "Invalid parameter index ( asked for parameter %u and there are only %u parameters )!",
                   index, count))
        return "";
    KZScopedLock lock(mLock);
    return mOptions[static_cast<u32>(option)].mParameters[index];
}

int KZCommandLineArgs::GetInt(KZOption option, u32 index) const {
    return GetParameter(option, index).ToInt();
}

bool KZCommandLineArgs::GetBool(KZOption option, u32 index) const {
    return KZStrCmp(GetParameter(option, index).GetUtf8Ptr(), "true", true) == 0;
}

bool KZCommandLineArgs::IsSpecified(KZOption option) const {
    return mOptions[static_cast<u32>(option)].mIsSpecified;
}

void KZCommandLineArgs::SetSpecified(KZOption option, bool specified) {
    mOptions[static_cast<u32>(option)].mIsSpecified = specified;
}

void KZCommandLineArgs::SetValue(KZOption option, const KZString& text) {
    if (!KZ_ASSERT(Describe(option).mParameterCount == 1, "The option %s does not take exactly one value!",
                   Describe(option).mName))
        return;
    KZScopedLock lock(mLock);
    mOptions[static_cast<u32>(option)].mParameters[0] = text;
    SetSpecified(option, true);
}

KZString KZCommandLineArgs::GetCommandLineText() const {
    KZScopedLock lock(mLock);
    return mText;
}
