#pragma once

// The program's options. The user's settings file overrides the defaults, and the command line overrides
// both.
//     if (gpCommandLineArgs->IsSpecified(KZOption::WindowSize))
//         width = gpCommandLineArgs->GetInt(KZOption::WindowSize, 0);
// Reading and setting options is thread-safe.

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/kzcriticalsection.h"
#include "engine/utilities/kzstring.h"

#include <atomic>

// The gaps in the numbering are unnamed options, which cannot be specified.
enum class KZOption : u32 {
    Mode = 0,
    LowResTerrain = 4,
    Host = 5,
    JoinHost = 6,
    Port = 7,
    LocalAutoHostJoin = 8,
    Stress = 9,
    AllowVersionMismatch = 12,
    ArmorLevel = 13,
    FullScreen = 14,
    NumJobThreads = 15,
    Record = 16,
    Playback = 17,
    PlaybackSpeed = 18,
    DumpSize = 19,
    WindowPos = 20,
    RenderSize = 21,
    WindowSize = 22,
    HiRes = 23,
    WmvName = 24,
    Hwnd = 25,
    SimpleRenderer = 26,
    NoCulling = 27,
    NoInstancing = 28,
    VSync = 29,
    DebugPort = 31,
    IPad = 32,
    AssetsFromAmp = 33,
    PreferPackFiles = 34,
    PreferLocalFiles = 35,
    PreferLatestFiles = 36,
    LogAssetLoads = 37,
    DebugDX = 38,
    MilesAudition = 39,
    Attach = 40,
    NoSound = 42,
    NoMusic = 43,
    DeferredShading = 44,
    DeferredLighting = 45,
    ForwardShading = 46,
    DisableStructuredBuffers = 47,
    Dev = 48,
    FpsLock = 49,
    TimeRate = 50,
    MinDX = 56,
    MaxDX = 57,
    Assert = 58,
    ResetStats = 59,
    ResetAchievements = 60,
    Ssao = 64,
    Shadows = 65,
    Bloom = 66,
    Terrain = 67,
    Lighting = 68,
    Distortion = 69,
    GfxQuality = 70,
    FreeCamera = 71,
    Asset = 72,
    Mission = 73,
    Vlw = 74,
    Osc = 77,
    Zel = 78,
    TitleSafeMargins = 79,
    DebugHealthBars = 80,
    MpCampaignId = 82,
    MpChapterId = 83,
    MpMissionId = 84,
    Controller = 85,
    KioskMode = 86,
    Tool = 88,
    IgnoreGameplayAssets = 89,
    SkipLauncher = 90,
    NoDialogue = 93,
    NoFlythrough = 94,
};
constexpr u32 cOptionCount = 95;

class KZCommandLineArgs {
public:
    // Call this once, before other threads start.
    void Initialize(const KZString& commandLine);

    // These return the given value or the default. The index selects one of the option's values.
    KZString GetParameter(KZOption option, u32 index = 0) const;
    int GetInt(KZOption option, u32 index = 0) const;
    bool GetBool(KZOption option, u32 index = 0) const;

    // Returns true if the option was given, whatever its values.
    bool IsSpecified(KZOption option) const;
    void SetSpecified(KZOption option, bool specified);

    // Sets an option that has exactly one value, and marks it as specified.
    void SetValue(KZOption option, const KZString& text);

    KZString GetCommandLineText() const;

    // Logs the unknown options and invalid values that Initialize found. The log is not yet open during
    // Initialize.
    void LogFaults() const;
    static void PrintHelp();

private:
    static constexpr u32 cMostParameters = 4;
    struct Option {
        KZString mParameters[cMostParameters];
        std::atomic<bool> mIsSpecified = false;
    };

    void ApplyUserSettings();
    void Parse(const KZString& commandLine);

    mutable KZCriticalSection mLock{"KZCommandLineArgs"};
    Option mOptions[cOptionCount];
    KZString mText;
    KZArray<KZString, KZAllocationCategory::Default> mFaults; // The memory of static objects is no leak.
};

extern KZCommandLineArgs* const gpCommandLineArgs;
