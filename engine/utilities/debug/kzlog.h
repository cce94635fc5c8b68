#pragma once

// The program's log. Any thread may write lines; a line above its category's level costs a few nanoseconds.
//     KZLogPrintf(KZLogCategory::Jobs, KZLogLevel::Warning, "%u jobs were dropped", count);
// Lines go to listeners: the latest 1000 for the screen, standard error, a file in logs/, and whoever adds
// itself. Each has a level of its own. "loglevels.xml" in the working folder sets them all.

#include "engine/utilities/kzcriticalsection.h"
#include "engine/utilities/kzstring.h"

#include <atomic>
#include <chrono>
#include <cstdio>
#include <functional>

enum class MessageType : u32;

enum class KZLogCategory : u32 {
    General,
    Audio,
    FileLoader,
    UnitTests,
    Allocator,
    CallStack,
    Particle,
    Network,
    UI,
    Graphics,
    ArtError,
    DebugChannel,
    AssetLoading,
    Thread,
    Jobs,
    Object,
    WorldMachine,
    FileIO,
    Input,
    InputRecorder,
    Online,
    Physics,
    Scripting,
    Animation,
    Message,
    PackFiles,
    Aura,
    Achievement,
    Terrain,
    Stats,
    System,
    StateMachines,
    World,
    AI,
    BlockContent,
    MissionSystem,
    TowerSystem,
    MobSystem,
    PowerCoreSystem,
    Road,
    Behavior,
    EventsSystem,
    GameWorldMode,
    GameplayMode,
    EditorMode,
    LauncherMode,
    ItemSystem,
    PathSystem,
    User,
};
constexpr u32 cLogCategoryCount = 49;

enum class KZLogLevel : u32 { Error = 1, Warning, Info, Verbose };

// Never fails. Without a log the text goes to standard error.
void KZLogPrintf(KZLogCategory category, KZLogLevel level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

struct KZLogLine {
    KZString mText;
    KZLogCategory mCategory;
    KZLogLevel mLevel;
};

class KZLog {
public:
    using Listener = std::function<void(KZLogCategory category, KZLogLevel level, const char* text)>;

    // Makes gpLog and its listeners, and removes them.
    static void InitializeGlobalLog();
    static void ShutdownGlobalLog();

    // True while the calling thread is inside the log, listeners included.
    static bool IsLogging();

    bool ShouldLog(KZLogCategory category, KZLogLevel level) const {
        return level <= mLevel && level <= mCategoryLevels[static_cast<u32>(category)];
    }
    bool ShouldLogMessage(MessageType type, KZLogLevel level) const;

    // Hands a finished line to every listener whose level admits it.
    void Output(KZLogCategory category, KZLogLevel level, const char* text);

    // Listeners run with the log's lock held, on any thread: never log while holding a lock that one of them
    // takes. A line that a listener itself logs does not come back to it. Once removed it is not called
    // again.
    void AddListener(const char* name, Listener function, KZLogLevel level = KZLogLevel::Info);
    void RemoveListener(const char* name);

    // Moves out the lines kept for the screen.
    void TakeQueuedLines(KZArray<KZLogLine>* out);

    // Since the log was made.
    f64 GetSeconds() const;
    // The number of this line, for its prefix.
    u32 CountLine() { return ++mLineCount; }
    // The number in the log file's name, 0 without a file.
    u32 GetLogFileNumber() const { return mFileNumber; }

private:
    struct ListenerEntry {
        KZString mName;
        Listener mFunction;
        KZLogLevel mLevel;
        bool mIsRunning = false;
    };

    KZLog();
    ~KZLog();
    void ReadLevels();
    void OpenFile();

    std::chrono::steady_clock::time_point mStart;
    KZLogLevel mLevel = KZLogLevel::Info;
    KZLogLevel mCategoryLevels[cLogCategoryCount];
    KZArray<KZLogLevel> mMessageLevels;
    KZMap<KZString, KZLogLevel> mListenerLevels; // as loglevels.xml has them
    std::atomic<u32> mLineCount = 0;
    std::FILE* mpFile = nullptr;
    u32 mFileNumber = 0;

    KZCriticalSection mLock{"KZLog"};
    KZList<ListenerEntry> mListeners;
    KZCriticalSection mQueueLock{"KZLogQueue"};
    KZDeque<KZLogLine> mQueue;
};

// Null before InitializeGlobalLog and after ShutdownGlobalLog.
extern KZLog* gpLog;
