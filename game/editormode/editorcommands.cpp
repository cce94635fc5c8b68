// The text commands that the editor's tool sends. A command with wrong words or a wrong payload raises an assertion
// and changes nothing.

#include "game/editormode/editormode.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/fileio/kzfile.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/graphics/kzgraphicsassets.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kzsettingspayloads.h"
#include "engine/online/kzonlinemanager.h"
#include "game/core/blocks/block.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/descriptions/mobdescription.h"
#include "game/core/descriptions/towerdescription.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/towers/towersystem.h"
#include "game/core/world/gameworld.h"
#include "game/editormode/editorrecords.h"

#include <algorithm>

namespace {

// The context and parameters of one command.
struct Call {
    // A parameter that is left out is empty.
    KZString Word(u32 i) const { return i < mParameters.size() ? mParameters[i] : KZString(); }
    i32 Int(u32 i) const { return Word(i).ToInt(); }
    // A negative number becomes an index outside every list.
    u32 Index(u32 i) const { return static_cast<u32>(Int(i)); }
    f32 Float(u32 i) const { return Word(i).ToFloat(); }
    KZVector3 Vector(u32 first) const { return {Float(first), Float(first + 1), Float(first + 2)}; }
    KZString OnlyWord() const { return mParameters.size() == 1 ? Word(0) : KZString(); }
    // Returns the world for a change that adds no step to the history.
    GameWorld& ChangeWorld() const {
        mEditor.NoteChangeWithoutCheckpoint();
        return mWorld;
    }

    EditorMode& mEditor;
    GameWorld& mWorld;
    std::span<const KZString> mParameters;
    std::span<const u8> mPayload;
};

// The usage names the command and its parameters. A word in lower case must be given exactly like that. "#" marks a
// whole number and "." any number. A last word with "?" is optional, and one with "*" may be repeated. "@" stands for
// the payload.
struct Command {
    const char* mUsage;
    void (*mRun)(const Call& call);
};

KZString Join(std::span<const KZString> words) {
    KZString text;
    for (const KZString& word : words)
        text += text.IsEmpty() ? word : KZString(" ") + word;
    return text;
}

KZString GetCommandName(const Command& command) {
    const std::string_view usage = command.mUsage;
    return KZString(usage.substr(0, usage.find(' ')));
}

// A malformed number counts as 0, except where that would be the first block or group and could delete it.
bool Fits(const KZString& pattern, const KZString& word) {
    i32 index = 0;
    if (pattern.StartsWith("BLOCK#") || pattern.StartsWith("GROUP#"))
        return word.TryParseInt(&index);
    return !std::islower(pattern.GetView()[0]) || pattern == word;
}

bool Accepts(const Command& command, std::span<const KZString> parameters) {
    KZArray<KZString> patterns;
    KZString(command.mUsage).Tokenize(" ", &patterns);
    if (patterns.back().StartsWith("@"))
        return true;
    const bool repeats = patterns.back().EndsWith("*");
    const std::size_t count = patterns.size() - 1;
    if (parameters.size() + (repeats || patterns.back().EndsWith("?")) < count ||
        (parameters.size() > count && !repeats))
        return false;
    for (std::size_t i = 0; i < parameters.size(); ++i) {
        if (!Fits(patterns[std::min(i + 1, count)], parameters[i]))
            return false;
    }
    return true;
}

// Lists and queries.

void SendList(const char* prefix, const KZArray<KZString>& names) {
    KZString reply = prefix;
    for (const KZString& name : names)
        reply += name + ";";
    SendEditorReply(reply);
}

void SendAssetList(const char* prefix, const char* pattern) {
    KZArray<KZString> names;
    gpAssetManager->GetAllAssetNames(pattern, &names);
    SendList(prefix, names);
}

// A sky is a flat panorama, and its name does not tell.
void SendSkyTextures(const Call&) {
    KZArray<KZString> names;
    gpAssetManager->GetAllAssetNames("Textures\\*", &names);
    std::erase_if(names,
                  [](const KZString& name) { return name.EndsWith(".lut") || name.EndsWith(".cubdds"); });
    SendList("skyboxtexturelist ", names);
}

void SendLookUpTextures(const Call&) {
    KZArray<KZString> names;
    gpAssetManager->GetAssetNamesByExtension("lut", &names);
    SendList("luttexturelist ", names);
}

void SendParticleEffects(const Call&) {
    KZArray<KZString> names;
    if (!gpParticleSystem->GetEffectNames(&names))
        names.clear();
    SendList("particleeffectlist ", names);
}

void SendBlockDescriptions(const Call& call) {
    KZArray<BlockDescription*> descriptions;
    gBlockContent->GetBlockDescriptions(&descriptions);
    for (BlockDescription* description : descriptions) {
        if (description->mHideInEditor || (call.Index(0) != 0 && call.Index(0) != description->mId))
            continue;
        const u32 size = SendEditorReply("blockdescription", description);
        KZLogPrintf(KZLogCategory::BlockContent, KZLogLevel::Verbose,
                    "Sending blockdescription: %d, byte size = %d", description->mId, size);
    }
    SendEditorReply("blockdescription 0");
    KZLogPrintf(KZLogCategory::BlockContent, KZLogLevel::Verbose, "Sending blockdescription: 0");
}

void SendMobDescriptions(const Call&) {
    for (MobDescription* description : gMobSystem->GetMobDescriptions())
        SendEditorReply("mobdescription", description);
    SendEditorReply("mobdescription 0");
}

void SendThumbnailLocation(const Call& call) {
    const KZString path = gpAssetManager->GetCompiledAssetDirectory() + call.Word(0);
    u64 packTime = 0, fileTime = 0;
    const bool isPacked =
        gpAssetManager->GetPackedFileTime(call.Word(0), &packTime) &&
        (!KZFile::GetLastWriteTime(path, &fileTime) || KZCompareFileTime(fileTime, packTime) > 0);
    SendEditorReply(KZFormat("blockthumbnaillocation|%s|%s|%s%s", call.Word(0).GetUtf8Ptr(),
                             isPacked ? "packed" : "compiled", KZFile::GetNativeName(path).c_str(),
                             isPacked ? "" : "bin"));
}

void SendSelectedBlockId(const Call& call) {
    if (const BlockList& selection = call.mEditor.GetSelection(); !selection.empty())
        SendEditorReply(KZFormat("selectedblockid %u", selection[0]->GetDescription()->mId));
}

void SendGunTowerValues(const Call&) {
    const TowerDescription* gun = gTowerSystem->GetTowerDescription("gun", 0);
    SendEditorReply(
        gun ? KZFormat("guntowervars %f %f", gun->GetTotalDamagePerSecond() / gun->mCost, gun->GetMaxRange())
            : KZString("guntowervars -1 -1"));
}

void SendBlockGroup(const BlockGroup& group) {
    SendEditorReply(
        KZFormat("blockgroupdata %s %d %d", group.mName.GetUtf8Ptr(), group.mVisible, group.mSelectable));
}

void SendBlockGroups(const Call& call) {
    std::ranges::for_each(call.mWorld.mBlockGroups, &SendBlockGroup);
    SendEditorReply("blockgroupdatafinished");
}

// Records.

template <class Record>
Record* ReadPayload(const Call& call) {
    auto* record = static_cast<Record*>(ReadEditorRecord(call.mPayload, Record::cTypeHash));
    KZ_ASSERT(record, "The payload is not a whole %s.", Record::ClassType()->mName);
    return record;
}

template <MessageType Type, class Payload, class Settings>
void PostSettings(const Call& call, Settings Payload::*member) {
    Settings* settings = ReadPayload<Settings>(call);
    if (!settings)
        return;
    Payload payload;
    payload.*member = *settings;
    gpObjectManager->AddToDeleteList(settings);
    call.mEditor.NoteChangeWithoutCheckpoint();
    KZPost<Type>(call.mEditor.GetHandle(), cSubscribers, payload);
}

void SetProperties(const Call& call) {
    if (auto* properties = ReadPayload<GameObjectEditorProperties>(call))
        KZ_ASSERT(call.mEditor.ApplyProperties(properties),
                  "The properties are out of range, or their object is gone. An undo makes all blocks anew.");
}

// The environment. An empty name removes what is there.

bool CheckTexture(const Call& call, KZTextureType type) {
    const KZString name = call.Word(0);
    return KZ_ASSERT(name.IsEmpty() || KZTextureAsset::Exists(name, type),
                     "%s is not a texture of the right kind.", name.GetUtf8Ptr());
}

void SetBiome(const Call& call) {
    const KZString name = call.OnlyWord();
    if (KZ_ASSERT(name.IsEmpty() || gpAssetManager->FindAssetId(name) != cNoRadId, "There is no biome %s.",
                  name.GetUtf8Ptr()))
        call.ChangeWorld().SetBiomeDescriptionName(name);
}

// The brush and the selection.

void SetBlockBrush(const Call& call) {
    if (!KZ_ASSERT(gBlockContent->GetBlockDescription(call.Index(0)), "There is no block with the id %d.",
                   call.Int(0)))
        return;
    call.mEditor.SetBrushToBlock(call.Index(0));
    if (call.Int(1) == 1)
        call.mEditor.ReplaceSelectedBlocks(call.Index(0));
    call.mEditor.SetEditState(EditorEditState::Brush);
}

void DeleteBlocks(const Call& call) {
    if (call.Int(0) <= 0)
        return;
    if (call.mEditor.GetSelection().empty()) {
        SendEditorReply("worldblockdata noid");
        return;
    }
    call.mEditor.ClearSelection();
    for (u32 i = 1; i <= call.Index(0) && i < call.mParameters.size(); ++i)
        call.mEditor.AddToSelection(call.Index(i));
    call.mEditor.DeleteSelectedBlocks(false);
}

void CheckFile(bool ok, const char* failure, const Call& call) {
    if (!ok)
        ReportEditorError(KZFormat("%s %s.", failure, call.Word(0).GetUtf8Ptr()));
}

bool IsSwitch(const Call& call) {
    return call.Int(0) == 0 || call.Int(0) == 1;
}

const KZVector3& GetCameraPosition(const Call& call) {
    return call.mEditor.GetCamera()->GetWorldPlacement().mPosition;
}

// clang-format off
const Command cCommands[] = {
    {"setblockbrush ID# REPLACE_SELECTION#", &SetBlockBrush},
    {"requestblockdescription ID#", &SendBlockDescriptions},
    {"requestmobdescriptions IGNORED*", &SendMobDescriptions},
    {"requestblockthumbnaillocation ASSET", &SendThumbnailLocation},
    {"setgameworldambientlightsettings @FILE", [](const Call& c) {
        PostSettings<MessageType::SetAmbientLightSettings>(c, &KZMessageData_AmbientLightSettings::mAmbient); }},
    {"setgameworlddirectionallightsettings @FILE", [](const Call& c) {
        PostSettings<MessageType::SetDirectionalLightSettings>(c, &KZMessageData_DirectionalLightSettings::mDirectional); }},
    {"setgameworldfogsettings @FILE", [](const Call& c) {
        PostSettings<MessageType::SetFogSettings>(c, &KZMessageData_FogSettings::mFog); }},
    {"setgameobjectproperties @FILE", &SetProperties},
};

// These follow the word "editorcommand".
const Command cSubCommands[] = {
    // The environment.
    {"setskybox TEXTURE?", [](const Call& c) {
        if (CheckTexture(c, KZTextureType::Flat))
            c.ChangeWorld().SetSkyboxTexture(c.Word(0)); }},
    {"setskybox skyboxorientation X. Y. Z.", [](const Call& c) { c.ChangeWorld().SetSkyboxOrientation(c.Vector(1)); }},
    {"setskybox skyboxrotationincrements X. Y. Z.", [](const Call& c) {
        c.ChangeWorld().SetSkyboxRotationIncrements(c.Vector(1)); }},
    {"setreflectionmap TEXTURE?", [](const Call& c) {
        if (CheckTexture(c, KZTextureType::Cube))
            c.ChangeWorld().SetReflectionMapTexture(c.Word(0)); }},
    {"setlut TEXTURE?", [](const Call& c) {
        if (CheckTexture(c, KZTextureType::Volume))
            c.ChangeWorld().SetLUTTexture(c.Word(0)); }},
    {"setwaterheight HEIGHT.", [](const Call& c) { c.ChangeWorld().mWaterHeight = c.Float(0); }},
    {"setwatersurfacecolor R. G. B. A.", [](const Call& c) {
        c.ChangeWorld().SetWaterSurfaceColor({c.Float(0), c.Float(1), c.Float(2), c.Float(3)}); }},
    {"setterrainrotation DEGREES.", [](const Call& c) { c.ChangeWorld().mTerrainRotation = c.Float(0); }},
    {"setterrainoffset X. Y. Z.", [](const Call& c) { c.ChangeWorld().mTerrainOffset = c.Vector(0); }},
    {"setterrainfilename ASSET*", [](const Call& c) { c.ChangeWorld().SetTerrainDescriptionName(c.OnlyWord()); }},
    {"setbiomefilename ASSET*", &SetBiome},
    {"setmapduplicatepoint X. Y.", [](const Call& c) {
        c.ChangeWorld().mMapDuplicatePoint = {c.Float(0), c.Float(1), 0.0f}; }},
    {"setusecustomduplicatepoint ON#", [](const Call& c) {
        if (IsSwitch(c))
            c.ChangeWorld().mUseCustomDuplicatePoint = c.Int(0) == 1; }},
    {"setdefaultcameraextents", [](const Call& c) {
        GameWorld& world = c.ChangeWorld();
        world.mMaxCameraExtent = {cMaxFloat, cMaxFloat, cMaxFloat};
        world.mMinCameraExtent = -world.mMaxCameraExtent; }},
    {"setmincameraextent", [](const Call& c) { c.ChangeWorld().mMinCameraExtent = GetCameraPosition(c); }},
    {"setmaxcameraextent", [](const Call& c) { c.ChangeWorld().mMaxCameraExtent = GetCameraPosition(c); }},

    // The level.
    {"savelevel PATH", [](const Call& c) { c.mEditor.RequestSave(c.Word(0)); }},
    {"switchtogameplaymode PATH", [](const Call& c) { c.mEditor.RequestPlayTest(c.Word(0)); }},
    {"loadlevel PATH", [](const Call& c) { c.mEditor.RequestLoad(c.Word(0)); }},
    {"newlevel", [](const Call& c) { c.mEditor.RequestNewLevel(); }},

    // The view.
    {"toggleskybox", [](const Call& c) { c.mWorld.SetSkyboxVisible(!c.mWorld.IsSkyboxVisible()); }},
    {"togglegrid", [](const Call& c) { c.mEditor.mShowGrid ^= true; }},
    {"togglevoxelwireframe", [](const Call& c) { c.mEditor.mShowVoxelWireframe ^= true; }},
    {"toggleroads", [](const Call& c) { c.mEditor.SetRoadsVisible(!c.mEditor.mShowRoads); }},
    {"togglegridlockedselection", [](const Call& c) { c.mEditor.mGridLockedSelection ^= true; }},
    {"toggleparticles", [](const Call&) { gpParticleSystem->SetVisible(!gpParticleSystem->IsVisible()); }},
    {"setfilter MASK#", [](const Call& c) { c.mEditor.mBlockKindFilter = c.Index(0); }},
    {"resetgridheight", [](const Call& c) { c.mEditor.mGridHeight = 0; }},
    {"setcameraextentsmode ON#", [](const Call& c) {
        c.mEditor.ApplyCameraExtentsMode(c.Int(0) == 1 ? EditorCameraMode::Gameplay : EditorCameraMode::Orbit); }},

    // Lists and queries.
    {"requestskyboxtexturelist", &SendSkyTextures},
    {"requestluttexturelist", &SendLookUpTextures},
    {"requestparticleeffectlist", &SendParticleEffects},
    {"requestroadmateriallist", [](const Call&) { SendAssetList("roadmateriallist ", "Roads\\*"); }},
    {"requestgameworldproperties", [](const Call& c) {
        c.mEditor.SendGameWorldProperties();
        c.mEditor.SendWorldBlockList(); }},
    {"requestselectedblockid", &SendSelectedBlockId},
    {"requestguntowervars", &SendGunTowerValues},
    {"querysteamid", [](const Call&) {
        const unsigned long long id = gpOnlineManager->GetCurrentUser()->GetUserId();
        SendEditorReply(KZFormat("steam idresult %llu", id)); }},

    // The brush and the selection.
    {"loadbrush PATH", [](const Call& c) {
        CheckFile(c.mEditor.LoadBrush(c.Word(0)), "The brush could not be loaded from", c); }},
    {"savebrush PATH", [](const Call& c) {
        CheckFile(c.mEditor.SaveBrush(c.Word(0)), "The brush could not be saved to", c); }},
    {"addselectedblock BLOCK#", [](const Call& c) { c.mEditor.AddToSelection(c.Index(0)); }},
    {"deleteselectedblocks COUNT# BLOCK#*", &DeleteBlocks},
    {"keyframeblockdeletionconfirmation YES#", [](const Call& c) {
        if (c.Int(0) == 1)
            c.mEditor.ClearSelection(); }},
    {"clearselection", [](const Call& c) {
        c.mEditor.SetEditState(EditorEditState::Select);
        c.mEditor.ClearSelection(); }},
    {"centeronselectedblock", [](const Call& c) { c.mEditor.CentreOnSelection(); }},
    {"randomizeblockrotation", [](const Call& c) { c.mEditor.RandomizeSelectionRotation(); }},

    // Keyframes.
    {"setblocktransformationmode ON#", [](const Call& c) {
        if (IsSwitch(c))
            c.mEditor.SetBlockTransformationMode(c.Int(0) == 1); }},
    {"requestblocktransforminit", [](const Call& c) { c.mEditor.SendKeyframeList(); }},
    {"requesteditorblocktransformationdata", [](const Call& c) { c.mEditor.SendKeyframeList(); }},
    {"addblocktransformationkeyframe NAME", [](const Call& c) { c.mEditor.AddKeyframe(c.Word(0)); }},
    {"deleteblocktransformationkeyframe KEYFRAME#", [](const Call& c) { c.mEditor.DeleteKeyframe(c.Index(0)); }},
    {"modifyblocktransformationtime KEYFRAME# NAME SECONDS.", [](const Call& c) {
        c.mEditor.ModifyKeyframe(c.Index(0), c.Word(1), c.Float(2)); }},
    {"changeblocktransformationkeyframe KEYFRAME#", [](const Call& c) { c.mEditor.ChangeKeyframe(c.Index(0)); }},
    {"setblocktransformationevents TIME,EVENT;TIME,EVENT IGNORED*", [](const Call& c) {
        c.mEditor.SetKeyframeEvents(c.Word(0)); }},
    {"swapkeyframe OFFSET#", [](const Call& c) { c.mEditor.SwapKeyframe(c.Int(0)); }},
    {"forceselectedblocksinkeyframe", [](const Call& c) { c.mEditor.ToggleSelectionForcedInKeyframe(); }},

    // Groups.
    {"addblockgroup NAME", [](const Call& c) {
        SendEditorReply(c.mEditor.AddBlockGroup(c.Word(0)) ? "addblockgroup" : "addblockgrouperror"); }},
    {"selectblockgroup GROUP# ADD#", [](const Call& c) { c.mEditor.SelectBlockGroup(c.Index(0), c.Int(1) == 1); }},
    {"removeblockgroup GROUP#", [](const Call& c) { c.mEditor.RemoveBlockGroup(c.Index(0)); }},
    {"setblockgroupvisibility GROUP# ON#", [](const Call& c) {
        c.mEditor.SetBlockGroupFlag(c.Index(0), &BlockGroup::mVisible, c.Int(1) == 1); }},
    {"setblockgroupselectable GROUP# ON#", [](const Call& c) {
        c.mEditor.SetBlockGroupFlag(c.Index(0), &BlockGroup::mSelectable, c.Int(1) == 1); }},
    {"setblockgroupname GROUP# NAME", [](const Call& c) { c.mEditor.SetBlockGroupName(c.Index(0), c.Word(1)); }},
    {"requestblockgroupdata IGNORED*", &SendBlockGroups},
    {"setblockgroupselection GROUP#", [](const Call& c) { c.mEditor.SetBlockGroupToSelection(c.Index(0)); }},

    // The workshop.
    {"setworkshoppackagetitle WORD*", [](const Call& c) { c.mEditor.mWorkshopPackage.SetTitle(Join(c.mParameters)); }},
    {"setworkshoppackagedescription WORD*", [](const Call& c) {
        c.mEditor.mWorkshopPackage.SetDescription(Join(c.mParameters)); }},
    {"setworkshoppackagetags SINGLEPLAYER# MULTIPLAYER#", [](const Call& c) {
        c.mEditor.mWorkshopPackage.mTagSingleplayer |= c.Int(0) == 1;
        c.mEditor.mWorkshopPackage.mTagMultiplayer |= c.Int(1) == 1; }},
    {"uploadtoworkshop PACKAGE IMAGE|none", [](const Call& c) {
        c.mEditor.mWorkshopPackage.Upload(c.Word(0), c.Word(1) == "none" ? KZString() : c.Word(1)); }},
};
// clang-format on

const Command* FindCommand(std::span<const Command> commands, const KZString& name,
                           std::span<const KZString> parameters) {
    const auto found = std::ranges::find_if(commands, [&](const Command& command) {
        return GetCommandName(command) == name && Accepts(command, parameters);
    });
    return found == commands.end() ? nullptr : &*found;
}

void Run(EditorMode& editor, const Command& command, std::span<const KZString> parameters,
         std::span<const u8> payload) {
    if (!KZ_ASSERT(editor.GetGameWorld(), "The editor is still loading its level."))
        return;
    // The command must not delete blocks that the mouse is moving.
    editor.FinishMouseAction();
    if (editor.GetEditState() != EditorEditState::Brush)
        editor.SetEditState(EditorEditState::Select);
    command.mRun({editor, *editor.GetGameWorld(), parameters, payload});
}

} // namespace

bool EditorMode::HandleDebugChannelCommand(const KZArray<KZString>& words, const void* payload,
                                           u32 payloadSize) {
    if (!IsActive())
        return false;
    const std::span<const KZString> parameters = std::span(words).subspan(1);
    if (words[0] == "editorcommand") {
        ExecuteEditorCommand(parameters);
        return true;
    }
    if (std::ranges::count(cCommands, words[0], &GetCommandName) == 0)
        return false;
    const Command* command = FindCommand(cCommands, words[0], parameters);
    if (!KZ_ASSERT(command, "Invalid parameters for command: %s", words[0].GetUtf8Ptr()))
        return true;
    if (payloadSize == 0 && KZString(command->mUsage).Find("@"))
        return false;
    Run(*this, *command, parameters, {static_cast<const u8*>(payload), payloadSize});
    return true;
}

void EditorMode::ExecuteEditorCommand(std::span<const KZString> words) {
    KZString name = words.empty() ? KZString() : words[0];
    name.ToLower();
    const std::span<const KZString> parameters = words.subspan(!words.empty());
    const Command* command = FindCommand(cSubCommands, name, parameters);
    if (KZ_ASSERT(command, "Editor received bad sub-command: %s", Join(words).GetUtf8Ptr()))
        Run(*this, *command, parameters, {});
}

KZArray<KZString> GetEditorCommandUsages() {
    KZArray<KZString> usages;
    for (const Command& command : cCommands)
        usages.emplace_back(command.mUsage);
    for (const Command& command : cSubCommands)
        usages.push_back(KZString("editorcommand ") + command.mUsage);
    for (KZString& usage : usages) {
        usage.Replace("#", "");
        usage.Replace(".", "");
        usage.Replace("*", "...");
    }
    return usages;
}
