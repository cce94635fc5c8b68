/*
 * Connects the running program with tools over the network: log lines and asset requests go out,
 * commands come in. Outgoing data is queued as frames, which SendQueued takes and sends to each
 * live connection. OnNetEvent turns packets into commands, which wait until Update or EndFrame
 * runs them in the order of arrival. A requested asset stays in mRequestedAssets until a tool
 * brings its file or a quit cancels it. mLock guards the frames, the requested assets and the
 * asset times.
 */
#include "engine/utilities/debug/kzdebugchannel.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/kzframejob.h"
#include "engine/core/kzgamecamera.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzplaceholders.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/networking/kznetworkmanager.h"
#include "engine/utilities/debug/kzcheatmanager.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <algorithm>
#include <charconv>
#include <cstring>

KZDebugChannel* gpDebugChannel = nullptr;

namespace {

constexpr u32 cMostTools = 5;
constexpr const char* cListenerName = "DebugChannel";

// A tool that has so much to take gets no log lines until it has caught up.
constexpr u32 cMostWaitingPackets = 2000;

// What the sending itself logs is not sent, or one failure would bring the next.
thread_local bool tIsSending = false;

// Null while another mode runs.
KZApplicationMode* GetAssetViewMode() {
    KZApplicationMode* mode = gpGameManager->GetCurrentMode();
    return mode == gpGameManager->GetMode(KZApplicationModeId::AssetView) ? mode : nullptr;
}

// The text behind so many words and the blank after them.
KZString GetTextBehind(const KZString& line, u32 numWords) {
    const std::string_view text = line.GetView();
    size_t position = 0;
    for (u32 i = 0; i < numWords; ++i) {
        // Clamping to the size turns a failed search into the end of the text, so too few words
        // give an empty result. For "assetviewmode open foo bar" and two words, the position goes
        // to 13, then 18, and the text from 19 is "foo bar". Only one blank is dropped, so further
        // ones stay in the result.
        position = std::min(text.find_first_not_of(' ', position), text.size());
        position = std::min(text.find(' ', position), text.size());
    }
    return KZString(text.substr(std::min(position + 1, text.size())));
}

// Leaves the member as it was when the bytes are not its stored form.
bool ReplaceMember(KZSerializable* object, const KZString& name, const u8* data, u32 size,
                   KZSerializeContext* context) {
    KZStream previous, source;
    previous.OpenGrowingBuffer();
    // Stores the present value first, so that a failed read can be undone. Failing here leaves the
    // object untouched, as nothing has been read into it yet.
    if (!object->SerializeMemberByName(context, name, &previous, true))
        return false;
    context->Reset();
    source.AttachBuffer(data, size);
    // A read can succeed and still not fit the member. A skipped block or bytes left over count as
    // failure too.
    if (object->SerializeMemberByName(context, name, &source, false) && !context->mSkippedBlock &&
        source.GetBytesLeft() == 0)
        return context->PostSerialize(false);
    context->Reset();
    // The failed read may have changed part of the member, so the stored value is read back. Its
    // size is the position that the writing reached.
    source.AttachBuffer(previous.GetBuffer(), previous.GetPosition());
    object->SerializeMemberByName(context, name, &source, false);
    context->PostSerialize(false);
    return false;
}

} // namespace

// The connection.

void KZDebugChannel::Initialize() {
    const u16 port = static_cast<u16>(gpCommandLineArgs->GetInt(KZOption::DebugPort));
    const bool isLocalOnly = gpCommandLineArgs->GetInt(KZOption::Dev) < 1;
    gpNetworkManager->CreateServerHost(KZNetworkHostProvider::ENet, this, port, cMostTools, 0, 0,
                                       isLocalOnly);
    // Without a host there is nobody to send to, so no listener is added.
    if (!GetHost() || !gpLog)
        return;
    // The listener only queues the line, and SendQueued sends it later. Category 2 and level 1
    // give the name "log 2 1", and the payload is the text without its ending zero. Lines logged
    // while no tool is connected are not kept for later.
    gpLog->AddListener(cListenerName, [this](KZLogCategory category, KZLogLevel level, const char* text) {
        if (mHasConnections && !tIsSending)
            Queue(Kind::Log, KZFormat("log %d %d", static_cast<int>(category), static_cast<int>(level)), text,
                  static_cast<u32>(std::strlen(text)));
    });
}

void KZDebugChannel::Close() {
    // The listener holds a pointer to this object, so it must not outlive the channel.
    if (gpLog)
        gpLog->RemoveListener(cListenerName);
    gpNetworkManager->RemoveMonitor(this);
}

void KZDebugChannel::OnConnect(const KZNetworkEvent& event) {
    mConnections.push_back(event.mConnection);
    mHasConnections = true;
    KZArray<KZSafePtr<KZAsset>> assets;
    {
        // RequestAsset takes this lock itself and puts the asset back on the list, so the list is
        // moved out first and walked without the lock. All outstanding requests are sent again,
        // including those made before any tool was connected.
        KZScopedLock lock(mLock);
        assets.swap(mRequestedAssets);
    }
    for (const KZSafePtr<KZAsset>& asset : assets) {
        if (asset)
            RequestAsset(asset);
    }
}

void KZDebugChannel::OnDisconnect(const KZNetworkEvent& /*event*/) {
    // The event is not consulted. The entries whose safe pointer has become null are the ones that
    // go.
    std::erase_if(mConnections, [](const auto& connection) { return !connection; });
    mHasConnections = !mConnections.empty();
}

// A packet is a u16 length, a command line of that many bytes, and the payload. With 20 bytes and
// a length of 8, the line takes bytes 2 to 9 and the payload is the 10 bytes from offset 10.
bool KZDebugChannel::OnNetEvent(KZNetworkEvent& event) {
    const u8* data = event.mPacket.GetData();
    const u32 size = event.mPacket.GetSize();
    u16 length = 0;
    Command command;
    if (event.mConnection && size >= sizeof length) {
        std::memcpy(&length, data, sizeof length);
        // The size is at least 2 here, so the subtraction cannot wrap. A length beyond the end of
        // the packet leaves the command without words.
        if (length <= size - sizeof length) {
            command.mLine.Assign(reinterpret_cast<const char*>(data) + sizeof length, length);
            command.mLine.Tokenize(" ", &command.mWords);
        }
    }
    // A queued command therefore has at least one word, and RunCommands and Run read the first
    // without a check.
    if (command.mWords.empty()) {
        KZLogPrintf(KZLogCategory::DebugChannel, KZLogLevel::Warning, "Dropped %u bytes that are no command.",
                    size);
        return true;
    }
    // This points into the packet's bytes, so the command also takes over the packet to keep them
    // until it has run.
    command.mPayload = data + sizeof length + length;
    command.mPayloadSize = size - static_cast<u32>(sizeof length) - length;
    command.mPacket = std::move(event.mPacket);
    command.mConnection = event.mConnection;
    mCommands.push_back(std::move(command));
    return true;
}

void KZDebugChannel::Update() {
    SendQueued();
    RunCommands(false);
}

void KZDebugChannel::EndFrame() {
    RunCommands(true);
    // Checked in each frame, so requests made after the quit began are cancelled as well.
    if (gpGameManager->IsQuitRequested())
        CancelAssetRequests();
    // Comes last, so that it also covers the replies to the commands above.
    if (GetHost())
        GetHost()->Flush();
}

// Sending.

bool KZDebugChannel::SendCommand(Kind kind, const KZString& name, const void* data, u32 size) {
    // The two u32 are the lengths that Queue puts before the name and the data. The sum is made in
    // 64 bits so that a size near the u32 limit cannot wrap and pass the test.
    if (!mHasConnections || u64{name.GetLength()} + size > cMostFrameBytes - 2 * sizeof(u32))
        return false;
    Queue(kind, name, data, size);
    // While no frame job is set, the frame just stays in the queue, and true means only that it
    // was accepted. Otherwise it is sent at once, together with all that was queued before it.
    return gFrameJob == KZFrameJob::None || SendQueued();
}

// A frame has two fields, each a u32 length in native byte order followed by its bytes. The name
// "log 2 1" with the text "hi" takes 4 + 7 + 4 + 2 = 17 bytes.
void KZDebugChannel::Queue(Kind kind, const KZString& name, const void* data, u32 size) {
    Frame frame{kind, {}};
    const auto append = [&frame](const void* bytes, u32 count) {
        const u8* length = reinterpret_cast<const u8*>(&count);
        frame.mBytes.insert(frame.mBytes.end(), length, length + sizeof count);
        const u8* first = static_cast<const u8*>(bytes);
        frame.mBytes.insert(frame.mBytes.end(), first, first + count);
    };
    append(name.GetUtf8Ptr(), name.GetLength());
    append(data, size);
    // The frame is already complete, so the lock is held only to add it.
    KZScopedLock lock(mLock);
    mFrames.push_back(std::move(frame));
}

// True when all tools get everything.
bool KZDebugChannel::SendQueued() {
    KZArray<Frame> frames;
    {
        KZScopedLock lock(mLock);
        // Taking the whole queue keeps the lock free during the sending, so other threads can go
        // on queueing. The frames are not put back afterwards.
        frames.swap(mFrames);
    }
    if (frames.empty())
        return true;
    bool ok = true;
    tIsSending = true;
    for (const KZSafePtr<KZNetworkConnection>& connection : mConnections) {
        if (!connection)
            continue;
        // Measured once for each connection, before this batch adds to the count. A slow tool
        // misses the log lines of the batch but still gets the frames of other kinds.
        const bool isSlow = connection->GetNumWaitingPackets() > cMostWaitingPackets;
        for (const Frame& frame : frames) {
            // The send stands before `ok` in the condition, so one failure does not keep the later
            // frames from being sent.
            if (!isSlow || frame.mKind != Kind::Log)
                ok = connection->SendReliable(static_cast<u8>(frame.mKind), frame.mBytes.data(),
                                              static_cast<u32>(frame.mBytes.size())) &&
                     ok;
        }
    }
    tIsSending = false;
    return ok;
}

void KZDebugChannel::Reply(const Command& command, const KZString& text) {
    SendQueued(); // what was logged so far comes first
    // The answer goes only to the tool that gave the command, not to all of them.
    if (command.mConnection)
        command.mConnection->SendReliableString(static_cast<u8>(Kind::Text), text);
}

// Commands.

const KZDebugChannel::KnownCommand KZDebugChannel::cKnownCommands[] = {
    {"particleeditorstate", 3, 3, false, &KZDebugChannel::RunParticleEditorState},
    {"particlesystem", 2, ~0u, false, &KZDebugChannel::RunParticleSystem},
    {"serializemember", 3, 3, true, &KZDebugChannel::RunSerializeMember},
    {"setcameraposition", 4, 4, false, &KZDebugChannel::RunSetCameraPosition},
    {"assetchanged", 3, 3, false, &KZDebugChannel::RunAssetChanged},
    {"assetadded", 2, 2, true, &KZDebugChannel::RunAssetAdded},
    {"assetfile", 2, 2, true, &KZDebugChannel::RunAssetFile},
    {"cheat", 2, 2, false, &KZDebugChannel::RunCheat},
};

// An entry in the table has the word, the least and most words with that word included, whether it
// waits for EndFrame, and the method to run. Null is no error here: Run then tries the asset
// viewer and the handlers.
const KZDebugChannel::KnownCommand* KZDebugChannel::FindKnownCommand(const KZString& word) {
    const KnownCommand* command =
        std::find_if(std::begin(cKnownCommands), std::end(cKnownCommands),
                     [&word](const KnownCommand& known) { return word == known.mWord; });
    return command != std::end(cKnownCommands) ? command : nullptr;
}

// Up to the first that belongs to the other job.
void KZDebugChannel::RunCommands(bool isInEndFrame) {
    while (!mCommands.empty()) {
        const KnownCommand* known = FindKnownCommand(mCommands.front().mWords[0]);
        // Stopping instead of skipping keeps the commands in order. If cheat, assetadded and cheat
        // are waiting, Update runs the first, EndFrame the second, and the next Update the third.
        // An unknown word counts as a command for Update.
        if ((known && known->mIsInEndFrame) != isInEndFrame)
            return;
        // Moved off the queue before it runs, so changes to the queue meanwhile do not touch it.
        const Command command = std::move(mCommands.front());
        mCommands.pop_front();
        Run(command);
    }
}

void KZDebugChannel::Run(const Command& command) {
    const char* line = command.mLine.GetUtf8Ptr();
    const u32 numWords = static_cast<u32>(command.mWords.size());
    if (const KnownCommand* known = FindKnownCommand(command.mWords[0])) {
        // The assertion passes on its condition, so a command with the wrong number of words is
        // reported and not run. The methods can then index the words that their entry guarantees.
        if (KZ_ASSERT(numWords >= known->mLeastWords && numWords <= known->mMostWords,
                      "Invalid parameters for %s command: %s", known->mWord, line))
            (this->*known->mRun)(command);
        return;
    }
    KZApplicationMode* viewer = GetAssetViewMode();
    // If the viewer is not the current mode, this word goes on to the handlers like any unknown
    // one.
    if (viewer && command.mWords[0] == "assetviewmode") {
        if (!KZ_ASSERT(numWords >= 2, "Invalid parameters for asset view mode command: %s", line))
            return;
        const KZString reply =
            viewer->HandleDebugCommand(command.mWords[1], GetTextBehind(command.mLine, 2), command.mWords);
        if (!reply.IsEmpty())
            Reply(command, reply);
        return;
    }
    // The handlers are asked in order, and the first that returns true ends the search, so later
    // ones do not see the command.
    const bool isHandled =
        std::any_of(mHandlers.begin(), mHandlers.end(), [&command](const CommandHandler& handler) {
            return handler(command.mWords, command.mPayload, command.mPayloadSize);
        });
    KZ_ASSERT(isHandled, "Debug Channel got an unrecognized command: %s", line);
}

void KZDebugChannel::RunParticleEditorState(const Command& command) {
    const KZArray<KZString>& words = command.mWords;
    // The viewer, if it is running, and the particle system both get the command. Unlike in
    // RunParticleSystem, no reply is sent.
    if (KZApplicationMode* viewer = GetAssetViewMode())
        viewer->HandleDebugCommand(words[0], words[1], words);
    gpParticleSystem->HandleRemoteCommand(words[0], words[1], words);
}

void KZDebugChannel::RunParticleSystem(const Command& command) {
    const KZArray<KZString>& words = command.mWords;
    // The table allows any number of words from two up, so the third may be absent and is then
    // passed as an empty string.
    Reply(command,
          gpParticleSystem->HandleRemoteCommand(words[1], words.size() > 2 ? words[2] : KZString(), words));
}

void KZDebugChannel::RunSerializeMember(const Command& command) {
    const KZString& file = command.mWords[1];
    const KZString& member = command.mWords[2];
    KZSerializedDataAsset* asset = nullptr;
    if (gpAssetManager->FindAssetId(file) == cNoRadId ||
        !gpAssetManager->GetLoadedAsset(file, &asset, false)) {
        Reply(command, KZFormat("WARNING: Unable to find file %s", file.GetUtf8Ptr()));
        return;
    }
    KZSerializeContext context(file);
    const bool ok =
        ReplaceMember(asset->GetObject(), member, command.mPayload, command.mPayloadSize, &context);
    // Needed after success and failure alike, since both hold the asset from GetLoadedAsset. The
    // early return above got none.
    gpAssetManager->ReleaseAsset(asset->GetRadId());
    Reply(command, KZFormat(ok ? "SUCCESS: Serialized member %s" : "ERROR: Failed to serialize member %s",
                            member.GetUtf8Ptr()));
}

void KZDebugChannel::RunSetCameraPosition(const Command& command) {
    const KZArray<KZString>& words = command.mWords;
    if (KZGameCamera* camera = gpGraphicsManager->GetScreenSegmentCamera(0))
        camera->MoveTo({words[1].ToFloat(), words[2].ToFloat(), words[3].ToFloat()});
}

void KZDebugChannel::RunCheat(const Command& command) {
    // The number is not checked here, because ToggleCheat ignores values that are not in its list.
    gpCheatManager->ToggleCheat(static_cast<KZCheat>(command.mWords[1].ToInt()));
}

// Assets.

void KZDebugChannel::RunAssetChanged(const Command& command) {
    const KZString& file = command.mWords[1];
    const std::string_view time = command.mWords[2];
    const u32 id = gpAssetManager->FindAssetId(file);
    // The time is stored before the reload is requested, so that GetAssetLastWriteTime already
    // gives the new one. If the text is no number, from_chars leaves the entry as it was, which is
    // 0 for a new one.
    if (id != cNoRadId) {
        KZScopedLock lock(mLock);
        std::from_chars(time.data(), time.data() + time.size(), mAssetTimes[id]);
    }
    KZLogPrintf(KZLogCategory::DebugChannel, KZLogLevel::Info,
                gpAssetManager->RequestReload(file) ? "Queued %s to be reloaded"
                                                    : "Failed to queue %s to be reloaded",
                file.GetUtf8Ptr());
}

// The payload is a u32 class hash, and a list of the assets that it depends on: u32 count, then name and u32
// class hash of each.
void KZDebugChannel::RunAssetAdded(const Command& command) {
    KZStream stream;
    stream.AttachBuffer(command.mPayload, command.mPayloadSize);
    u32 classHash = 0;
    u32 count = 0;
    bool ok = stream.ReadU32(&classHash) && stream.ReadU32(&count);
    KZArray<KZString> names;
    KZArray<u32> classHashes;
    // A count larger than the payload can fill ends the loop at the first failed read. The entry
    // begun by then is never used, as the assertion below fails.
    for (u32 i = 0; ok && i < count; ++i)
        ok = stream.ReadString(&names.emplace_back()) && stream.ReadU32(&classHashes.emplace_back());
    if (KZ_ASSERT(ok, "Invalid parameters for assetadded command: %s", command.mLine.GetUtf8Ptr()))
        gpAssetManager->UpdateRadEntry(command.mWords[1], classHash, names, classHashes, false, nullptr);
}

void KZDebugChannel::RequestAsset(KZAsset* asset) {
    {
        KZScopedLock lock(mLock);
        // Recorded before sending, so the request survives when no tool is connected, and
        // OnConnect sends it later. That is why the result of SendCommand is not needed.
        mRequestedAssets.push_back(asset);
    }
    const char* name = asset->GetFileName().GetUtf8Ptr();
    KZLogPrintf(KZLogCategory::DebugChannel, KZLogLevel::Info, "Requested %s over the debug channel", name);
    SendCommand(Kind::AssetRequest, KZFormat("requestasset %s", name));
}

void KZDebugChannel::RunAssetFile(const Command& command) {
    KZSafePtr<KZAsset> asset;
    {
        const u32 id = gpAssetManager->FindAssetId(command.mWords[1]);
        KZScopedLock lock(mLock);
        // Removes all entries of this asset, since OnConnect or repeated requests may have been at
        // work, and also those whose asset is gone. Without a match, `asset` stays null.
        std::erase_if(mRequestedAssets, [&](const KZSafePtr<KZAsset>& requested) {
            if (requested && requested->GetRadId() != id)
                return false;
            if (requested)
                asset = requested;
            return true;
        });
    }
    // The file may come after its request was cancelled or the asset has moved on. It is then
    // ignored, so that a load is not completed twice.
    if (!asset || asset->GetState() != KZAssetState::FileIO)
        return;
    KZStream* stream = KZStream::Create();
    if (command.mPayloadSize > 0 && stream->AllocateBuffer(command.mPayloadSize)) {
        stream->Write(command.mPayload, command.mPayloadSize);
        // Writing left the position at the end, and the reader has to start at the beginning.
        stream->SetPosition(0);
    }
    // Set before the completion is reported, so that the stream is in place for whatever follows
    // from it.
    asset->SetStream(stream);
    gpAssetManager->OnAssetFileIOComplete(asset, true);
}

// A program that is to end waits for its loads, and there may be no tool to bring these.
void KZDebugChannel::CancelAssetRequests() {
    KZArray<KZSafePtr<KZAsset>> assets;
    {
        KZScopedLock lock(mLock);
        // The list is emptied under the lock, but the loads are ended without it, so that code
        // reacting to them can call RequestAsset.
        assets.swap(mRequestedAssets);
    }
    for (const KZSafePtr<KZAsset>& asset : assets) {
        // An asset in another state is no longer waiting for its file and must not be reported as
        // failed.
        if (asset && asset->GetState() == KZAssetState::FileIO)
            gpAssetManager->OnAssetFileIOComplete(asset, false);
    }
}

u64 KZDebugChannel::GetAssetLastWriteTime(const KZAsset& asset) const {
    KZScopedLock lock(mLock);
    const auto time = mAssetTimes.find(asset.GetRadId());
    // Zero means that no tool has reported a time for this asset.
    return time != mAssetTimes.end() ? time->second : 0;
}
