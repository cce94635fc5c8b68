/*
 * Filters, formats and distributes log lines. KZLogPrintf drops a line by its level, formats it on
 * the caller's stack and passes it to Output, which calls the listeners one after another under
 * the log's lock. Output also asks the shared repeat counter whether the line is one of too many
 * alike, which matters only to the log's own three listeners. The constructor reads the configured
 * levels before it adds those listeners. The screen's queue has a lock of its own, so taking its
 * lines does not wait for the other listeners.
 */
#include "engine/utilities/debug/kzlog.h"

#include "engine/fileio/kzfile.h"
#include "engine/fileio/xmlparser/kzxmlparser.h"
#include "engine/messages/kzmessagetypes.h"
#include "engine/utilities/debug/kzloglimit.h"
#include "engine/utilities/debug/kzlogrepeats.h"

#include <algorithm>
#include <cstdarg>
#include <fstream>
#include <utility>

KZLog* gpLog = nullptr;

namespace {

constexpr u32 cMostQueuedLines = 1000;
constexpr u32 cLineBufferSize = 4096;

// The category's value is the index, so the order must be that of KZLogCategory. A name too few
// would leave a null pointer at the end. ReadLevels looks up the names in loglevels.xml here.
const char* const cCategoryNames[cLogCategoryCount] = {"General",
                                                       "Audio",
                                                       "FileLoader",
                                                       "UnitTests",
                                                       "Allocator",
                                                       "CallStack",
                                                       "Particle",
                                                       "Network",
                                                       "UI",
                                                       "Graphics",
                                                       "ArtError",
                                                       "DebugChannel",
                                                       "AssetLoading",
                                                       "Thread",
                                                       "Jobs",
                                                       "Object",
                                                       "WorldMachine",
                                                       "FileIO",
                                                       "Input",
                                                       "InputRecorder",
                                                       "Online",
                                                       "Physics",
                                                       "Scripting",
                                                       "Animation",
                                                       "Message",
                                                       "PackFiles",
                                                       "Aura",
                                                       "Achievement",
                                                       "Terrain",
                                                       "Stats",
                                                       "System",
                                                       "StateMachines",
                                                       "World",
                                                       "AI",
                                                       "BlockContent",
                                                       "MissionSystem",
                                                       "TowerSystem",
                                                       "MobSystem",
                                                       "PowerCoreSystem",
                                                       "Road",
                                                       "Behavior",
                                                       "EventsSystem",
                                                       "GameWorldMode",
                                                       "GameplayMode",
                                                       "EditorMode",
                                                       "LauncherMode",
                                                       "ItemSystem",
                                                       "PathSystem",
                                                       "User"};

// An index found here is used for mMessageLevels, which ShouldLogMessage indexes by type, so the
// order must match MessageType.
const char* const cMessageNames[] = {
#define KZ_MESSAGE(name, ...) #name,
#include "engine/messages/kzmessagetypes.inc"
};

// The index is the value of the KZLogLevel. Levels start at 1, so the first entry is only a
// filler.
const char* const cLevelNames[] = {"", "error", "warning", "info", "verbose"};

// This is per thread, so one thread's logging does not make IsLogging true on another.
thread_local bool tIsLogging = false;

// The log's own listeners get only the first of many lines that are alike, and then their number.
constexpr const char *cScreen = "Screen", *cDebugger = "Debugger", *cFile = "File";
KZLogRepeats sRepeats; // guarded by the log's lock

bool SkipsRepeats(const KZString& listenerName) {
    return listenerName == cScreen || listenerName == cDebugger || listenerName == cFile;
}

void WriteToDebugger(const char* text) {
    std::fprintf(stderr, "%s\n", text);
}

// Accepts a name or a number, such as "warning" or "2". Any other text leaves the level unchanged.
void ReadLevel(const KZString& text, KZLogLevel* level) {
    for (u32 i = 1; i < std::size(cLevelNames); ++i) {
        if (text == KZFormat("%u", i) || KZStrCmp(text.GetUtf8Ptr(), cLevelNames[i], true) == 0)
            *level = static_cast<KZLogLevel>(i);
    }
}

// Returns Count if the name is not found, so callers must compare the result with the array's size
// before using it as an index.
template <std::size_t Count>
u32 FindName(const char* const (&names)[Count], const KZString& name) {
    return static_cast<u32>(std::find(names, names + Count, name) - names);
}

} // namespace

const char* KZGetLogCategoryName(KZLogCategory category) {
    return cCategoryNames[static_cast<u32>(category)];
}

void KZLogPrintf(KZLogCategory category, KZLogLevel level, const char* format, ...) {
    KZLog* log = gpLog;
    // A higher value means more detail: with the level at Info (3), a Verbose line (4) stops here.
    // This comes before any formatting, which keeps filtered lines cheap.
    if (log ? !log->ShouldLog(category, level) : level > gLogLevelWithoutLog)
        return;
    // Longer text is cut off. The prefix and the terminating zero count towards the size.
    char text[cLineBufferSize];
    int prefix = 0;
    // The prefix looks like "12.500000[7]: Jobs: ". The number is taken before Output locks, so
    // lines from several threads can reach the listeners out of numerical order.
    if (log)
        prefix = std::snprintf(text, sizeof text, "%f[%u]: %s: ", log->GetSeconds(), log->CountLine(),
                               cCategoryNames[static_cast<u32>(category)]);
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text + prefix, sizeof text - static_cast<std::size_t>(prefix), format, arguments);
    va_end(arguments);
    if (log)
        log->Output(category, level, text);
    else
        WriteToDebugger(text);
}

void KZLog::InitializeGlobalLog() {
    // The pointer is set only after the constructor has finished, so anything logged during
    // construction goes to standard error.
    if (!gpLog)
        gpLog = new KZLog;
}

void KZLog::ShutdownGlobalLog() {
    // The pointer becomes null before the destructor runs, so that a line logged meanwhile does
    // not enter a log that is being destroyed. A second call deletes null, which does nothing.
    delete std::exchange(gpLog, nullptr);
}

KZLog::KZLog()
    : mStart(std::chrono::steady_clock::now()), mMessageLevels(cNumMessageTypes, KZLogLevel::Info) {
    std::fill(std::begin(mCategoryLevels), std::end(mCategoryLevels), KZLogLevel::Info);
    // This must come before AddListener, which looks up a listener's configured level only once,
    // when it is added.
    ReadLevels();
    AddListener(cScreen, [this](KZLogCategory category, KZLogLevel level, const char* text) {
        KZScopedLock lock(mQueueLock);
        // The oldest line makes room, so the queue stays bounded even if nobody takes its lines.
        if (mQueue.size() == cMostQueuedLines)
            mQueue.pop_front();
        mQueue.push_back({text, category, level});
    });
    AddListener(cDebugger, [](KZLogCategory, KZLogLevel, const char* text) { WriteToDebugger(text); });
    OpenFile();
}

KZLog::~KZLog() {
    // The counter outlives the log, so it is emptied even without a file. Otherwise a later log,
    // whose time starts again at 0, would inherit old counts. The summaries go straight to the
    // file and reach no other listener.
    const KZArray<KZLogLine> summaries = sRepeats.TakeSummaries(GetSeconds(), true);
    if (!mpFile)
        return;
    for (const KZLogLine& line : summaries)
        std::fprintf(mpFile, "%s\n", line.mText.GetUtf8Ptr());
    std::fclose(mpFile);
}

void KZLog::ReadLevels() {
    std::ifstream file(KZFile::GetNativeName("loglevels.xml"));
    if (!file)
        return;
    const std::string content{std::istreambuf_iterator<char>(file), {}};
    KZXmlDomLoader document;
    KZXmlParser parser;
    parser.SetCallback(&document);
    parser.Parse(content.data(), static_cast<u32>(content.size()));
    for (const KZString& error : document.GetErrors())
        WriteToDebugger(KZFormat("loglevels.xml: %s", error.GetUtf8Ptr()).GetUtf8Ptr());
    for (const KZXmlNode& root : document.GetNodes()) {
        // This level caps the others: a listener set to verbose still gets no verbose lines while
        // the root's level is info.
        ReadLevel(root.GetAttribute("level"), &mLevel);
        for (const KZXmlNode& node : root.mChildren) {
            const KZString& name = node.GetAttribute("name");
            const KZString& level = node.GetAttribute("level");
            // A listener that is named here with an unreadable level gets Info, whatever level
            // AddListener is given.
            if (node.mName == "Listener")
                ReadLevel(level, &mListenerLevels.try_emplace(name, KZLogLevel::Info).first->second);
            const u32 category = FindName(cCategoryNames, name);
            if (node.mName == "Category" && category < std::size(cCategoryNames))
                ReadLevel(level, &mCategoryLevels[category]);
            const u32 message = FindName(cMessageNames, name);
            if (node.mName == "Message" && message < std::size(cMessageNames))
                ReadLevel(level, &mMessageLevels[message]);
        }
    }
}

void KZLog::OpenFile() {
    KZFile::CreateDirectories("logs");
    const KZFileName name = KZFile::MakeUniqueFileName("logs\\log.txt", &mFileNumber);
    mpFile = std::fopen(KZFile::GetNativeName(name).c_str(), "w");
    // Without a file no listener is added, so the one below can rely on mpFile.
    if (!mpFile) {
        mFileNumber = 0;
        return;
    }
    AddListener(cFile, [this](KZLogCategory, KZLogLevel, const char* text) {
        std::fprintf(mpFile, "%s\n", text);
        // Flushing each line hands it to the system, so it survives a crash of the program.
        std::fflush(mpFile);
    });
}

bool KZLog::IsLogging() {
    return tIsLogging;
}

bool KZLog::ShouldLogMessage(MessageType type, KZLogLevel level) const {
    // All three levels must allow the line: the log's, the Message category's and the message's
    // own.
    return ShouldLog(KZLogCategory::Message, level) && level <= mMessageLevels[static_cast<u32>(type)];
}

void KZLog::Output(KZLogCategory category, KZLogLevel level, const char* text) {
    KZScopedLock lock(mLock);
    const bool wasLogging = std::exchange(tIsLogging, true);
    const f64 now = GetSeconds();
    // Periods that are over must be removed before Pass counts this line, so that the line can
    // start a new period instead of being left out with the old one.
    const KZArray<KZLogLine> summaries = sRepeats.TakeSummaries(now);
    // Verbose lines are not counted and so are never left out.
    const bool isRepeat = level < KZLogLevel::Verbose && !sRepeats.Pass(category, level, text, now);
    for (ListenerEntry& listener : mListeners) {
        // The listener is further up this thread's call stack and has logged something itself.
        // Calling it again could recurse without end, but the other listeners still get the line.
        if (listener.mIsRunning)
            continue;
        listener.mIsRunning = true;
        const bool skipsRepeats = SkipsRepeats(listener.mName);
        for (const KZLogLine& line : summaries) {
            if (skipsRepeats && line.mLevel <= listener.mLevel)
                listener.mFunction(line.mCategory, line.mLevel, line.mText.GetUtf8Ptr());
        }
        // Listeners under other names get every repeat that their level allows, and no summaries.
        // The category's level is not checked here, so callers of Output must use ShouldLog first.
        if (level <= listener.mLevel && !(skipsRepeats && isRepeat))
            listener.mFunction(category, level, text);
        listener.mIsRunning = false;
    }
    tIsLogging = wasLogging;
}

void KZLog::AddListener(const char* name, Listener function, KZLogLevel level) {
    KZScopedLock lock(mLock);
    const auto configured = mListenerLevels.find(name);
    // The configured level overrides the argument.
    if (configured != mListenerLevels.end())
        level = configured->second;
    mListeners.push_back({name, std::move(function), level});
}

void KZLog::RemoveListener(const char* name) {
    // Waits until an Output on another thread has finished with its listeners. All entries with
    // this name are removed.
    KZScopedLock lock(mLock);
    mListeners.remove_if([name](const ListenerEntry& listener) { return listener.mName == name; });
}

void KZLog::TakeQueuedLines(KZArray<KZLogLine>* out) {
    KZScopedLock lock(mQueueLock);
    // Appends to what the caller already has, oldest line first.
    std::move(mQueue.begin(), mQueue.end(), std::back_inserter(*out));
    mQueue.clear();
}

f64 KZLog::GetSeconds() const {
    return std::chrono::duration<f64>(std::chrono::steady_clock::now() - mStart).count();
}
