// Gives access to the debug channel from a shell: it sends commands to the running game, prints the answers, and can
// serve assets to the game. It is also the level editor's tool (docs/editor.md).

#include "tools/kzdebug/client.h"

#include "engine/fileio/kzfilename.h"
#include "game/editormode/editormode.h"
#include "tools/kzassets/record.h"

#include <algorithm>
#include <charconv>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <vector>

#include <poll.h>
#include <unistd.h>

namespace {

using Clock = std::chrono::steady_clock;
using Kind = KZDebugChannel::Kind;

constexpr const char* cUsage =
    "kzdebug [OPTION...] [COMMAND...]   sends commands to the running game and prints what it answers\n"
    "\n"
    "  kzdebug 'cheat 1' 'cheat 11'\n"
    "  kzdebug --data replies < commands.txt\n"
    "\n"
    "Each argument is a command. Without any, they are read from standard input, one a line. A last word\n"
    "@FILE sends the bytes of that file along, and @FILE.json the record that it describes. Records in\n"
    "answers are printed in that same form. The game always understands\n"
    "\n"
    "  cheat CODE                           activates a cheat: 1 shows the frame rate,\n"
    "                                       and 11 protects the cores\n"
    "  setcameraposition X Y Z              stores where the camera should go, which has no effect\n"
    "  assetchanged ASSET TIME              loads the asset again (kzassets build --reload does it)\n"
    "  serializemember ASSET MEMBER @FILE   changes one member of a loaded record to its stored form\n"
    "\n"
    "and each of its modes has commands of its own. The options:\n"
    "\n"
    "  --commands       lists the commands of the modes, and ends\n"
    "  --host NAME      the machine of the game; another machine or account than its own needs a game\n"
    "                   with -dev 2\n"
    "  --port NUMBER    the game's -debugport, 4000 unless it is given\n"
    "  --time SECONDS   how long to wait for the game and for each answer; without it 10, but a game\n"
    "                   that is busy or shows a message box gets all the time it needs\n"
    "  --log            prints the game's log too\n"
    "  --until TEXT     stays until an answer or a line of the log holds the text\n"
    "  --data FOLDER    keeps the records in answers as files there (1.json, 2.json, ...)\n"
    "  --assets FOLDER  serves the compiled assets there to a game with -assetsfromamp until the game ends\n"
    "\n"
    "The status is 0 if the game has run all commands, 1 if it refused one or raised an assertion "
    "meanwhile,\n"
    "2 for wrong options, and 3 if there is no game, no answer in time, or no such file.\n";

constexpr const char* cOtherCommands =
    "\nGameplayMode:\n"
    "  switchtoeditormode PATH\n"
    "\nAssetViewMode:\n"
    "  assetviewmode particleeditorstate AXES,REPEAT,MOUSE,EFFECT\n"
    "  assetviewmode playeffect NAME\n"
    "  assetviewmode stopeffect\n"
    "  assetviewmode restarteffect\n"
    "  assetviewmode scaleeffect SCALE\n"
    "  assetviewmode repeatparticleeffect true|false\n"
    "  assetviewmode loadmodel ASSET\n"
    "  assetviewmode hidemodel\n"
    "  assetviewmode setdisplayaxes true|false\n"
    "  assetviewmode setcamerarotation THETA PHI\n"
    "  assetviewmode setcameradistance DISTANCE\n"
    "  assetviewmode mouseenabled true|false\n"
    "  assetviewmode setskybox TEXTURE\n"
    "  assetviewmode setreflectionmap TEXTURE\n"
    "  assetviewmode setlut TEXTURE\n";

// A reply can come some frames after its command. The session ends after this many frames without one.
constexpr u32 cQuietFrames = 3;

enum Status { Good = 0, Refused = 1, Misused = 2, Failed = 3 };

struct Options {
    std::string mHost = "127.0.0.1";
    u16 mPort = 4000;
    std::chrono::milliseconds mLimit = std::chrono::seconds(10);
    bool mIsLimitGiven = false;
    bool mPrintsLog = false;
    bool mListsCommands = false;
    std::string mUntil;
    std::string mDataFolder;
    std::string mAssetFolder;
    std::vector<std::string> mCommands;

    bool ReadsInput() const { return mCommands.empty() && mUntil.empty() && mAssetFolder.empty(); }
    bool StaysToTheEnd() const { return !mAssetFolder.empty() && mUntil.empty(); }
};

volatile std::sig_atomic_t sIsInterrupted = 0;

// Returns 0 for what is no port.
u16 ParsePort(const std::string& text) {
    u16 port = 0;
    const char* end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, port);
    return result.ec == std::errc() && result.ptr == end ? port : 0;
}

bool ReadOptions(int argc, char** argv, Options* options) {
    for (int i = 1; i < argc; ++i) {
        const std::string name = argv[i];
        if (name.rfind("--", 0) != 0) {
            options->mCommands.push_back(name);
            continue;
        }
        if (name == "--log" || name == "--commands") {
            (name == "--log" ? options->mPrintsLog : options->mListsCommands) = true;
            continue;
        }
        if (++i == argc)
            return false;
        const std::string value = argv[i];
        options->mIsLimitGiven |= name == "--time";
        if (name == "--host")
            options->mHost = value;
        else if (name == "--port")
            options->mPort = ParsePort(value);
        else if (name == "--time")
            options->mLimit = std::chrono::milliseconds(static_cast<int>(std::atof(argv[i]) * 1000));
        else if (name == "--until")
            options->mUntil = value;
        else if (name == "--data")
            options->mDataFolder = value;
        else if (name == "--assets")
            options->mAssetFolder = value;
        else
            return false;
    }
    return options->mPort != 0 && options->mLimit.count() > 0;
}

bool ReadFile(const std::string& name, std::string* bytes) {
    std::ifstream file(name, std::ios::binary);
    if (!file || std::filesystem::is_directory(name)) {
        std::fprintf(stderr, "kzdebug: there is no file %s\n", name.c_str());
        return false;
    }
    bytes->assign(std::istreambuf_iterator<char>(file), {});
    return true;
}

// Turns a JSON file into the stored form of its record, and prints its mistakes.
bool ReadJsonRecord(const std::string& name, std::string* bytes) {
    JsonSource source;
    std::vector<std::string> errors;
    std::vector<AssetReference> references;
    KZSerializable* record = source.Read(name, &errors) ? ParseRecord(source, &errors, &references) : nullptr;
    for (const std::string& error : errors)
        std::fprintf(stderr, "%s\n", error.c_str());
    if (!record)
        return false;
    *bytes = WriteRecordFile(record);
    DestroySerializableObject(record);
    return true;
}

// Returns nothing for data that is no record.
std::string ToJson(const DebugReply& reply) {
    KZSerializable* record = ReadRecordFile(reply.mText, reply.mData);
    const std::string json = record ? PrintRecord(record) : std::string();
    DestroySerializableObject(record);
    return json;
}

void ListCommands() {
    std::puts("EditorMode (a parameter with ? may be left out):");
    for (const KZString& usage : GetEditorCommandUsages())
        std::printf("  %s\n", usage.GetUtf8Ptr());
    std::fputs(cOtherCommands, stdout);
}

class Session {
public:
    explicit Session(const Options& options) : mOptions(options) {}
    Status Run();

private:
    bool Connect();
    void Expect() { mDeadline = Clock::now() + mOptions.mLimit; }
    void SendCommand(const std::string& command);
    void SendInput();
    void SendAsset(const std::string& name);
    void Handle(const DebugReply& reply);
    void Print(const DebugReply& reply);
    bool HasText() const { return mOptions.mUntil.empty() || mHasSeenText; }
    bool IsDone() const;
    bool HasTimedOut();
    Status Fail(const char* text) const;

    const Options& mOptions;
    DebugClient mClient;
    std::string mInput; // the line that is not complete yet
    bool mHasMoreInput = false;
    bool mIsEnded = false;     // all commands have run
    bool mHasSeenText = false; // the text of --until has arrived
    bool mHasWarned = false;   // that the game is busy or blocked
    u32 mNumQuietFrames = 0;
    u32 mNumDataFiles = 0;
    Clock::time_point mDeadline;
    Status mStatus = Good;
};

Status Session::Fail(const char* text) const {
    std::fprintf(stderr, "kzdebug: %s %s:%u\n", text, mOptions.mHost.c_str(), mOptions.mPort);
    return Failed;
}

bool Session::Connect() {
    const Clock::time_point begin = Clock::now();
    const auto connect = [this](std::chrono::milliseconds startLimit) {
        return mClient.Connect(mOptions.mHost, mOptions.mPort, startLimit, mOptions.mLimit);
    };
    if (connect(std::chrono::milliseconds(0)))
        return true;
    if (Clock::now() - begin >= mOptions.mLimit)
        return false;
    Fail("waiting for a game at");
    return connect(mOptions.mLimit);
}

Status Session::Run() {
    if (!Connect())
        return Fail("no game answers at");
    // From now on, the game must be told when this program ends.
    for (const int signal : {SIGINT, SIGTERM, SIGPIPE})
        std::signal(signal, [](int) { sIsInterrupted = 1; });
    if (mOptions.ReadsInput() && isatty(STDIN_FILENO))
        std::fputs("Commands for the game, one a line; Ctrl-D ends. kzdebug --help tells more.\n", stderr);
    for (const std::string& command : mOptions.mCommands)
        SendCommand(command);
    mHasMoreInput = mOptions.ReadsInput();
    if (!mHasMoreInput)
        mClient.SendEnd();
    Expect();
    while (!IsDone()) {
        if (mHasMoreInput)
            SendInput();
        if (const std::optional<DebugReply> reply = mClient.Receive(std::chrono::milliseconds(10)))
            Handle(*reply);
        if (sIsInterrupted)
            return Failed;
        if (!mClient.IsConnected())
            return mIsEnded && HasText() ? mStatus : Fail("the game has gone, or refuses this account, at");
        if (!mHasMoreInput && !mOptions.StaysToTheEnd() && HasTimedOut())
            return Fail(mIsEnded ? "the text has not come from" : "no answer in time from");
    }
    return mStatus;
}

bool Session::IsDone() const {
    return mNumQuietFrames > cQuietFrames && !mOptions.StaysToTheEnd() && HasText();
}

bool Session::HasTimedOut() {
    if (Clock::now() <= mDeadline)
        return false;
    if (mOptions.mIsLimitGiven || mNumQuietFrames > cQuietFrames)
        return true;
    if (!std::exchange(mHasWarned, true))
        std::fputs("kzdebug: the game is busy or shows a message box; Ctrl-C stops waiting\n", stderr);
    return false;
}

void Session::SendCommand(const std::string& command) {
    std::string line = command;
    std::string payload;
    const size_t at = line.rfind(" @");
    if (at != std::string::npos && line.find(' ', at + 1) == std::string::npos) {
        const std::string name = line.substr(at + 2);
        if (!(name.ends_with(".json") ? ReadJsonRecord(name, &payload) : ReadFile(name, &payload))) {
            mStatus = Failed;
            return;
        }
        line.resize(at);
    }
    if (!mClient.Send(line, payload))
        mStatus = Failed;
    Expect();
}

void Session::SendInput() {
    pollfd input = {STDIN_FILENO, POLLIN, 0};
    if (poll(&input, 1, 0) <= 0)
        return;
    char buffer[4096];
    const ssize_t count = read(STDIN_FILENO, buffer, sizeof buffer);
    mHasMoreInput = count > 0;
    mInput.append(buffer, static_cast<size_t>(std::max<ssize_t>(count, 0)));
    if (!mHasMoreInput && !mInput.empty())
        mInput += '\n';
    for (size_t end; (end = mInput.find('\n')) != std::string::npos; mInput.erase(0, end + 1)) {
        if (end > 0)
            SendCommand(mInput.substr(0, end));
    }
    if (!mHasMoreInput) {
        mClient.SendEnd();
        Expect();
    }
}

// The game chooses the names, so only files below the folder are sent. For a missing file the game gets an empty one,
// which it rejects, and goes on.
void Session::SendAsset(const std::string& name) {
    std::string path = name + "bin";
    std::replace(path.begin(), path.end(), '\\', '/');
    std::string bytes;
    if (!KZFileName(name.c_str()).IsSafeRelative() || !ReadFile(mOptions.mAssetFolder + "/" + path, &bytes))
        mStatus = Failed;
    mClient.Send("assetfile " + name, bytes);
    Expect();
}

void Session::Handle(const DebugReply& reply) {
    if (DebugClient::IsEnd(reply)) {
        // The game answers this at the end of a frame, so asking again counts frames.
        mIsEnded = true;
        if (++mNumQuietFrames <= cQuietFrames) {
            mClient.SendEnd();
            Expect();
        }
        return;
    }
    const std::string& text = reply.mKind == Kind::Log ? reply.mData : reply.mText;
    if (!mOptions.mUntil.empty() && text.find(mOptions.mUntil) != std::string::npos)
        mHasSeenText = true;

    constexpr std::string_view cRequest = "requestasset ";
    if (reply.mKind == Kind::AssetRequest) {
        if (!mOptions.mAssetFolder.empty() && text.rfind(cRequest, 0) == 0)
            SendAsset(text.substr(cRequest.size()));
        return;
    }
    if (reply.mKind != Kind::Log) {
        if (mNumQuietFrames <= cQuietFrames)
            mNumQuietFrames = 0;
        if (text.rfind("ERROR", 0) == 0 || text.rfind("WARNING", 0) == 0)
            mStatus = std::max(mStatus, Refused);
        Print(reply);
        return;
    }
    // The game refuses a command by raising an assertion.
    const bool isAssertion = !mIsEnded && text.find("ASSERT: ") != std::string::npos;
    if (isAssertion)
        mStatus = std::max(mStatus, Refused);
    if (mOptions.mPrintsLog)
        std::puts(text.c_str());
    else if (isAssertion)
        std::fprintf(stderr, "%s\n", text.c_str());
    if (isAssertion && text.find("got an unrecognized command") != std::string::npos)
        std::fputs(
            "kzdebug: the game's present mode has no such command; --commands lists those of each mode\n",
            stderr);
}

void Session::Print(const DebugReply& reply) {
    std::fputs(reply.mText.c_str(), stdout);
    const std::string json = reply.mData.empty() ? std::string() : ToJson(reply);
    if (!json.empty() && mOptions.mDataFolder.empty()) {
        std::printf("\n%s", json.c_str());
        return;
    }
    if (!reply.mData.empty() && mOptions.mDataFolder.empty()) {
        std::printf(" (%zu bytes)", reply.mData.size());
    } else if (!reply.mData.empty()) {
        const std::string name =
            mOptions.mDataFolder + "/" + std::to_string(++mNumDataFiles) + (json.empty() ? "" : ".json");
        std::error_code ignored; // Writing the file fails then.
        std::filesystem::create_directories(mOptions.mDataFolder, ignored);
        if (!(std::ofstream(name, std::ios::binary) << (json.empty() ? reply.mData : json) << std::flush)) {
            std::fprintf(stderr, "kzdebug: %s cannot be written\n", name.c_str());
            mStatus = Failed;
        }
        std::printf(" %s", name.c_str());
    }
    std::puts("");
}

} // namespace

int main(int argc, char** argv) {
    Options options;
    if (!ReadOptions(argc, argv, &options)) {
        std::fputs(cUsage, stderr);
        return Misused;
    }
    if (options.mListsCommands) {
        ListCommands();
        return Good;
    }
    StartRecords();
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    return Session(options).Run();
}
