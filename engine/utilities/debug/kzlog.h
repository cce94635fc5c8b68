#pragma once

// The program's log. It is thread-safe, and a line that is filtered out by its level costs a few nanoseconds.
//     KZLogPrintf(KZLogCategory::Jobs, KZLogLevel::Warning, "%u jobs were dropped", count);
// Lines go to listeners: a queue of the latest 1000 for the screen, standard error, a file in logs/, and any added
// with AddListener. Each has its own level, and the file "loglevels.xml" in the working directory sets all levels. Of
// many lines that differ only in their numbers, the first three listeners get some, and then a count of the others.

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

    // These create and destroy gpLog and its listeners.
    static void InitializeGlobalLog();
    static void ShutdownGlobalLog();

    // Returns true while the calling thread is inside the log or one of its listeners.
    static bool IsLogging();

    bool ShouldLog(KZLogCategory category, KZLogLevel level) const {
        return level <= mLevel && level <= mCategoryLevels[static_cast<u32>(category)];
    }
    bool ShouldLogMessage(MessageType type, KZLogLevel level) const;

    // Passes a formatted line to every listener whose level allows it.
    void Output(KZLogCategory category, KZLogLevel level, const char* text);

    // Listeners run on any thread with the log's lock held, so never log while holding a lock that a listener
    // takes. A listener does not receive the lines that it logs itself, and is never called after its
    // removal.
    void AddListener(const char* name, Listener function, KZLogLevel level = KZLogLevel::Info);
    void RemoveListener(const char* name);

    // Takes the lines that are queued for the screen.
    void TakeQueuedLines(KZArray<KZLogLine>* out);

    // Returns the seconds since the log was created.
    f64 GetSeconds() const;
    // Returns the next line number, for the line's prefix.
    u32 CountLine() { return ++mLineCount; }
    // Returns the number in the log file's name, or 0 if there is no file.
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
    KZMap<KZString, KZLogLevel> mListenerLevels; // as read from loglevels.xml
    std::atomic<u32> mLineCount = 0;
    std::FILE* mpFile = nullptr;
    u32 mFileNumber = 0;

    KZCriticalSection mLock{"KZLog"};
    KZList<ListenerEntry> mListeners;
    KZCriticalSection mQueueLock{"KZLogQueue"};
    KZDeque<KZLogLine> mQueue;
};

// This is null before InitializeGlobalLog and after ShutdownGlobalLog.
extern KZLog* gpLog;
