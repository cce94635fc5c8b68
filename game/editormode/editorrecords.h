#pragma once

// The replies that the editor sends to its tool, and the records that both send each other. A record is sent in the
// same form as in a file: the version word, then the object with its class. Use everything here in the Update job.

#include "engine/core/kzruntimehandle.h"
#include "engine/fileio/kzobjectfilter.h"
#include "engine/fileio/kzserializable.h"
#include "engine/utilities/kzstring.h"

#include <functional>
#include <span>

struct GameObjectEditorProperties;

// Sends the text to every connected tool, with the record if there is one. Returns the record's size in bytes.
u32 SendEditorReply(const KZString& text, KZSerializable* record = nullptr);
// Returns true if a reply would reach a tool or a test.
bool IsAnyoneListening();
// Logs the error, and tells the tools in a reply that begins with "ERROR: ".
void ReportEditorError(const KZString& text);
// Lets a test hear the replies without a connection.
inline std::function<void(const KZString& text, std::span<const u8> record)> gEditorReplyListener;

// Returns a new record of the class or of one derived from it, which the caller owns. Returns null unless the bytes
// hold exactly one such record.
KZSerializable* ReadEditorRecord(std::span<const u8> bytes, u32 typeHash);

// Returns true if a level can hold the record's values.
bool AreEditorPropertiesSound(const GameObjectEditorProperties& properties);
// Has each target apply the record, and then deletes it.
void PostToTargets(RuntimeHandle sender, const KZArray<RuntimeHandle>& targets,
                   GameObjectEditorProperties* properties);

// As the owner of a KZSerializeContext, it limits the classes that a stream may create.
class ClassFilter : public KZTypedClass, public KZObjectFilter {
public:
    explicit ClassFilter(bool (*mayCreate)(u32 typeHash)) : mMayCreate(mayCreate) {}
    bool MayCreate(u32 typeHash) const override { return mMayCreate(typeHash); }

private:
    bool (*mMayCreate)(u32 typeHash);
};
