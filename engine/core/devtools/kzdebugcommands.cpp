#include "engine/core/devtools/kzdebugcommands.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/devtools/kzcheatmanager.h"
#include "engine/core/devtools/kzdebugchannel.h"
#include "engine/core/kzgamemanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"

#include <algorithm>

namespace {

// Returns null unless the asset viewer is the current mode.
KZApplicationMode* GetAssetViewMode() {
    KZApplicationMode* mode = gpGameManager->GetCurrentMode();
    return mode == gpGameManager->GetMode(KZApplicationModeId::AssetView) ? mode : nullptr;
}

// Returns the text after the first `numWords` words and the space that follows them.
KZString GetTextBehind(const KZString& line, u32 numWords) {
    const std::string_view text = line.GetView();
    size_t position = 0;
    for (u32 i = 0; i < numWords; ++i) {
        position = std::min(text.find_first_not_of(' ', position), text.size());
        position = std::min(text.find(' ', position), text.size());
    }
    return KZString(text.substr(std::min(position + 1, text.size())));
}

// Leaves the member unchanged if the bytes are not a valid serialised value for it.
bool ReplaceMember(KZSerializable* object, const KZString& name, const u8* data, u32 size,
                   KZSerializeContext* context) {
    KZStream previous, source;
    previous.OpenGrowingBuffer();
    if (!object->SerializeMemberByName(context, name, &previous, true))
        return false;
    context->Reset();
    source.AttachBuffer(data, size);
    if (object->SerializeMemberByName(context, name, &source, false) && !context->mSkippedBlock &&
        source.GetBytesLeft() == 0)
        return context->PostSerialize(false);
    context->Reset();
    source.AttachBuffer(previous.GetBuffer(), previous.GetPosition());
    object->SerializeMemberByName(context, name, &source, false);
    context->PostSerialize(false);
    return false;
}

void RunParticleEditorState(const KZDebugCommand& command) {
    const KZArray<KZString>& words = command.mWords;
    if (KZApplicationMode* viewer = GetAssetViewMode())
        viewer->HandleDebugCommand(words[0], words[1], words);
    gpParticleSystem->HandleRemoteCommand(words[0], words[1], words);
}

void RunParticleSystem(const KZDebugCommand& command) {
    const KZArray<KZString>& words = command.mWords;
    gpDebugChannel->Reply(command, gpParticleSystem->HandleRemoteCommand(
                                       words[1], words.size() > 2 ? words[2] : KZString(), words));
}

void RunSerializeMember(const KZDebugCommand& command) {
    const KZString& file = command.mWords[1];
    const KZString& member = command.mWords[2];
    KZSerializedDataAsset* asset = nullptr;
    if (gpAssetManager->FindAssetId(file) == cNoRadId ||
        !gpAssetManager->GetLoadedAsset(file, &asset, false)) {
        gpDebugChannel->Reply(command, KZFormat("WARNING: Unable to find file %s", file.GetUtf8Ptr()));
        return;
    }
    KZSerializeContext context(file);
    const bool ok = asset->GetObject() && ReplaceMember(asset->GetObject(), member, command.mPayload,
                                                        command.mPayloadSize, &context);
    gpAssetManager->ReleaseAsset(asset->GetRadId());
    gpDebugChannel->Reply(
        command, KZFormat(ok ? "SUCCESS: Serialized member %s" : "ERROR: Failed to serialize member %s",
                          member.GetUtf8Ptr()));
}

void RunSetCameraPosition(const KZDebugCommand& command) {
    const KZArray<KZString>& words = command.mWords;
    if (KZGameCamera* camera = gpGraphicsManager->GetScreenSegmentCamera(0))
        camera->MoveTo({words[1].ToFloat(), words[2].ToFloat(), words[3].ToFloat()});
}

void RunCheat(const KZDebugCommand& command) {
    gpCheatManager->ToggleCheat(static_cast<KZCheat>(command.mWords[1].ToInt()));
}

// The payload is a u32 class hash, and a list of the assets that it depends on: u32 count, then name and u32
// class hash of each.
void RunAssetAdded(const KZDebugCommand& command) {
    KZStream stream;
    stream.AttachBuffer(command.mPayload, command.mPayloadSize);
    u32 classHash = 0;
    u32 count = 0;
    bool ok = stream.ReadU32(&classHash) && stream.ReadU32(&count);
    KZArray<KZString> names;
    KZArray<u32> classHashes;
    for (u32 i = 0; ok && i < count; ++i)
        ok = stream.ReadString(&names.emplace_back()) && stream.ReadU32(&classHashes.emplace_back());
    if (KZ_ASSERT(ok, "Invalid parameters for assetadded command: %s", command.mLine.GetUtf8Ptr()))
        gpAssetManager->UpdateRadEntry(command.mWords[1], classHash, names, classHashes, false, nullptr);
}

void RunAssetChanged(const KZDebugCommand& command) {
    gpDebugChannel->GetAssetFetcher().OnAssetChanged(command);
}

void RunAssetFile(const KZDebugCommand& command) {
    gpDebugChannel->GetAssetFetcher().OnAssetFile(command);
}

struct KnownCommand {
    const char* mWord;
    u32 mLeastWords, mMostWords;
    bool mIsInEndFrame;
    void (*mRun)(const KZDebugCommand& command);
};

constexpr KnownCommand cKnownCommands[] = {
    {"particleeditorstate", 3, 3, false, &RunParticleEditorState},
    {"particlesystem", 2, ~0u, false, &RunParticleSystem},
    {"serializemember", 3, 3, true, &RunSerializeMember},
    {"setcameraposition", 4, 4, false, &RunSetCameraPosition},
    {"assetchanged", 3, 3, false, &RunAssetChanged},
    {"assetadded", 2, 2, true, &RunAssetAdded},
    {"assetfile", 2, 2, true, &RunAssetFile},
    {"cheat", 2, 2, false, &RunCheat},
};

const KnownCommand* FindKnownCommand(const KZString& word) {
    const KnownCommand* command = std::ranges::find_if(
        cKnownCommands, [&word](const KnownCommand& known) { return word == known.mWord; });
    return command != std::end(cKnownCommands) ? command : nullptr;
}

} // namespace

bool KZRunsInEndFrame(const KZDebugCommand& command) {
    const KnownCommand* known = FindKnownCommand(command.mWords[0]);
    return known && known->mIsInEndFrame;
}

bool KZRunDebugCommand(const KZDebugCommand& command) {
    const char* line = command.mLine.GetUtf8Ptr();
    const u32 numWords = static_cast<u32>(command.mWords.size());
    if (const KnownCommand* known = FindKnownCommand(command.mWords[0])) {
        if (KZ_ASSERT(numWords >= known->mLeastWords && numWords <= known->mMostWords,
                      "Invalid parameters for %s command: %s", known->mWord, line))
            known->mRun(command);
        return true;
    }
    KZApplicationMode* viewer = GetAssetViewMode();
    if (viewer && command.mWords[0] == "assetviewmode") {
        if (!KZ_ASSERT(numWords >= 2, "Invalid parameters for asset view mode command: %s", line))
            return true;
        const KZString reply =
            viewer->HandleDebugCommand(command.mWords[1], GetTextBehind(command.mLine, 2), command.mWords);
        if (!reply.IsEmpty())
            gpDebugChannel->Reply(command, reply);
        return true;
    }
    return false;
}
