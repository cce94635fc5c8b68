/*
 * Keeps the program's options as text and converts them to numbers or truth values when they are
 * read. One constant table drives everything: its rows give the names to parse, the defaults, the
 * kind of each value and the help text, and the ids in them index the array of current values.
 * Initialize runs the sources from weakest to strongest, each writing over the one before. Bad
 * words are collected on the way and logged later by LogFaults. The texts are guarded by a lock,
 * while the specified flags are atomic and are read without it.
 */
#include "engine/utilities/kzcommandlineargs.h"

#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzusersettings.h"

#include <algorithm>
#include <cstdio>

namespace {

// One row of the option table. The row is found by name or id, never by its position, so rows can
// stand in any order; only the last one has a special role, in Describe.
struct Description {
    KZOption mOption;
    const char* mName;
    const char* mValues; // as the help shows them
    const char* mMeaning;
    // Parse accepts at most this many words after the option. It must not exceed 4, the size of
    // mDefaults and of the stored parameters.
    u32 mParameterCount;
    // A default also fixes the kind of value that FindFault demands: "false" asks for true or
    // false, "1280" for a whole number, and "" or "10.0" for nothing in particular.
    const char* mDefaults[4] = {"", "", "", ""};
};

// clang-format off
constexpr Description cDescriptions[] = {
    {KZOption::Mode, "mode", "NAME", "start in MenuMode, GameplayMode, EditorMode, AssetViewMode, ExampleMode or ToolMode", 1, {""}},
    {KZOption::LowResTerrain, "lowresterrain", "", "has no effect", 0},
    {KZOption::Host, "host", "", "host a network game", 0},
    {KZOption::JoinHost, "joinhost", "[HOST]", "join the network game on that machine, or search the local network for one", 1, {""}},
    {KZOption::Port, "port", "PORT", "the UDP port of a network game; one below 1024 gets 20000 added", 1, {"1000"}},
    {KZOption::LocalAutoHostJoin, "localautohostjoin", "", "has no effect", 0},
    {KZOption::Stress, "stress", "", "press the A button of every pad in every frame", 0},
    {KZOption::AllowVersionMismatch, "allowversionmismatch", "", "has no effect", 0},
    {KZOption::ArmorLevel, "armorlevel", "0-4", "how thoroughly pointers are checked", 1, {"4"}},
    {KZOption::FullScreen, "fullscreen", "", "cover the whole desktop", 0},
    {KZOption::NumJobThreads, "numjobthreads", "COUNT", "the number of job threads; 0 follows the machine", 1, {"0"}},
    {KZOption::Record, "record", "FILE", "record the input", 1, {"input.recording"}},
    {KZOption::Playback, "playback", "FILE", "play recorded input back", 1, {"input.recording"}},
    {KZOption::PlaybackSpeed, "playbackspeed", "N", "draw only every Nth frame of a recording", 1, {"1"}},
    {KZOption::DumpSize, "dumpsize", "0-2", "how much a crash dump holds", 1, {"2"}},
    {KZOption::WindowPos, "windowpos", "X Y", "the position of the window", 2, {"0", "0"}},
    {KZOption::RenderSize, "rendersize", "WIDTH HEIGHT", "draw at this size in a window of any size", 2, {"1280", "720"}},
    {KZOption::WindowSize, "windowsize", "WIDTH HEIGHT", "the size of the window", 2, {"1280", "720"}},
    {KZOption::HiRes, "hires", "WIDTH HEIGHT", "the size of screenshots", 2, {"1920", "1080"}},
    {KZOption::WmvName, "wmvname", "FILE", "play a film from the folder \"media\" at start-up", 1, {""}},
    {KZOption::Hwnd, "hwnd", "ID", "open inside the X11 window with this id", 1, {"0"}},
    {KZOption::SimpleRenderer, "simplerenderer", "", "draw with the fewest passes, without particles, the ring and the arrows on the road", 0},
    {KZOption::NoCulling, "noculling", "", "also draw what the camera cannot see", 0},
    {KZOption::NoInstancing, "noinstancing", "", "draw every model by itself", 0},
    {KZOption::VSync, "vsync", "true/false", "wait for the monitor", 1, {"false"}},
    {KZOption::DebugPort, "debugport", "PORT", "the port of the debug channel", 1, {"4000"}},
    {KZOption::IPad, "ipad", "", "use a window of 1024 x 768 and forward shading", 0},
    {KZOption::AssetsFromAmp, "assetsfromamp", "", "fetch assets from a tool on the debug channel", 0},
    {KZOption::PreferPackFiles, "preferpackfiles", "", "take assets from packs before loose files", 0},
    {KZOption::PreferLocalFiles, "preferlocalfiles", "", "take assets from loose files before packs", 0},
    {KZOption::PreferLatestFiles, "preferlatestfiles", "", "take each asset from whichever is newer", 0},
    {KZOption::LogAssetLoads, "log_asset_loads", "", "log every asset that is loaded", 0},
    {KZOption::DebugDX, "debugdx", "", "report wrong graphics calls", 0},
    {KZOption::MilesAudition, "milesaudition", "", "let tools play sounds through port 7002", 0},
    {KZOption::Attach, "attach", "", "wait for a debugger", 0},
    {KZOption::NoSound, "nosound", "", "play no sound", 0},
    {KZOption::NoMusic, "nomusic", "", "play no music", 0},
    {KZOption::DeferredShading, "deferredshading", "", "choose that render mode", 0},
    {KZOption::DeferredLighting, "deferredlighting", "", "choose that render mode", 0},
    {KZOption::ForwardShading, "forwardshading", "", "choose that render mode", 0},
    {KZOption::DisableStructuredBuffers, "disablestructuredbuffers", "", "draw without structured buffers", 0},
    {KZOption::Dev, "dev", "0-2", "1 adds developer keys; 2 also opens the debug channel to others", 1, {"0"}},
    {KZOption::FpsLock, "fpslock", "1-4", "with vsync, show a frame at every Nth refresh", 1, {"1"}},
    {KZOption::TimeRate, "timerate", "PERCENT", "the speed of time", 1, {"100"}},
    {KZOption::MinDX, "mindx", "LEVEL", "has no effect", 1, {"10.0"}},
    {KZOption::MaxDX, "maxdx", "LEVEL", "has no effect", 1, {"11.0"}},
    {KZOption::Assert, "assert", "true/false", "ask what to do when an assertion fails", 1, {"false"}},
    {KZOption::ResetStats, "reset_stats", "", "forget all statistics", 0},
    {KZOption::ResetAchievements, "reset_achievements", "", "forget all achievements", 0},
    {KZOption::Ssao, "ssao", "0-2", "the quality of ambient occlusion", 1, {"2"}},
    {KZOption::Shadows, "shadows", "0-4", "the quality of shadows", 1, {"4"}},
    {KZOption::Bloom, "bloom", "0-2", "the quality of bloom", 1, {"2"}},
    {KZOption::Terrain, "terrain", "0-1", "the quality of terrain", 1, {"1"}},
    {KZOption::Lighting, "lighting", "0-2", "the quality of lighting", 1, {"2"}},
    {KZOption::Distortion, "distortion", "0-1", "whether effects bend the picture", 1, {"1"}},
    {KZOption::GfxQuality, "gfx_quality", "0-4", "sets all qualities at once; choose 0 without a graphics card", 1, {"4"}},
    {KZOption::FreeCamera, "freecamera", "", "do not let the camera follow the reticle", 0},
    {KZOption::Asset, "asset", "NAME", "the model that the asset viewer shows first", 1, {""}},
    {KZOption::Mission, "mission", "ASSET", "the mission to play, with -mode GameplayMode", 1, {""}},
    {KZOption::Vlw, "vlw", "FILE", "the level to load", 1, {""}},
    {KZOption::Osc, "osc", "ADDRESS PORT DELAY", "send the trade-show datagram there", 3, {"127.0.0.1", "7000", "60"}},
    {KZOption::Zel, "zel", "", "offer the survey after a mission", 0},
    {KZOption::TitleSafeMargins, "titlesafemargins", "LEFT TOP RIGHT BOTTOM", "margins that the screens keep free", 4, {"0", "0", "0", "0"}},
    {KZOption::DebugHealthBars, "debughealthbars", "", "show numbers beside the health bars", 0},
    {KZOption::MpCampaignId, "mpcampaignid", "ID", "the campaign of a network game", 1, {""}},
    {KZOption::MpChapterId, "mpchapterid", "ID", "the chapter of a network game", 1, {""}},
    {KZOption::MpMissionId, "mpmissionid", "ID", "the mission of a network game", 1, {""}},
    {KZOption::Controller, "controller", "xbox/steam", "how gamepads are read", 1, {""}},
    {KZOption::KioskMode, "kioskmode", "", "start missions without waiting for the player", 0},
    {KZOption::Tool, "tool", "NAME", "the tool that ToolMode runs: uccuploader", 1, {""}},
    {KZOption::IgnoreGameplayAssets, "ignoregameplayassets", "", "load no towers, mobs or missions", 0},
    {KZOption::SkipLauncher, "skiplauncher", "", "start the game without the launcher", 0},
    {KZOption::NoDialogue, "nodialogue", "", "play no dialogue", 0},
    {KZOption::NoFlythrough, "noflythrough", "", "skip the camera flight at the start of a mission", 0},
};
// clang-format on

// An id without a name counts as the last option, which takes no values.
const Description& Describe(KZOption option) {
    // The search stops before the last row, so a miss yields that row instead of an end iterator,
    // and the result can be dereferenced for any id.
    return *std::find_if(std::begin(cDescriptions), std::end(cDescriptions) - 1,
                         [option](const Description& description) { return description.mOption == option; });
}

// Returns the option that a word such as "-windowpos" names, or null.
const Description* FindOption(const KZString& word) {
    // Words without a hyphen are left for Parse to take as values.
    if (!word.StartsWith("-"))
        return nullptr;
    for (const Description& description : cDescriptions) {
        // Skips the hyphen and ignores case, so "-HOST" finds "host". With "--help" the text
        // "-help" remains, which matches no row.
        if (KZStrCmp(word.GetUtf8Ptr() + 1, description.mName, true) == 0)
            return &description;
    }
    // A negative number such as "-5" ends here too, which lets Parse accept it as a value, as in
    // "-windowpos -5 10".
    return nullptr;
}

// The default tells what kind of value an option takes. Returns null if the value is of that kind.
const char* FindFault(const KZString& value, const KZString& defaultValue) {
    // Ignores case, as GetBool does when it reads the value.
    const auto isTruth = [](const KZString& text) {
        return KZStrCmp(text.GetUtf8Ptr(), "true", true) == 0 ||
               KZStrCmp(text.GetUtf8Ptr(), "false", true) == 0;
    };
    // Accepts an optional minus and then at least one digit: "-20" passes, while "-", "+5" and
    // "1.5" do not.
    const auto isNumber = [](const KZString& text) {
        const std::string_view digits = text.GetView().substr(text.StartsWith("-") ? 1 : 0);
        return !digits.empty() && digits.find_first_not_of("0123456789") == digits.npos;
    };
    // The kind is judged from the default first, so "yes" for an option with the default "false"
    // yields this text for the message in Parse.
    if (isTruth(defaultValue) && !isTruth(value))
        return "true or false";
    // With the default "1280", "wide" is a fault. If the default is neither a truth value nor a
    // whole number, any text passes.
    return isNumber(defaultValue) && !isNumber(value) ? "a whole number" : nullptr;
}

// The object is never destroyed, because assertions read the option `assert` until the program ends.
union ArgsForever {
    // Naming mArgs here makes it the active member of the union. Without that, no
    // KZCommandLineArgs object would exist in the storage.
    constexpr ArgsForever() : mArgs() {}
    // A union does not destroy its members by itself, so the empty body leaves mArgs intact. It
    // has to be written out, because the implicit destructor is deleted when a member has a
    // destructor of its own.
    ~ArgsForever() {}
    KZCommandLineArgs mArgs;
};
// With constinit the compiler rejects any initialization at run time, so the lock and the flags
// are ready before the constructors of other static objects run, in whatever order those come.
constinit ArgsForever sArgs;

} // namespace

// The pointer is a constant too, so static constructors in other source files can use it. The
// extern declaration in the header gives this const variable external linkage.
constinit KZCommandLineArgs* const gpCommandLineArgs = &sArgs.mArgs;

// Resets all described options before reading the two sources, so nothing from an earlier state
// remains. The lock is held throughout; as it is recursive, code called from here on the same
// thread can still read options.
void KZCommandLineArgs::Initialize(const KZString& commandLine) {
    KZScopedLock lock(mLock);
    mText = commandLine;
    mFaults.clear();
    for (const Description& description : cDescriptions) {
        // The numeric value of the id is the index. Ids in the gaps have no row, so their entries
        // keep the empty state they were built with.
        Option& option = mOptions[static_cast<u32>(description.mOption)];
        // Copies all four defaults whatever the parameter count; those that a row does not list
        // are "".
        std::copy(std::begin(description.mDefaults), std::end(description.mDefaults), option.mParameters);
        option.mIsSpecified = false;
    }
    // This must come before Parse, which overwrites what the settings file stored.
    ApplyUserSettings();
    Parse(commandLine);
}

// Looks up a setting under the name of each option. It changes values but not mIsSpecified, so
// IsSpecified does not report options that come from the settings file.
void KZCommandLineArgs::ApplyUserSettings() {
    KZUserSettings settings;
    settings.Load();
    for (const Description& description : cDescriptions) {
        const KZUserSetting* setting = settings.GetSetting(description.mName, false);
        const std::size_t count = setting ? setting->mValues.size() : 0;
        // Stops at the shorter of the two lists. Surplus values are ignored and absent ones keep
        // their default: a windowsize setting with the single value 1600 gives 1600 and 720.
        for (u32 i = 0; i < description.mParameterCount && i < count; ++i)
            mOptions[static_cast<u32>(description.mOption)].mParameters[i] = setting->mValues[i];
    }
}

// Walks through the words while remembering the current option and the index of its next value.
// For "-windowpos 10 20 30", 10 and 20 become values 0 and 1, and 30 is reported as unknown
// because the option is full.
void KZCommandLineArgs::Parse(const KZString& commandLine) {
    KZArray<KZString> words;
    // Quotes keep spaces inside a word: -record "my run.rec" gives two words. Empty words are
    // dropped, so repeated spaces do no harm.
    commandLine.Tokenize(" \t\r\n", &words, false, true);
    const Description* current = nullptr;
    u32 parameter = 0;
    for (const KZString& word : words) {
        // Option names are tested before values, so in "-record -host" the second word starts a
        // new option and record keeps its file name from the earlier sources.
        if (const Description* description = FindOption(word)) {
            current = description;
            // An option that is given again starts over at its first value, so the later values
            // win.
            parameter = 0;
            SetSpecified(description->mOption, true);
        } else if (current && parameter < current->mParameterCount) {
            // A fault is only noted. The word is stored all the same and the index moves on, so
            // the next word still lands in its own place.
            if (const char* kind = FindFault(word, current->mDefaults[parameter]))
                mFaults.push_back(KZFormat("The option -%s needs %s, not \"%s\".", current->mName, kind,
                                           word.GetUtf8Ptr()));
            mOptions[static_cast<u32>(current->mOption)].mParameters[parameter++] = word;
        } else {
            // Reached by words before the first option, by words after an option has all its
            // values, and by hyphenated words that match no name where no value is due.
            mFaults.push_back(KZFormat("Unknown option %s. --help lists the options.", word.GetUtf8Ptr()));
        }
    }
}

// Passes each fault as an argument rather than as the format, because it contains words from the
// user that may include percent signs.
void KZCommandLineArgs::LogFaults() const {
    for (const KZString& fault : mFaults)
        KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning, "%s", fault.GetUtf8Ptr());
}

// Builds the help from the option table, so a new row appears in it without further work.
void KZCommandLineArgs::PrintHelp() {
    std::puts("Usage: vorlune2 [OPTION...]\n");
    for (const Description& option : cDescriptions) {
        KZString defaults;
        // Stops at the first empty default, so an option whose default is "" shows none. For
        // windowsize the text grows to " (default: 1280 720", and the closing bracket follows in
        // the printf.
        for (u32 i = 0; i < option.mParameterCount && *option.mDefaults[i]; ++i)
            defaults += KZFormat("%s%s", i == 0 ? " (default: " : " ", option.mDefaults[i]);
        // Pads the name and its values to 39 columns so that the meanings line up.
        std::printf("  -%-39s %s%s%s\n", KZFormat("%s %s", option.mName, option.mValues).GetUtf8Ptr(),
                    option.mMeaning, defaults.GetUtf8Ptr(), defaults.IsEmpty() ? "" : ")");
    }
}

// Returns a copy made under the lock, since SetValue on another thread may replace the stored text
// at any moment.
KZString KZCommandLineArgs::GetParameter(KZOption option, u32 index) const {
    const u32 count = Describe(option).mParameterCount;
    // For an id without a row, Describe yields a count of 0, so every index fails here and
    // mOptions is not accessed.
    if (!KZ_ASSERT(index < count,
                   "Invalid parameter index ( asked for parameter %u and there are only %u parameters )!",
                   index, count))
        return "";
    KZScopedLock lock(mLock);
    return mOptions[static_cast<u32>(option)].mParameters[index];
}

// Converts anew at each call. Text that is not a whole number gives 0.
int KZCommandLineArgs::GetInt(KZOption option, u32 index) const {
    return GetParameter(option, index).ToInt();
}

// Any text other than "true", in upper or lower case, counts as false, including "1".
bool KZCommandLineArgs::GetBool(KZOption option, u32 index) const {
    return KZStrCmp(GetParameter(option, index).GetUtf8Ptr(), "true", true) == 0;
}

// Needs no lock, because the flag is atomic.
bool KZCommandLineArgs::IsSpecified(KZOption option) const {
    return mOptions[static_cast<u32>(option)].mIsSpecified;
}

void KZCommandLineArgs::SetSpecified(KZOption option, bool specified) {
    mOptions[static_cast<u32>(option)].mIsSpecified = specified;
}

// Refuses options with no value or with several: windowsize, which takes two, asserts and stays
// unchanged.
void KZCommandLineArgs::SetValue(KZOption option, const KZString& text) {
    if (!KZ_ASSERT(Describe(option).mParameterCount == 1, "The option %s does not take exactly one value!",
                   Describe(option).mName))
        return;
    KZScopedLock lock(mLock);
    mOptions[static_cast<u32>(option)].mParameters[0] = text;
    // Set after the text, so a thread that sees the flag and then calls GetParameter gets the new
    // value.
    SetSpecified(option, true);
}

// Returns the line as Initialize received it; later calls of SetValue do not show in it.
KZString KZCommandLineArgs::GetCommandLineText() const {
    KZScopedLock lock(mLock);
    return mText;
}
