/*
 * Converts records to and from the bytes that the editor and its tools exchange, and applies
 * property records to game objects. Replies go to the debug channel and to the listener, and
 * errors take the same path once they are logged. Incoming bytes become an object in
 * ReadEditorRecord, AreEditorPropertiesSound checks the ranges of its values, and PostToTargets
 * hands it on and disposes of it.
 */
#include "game/editormode/editorrecords.h"

#include "engine/core/devtools/kzdebugchannel.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kzsettingspayloads.h"
#include "game/core/blocks/blockeditorproperties.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/roads/roadblock.h"
#include "game/editormode/voxelcollision.h"

u32 SendEditorReply(const KZString& text, KZSerializable* record) {
    KZStream stream;
    if (record) {
        stream.OpenGrowingBuffer();
        KZSerializeContext context(text);
        // If writing fails, the text is not sent either, and the result is 0.
        if (!KZSerializeContext::SerializeVersion(&context, &stream, true) ||
            !KZSerialize(&context, &stream, true, &record))
            return 0;
    }
    const u32 size = static_cast<u32>(stream.GetSize());
    gpDebugChannel->SendCommand(KZDebugChannel::Kind::Command, text, stream.GetBuffer(), size);
    if (gEditorReplyListener)
        gEditorReplyListener(text, {stream.GetBuffer(), size});
    return size;
}

bool IsAnyoneListening() {
    return gpDebugChannel->HasConnections() || gEditorReplyListener;
}

void ReportEditorError(const KZString& text) {
    KZLogPrintf(KZLogCategory::EditorMode, KZLogLevel::Error, "%s", text.GetUtf8Ptr());
    SendEditorReply(KZString("ERROR: ") + text);
}

KZSerializable* ReadEditorRecord(std::span<const u8> bytes, u32 typeHash) {
    // Refuses classes derived from KZMessageTarget, so a payload cannot create them.
    ClassFilter onlyRecords(
        [](u32 hash) { return !KZClassTypes::IsDerivedFrom(hash, KZMessageTarget::cTypeHash); });
    KZSerializeContext context("the tool's payload");
    context.mpOwner = &onlyRecords;
    context.mIsUntrusted = true;
    KZStream stream;
    stream.AttachBuffer(bytes.data(), bytes.size());
    KZSerializable* record = nullptr;
    // The order matters: the null test guards IsA, and PostSerialize runs only on a record of the
    // right class, with no skipped block and no bytes left over.
    if (KZSerializeContext::SerializeVersion(&context, &stream, false) &&
        KZSerialize(&context, &stream, false, &record) && record && record->IsA(typeHash) &&
        !context.mSkippedBlock && stream.GetBytesLeft() == 0 && context.PostSerialize(false))
        return record;
    gpObjectManager->AddToDeleteList(record);
    return nullptr;
}

bool AreEditorPropertiesSound(const GameObjectEditorProperties& properties) {
    const auto* block = dynamic_cast<const BlockEditorProperties*>(&properties);
    const auto* housing = dynamic_cast<const PowerCoreHousingBlockEditorProperties*>(&properties);
    const auto* road = dynamic_cast<const RoadBlockEditorProperties*>(&properties);
    // A failed cast gives null and passes its test, so only the classes that the record belongs to
    // are checked. A NaN in the rotation makes the length not finite, and one in the fillet
    // distance makes the comparison false.
    return (!block || (IsOnMap(CellCentre(block->mGridCoordinates)) && IsOnMap(block->mTranslation) &&
                       std::isfinite(block->mRotation.Length()))) &&
           (!housing || housing->mMaxCores <= PowerCoreHousingBlock::cMostCores) &&
           (!road || std::abs(road->mFilletDistance) <= cMaxFilletDistance);
}

void PostToTargets(RuntimeHandle sender, const KZArray<RuntimeHandle>& targets,
                   GameObjectEditorProperties* properties) {
    KZMessageData_GameObjectProperties payload;
    payload.mpGameObjectEditorProperties = properties;
    // The messages share one pointer, so the record is queued for deletion after the loop, even
    // when there are no targets.
    for (const RuntimeHandle target : targets)
        KZPost<MessageType::SetGameObjectProperties>(sender, target, payload);
    gpObjectManager->AddToDeleteList(properties);
}
