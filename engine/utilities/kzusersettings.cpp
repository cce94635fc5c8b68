#include "engine/utilities/kzusersettings.h"

#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzserializecontext.h"
#include "engine/fileio/kzstream.h"
#include "engine/utilities/debug/kzlog.h"

namespace {

KZFileName GetFolder() {
    return KZFile::GetDocumentsFolder() + "\\usersettings";
}

KZFileName GetFile() {
    return GetFolder() + "\\usersettings.userbin";
}

// The file stores a pointer to one object: its key, its class and then the object, which is read in place.
bool SerializeFile(KZStream* stream, bool isWriting, KZUserSettings* settings) {
    KZSerializeContext context(GetFile());
    u64 key = 1;
    u32 typeHash = KZUserSettings::cTypeHash;
    const bool hasHeader =
        KZSerializeContext::SerializeVersion(&context, stream, isWriting) &&
        (isWriting
             ? stream->Write(&key, sizeof key) && stream->Write(&typeHash, sizeof typeHash)
             : stream->ReadU64(&key, context.mSwapBytes) && stream->ReadU32(&typeHash, context.mSwapBytes));
    return hasHeader && typeHash == KZUserSettings::cTypeHash &&
           KZSerializeContext::SerializeObject(&context, stream, isWriting, settings);
}

} // namespace

void KZUserSettings::Load() {
    mUserSettings.clear();
    KZStream stream;
    if (!KZFile::Exists(GetFile()) || !stream.OpenAndReadAll(GetFile()) ||
        SerializeFile(&stream, false, this))
        return;
    mUserSettings.clear();
    KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning, "Failed to read %s", GetFile().GetUtf8Ptr());
}

bool KZUserSettings::Save() {
    KZStream stream;
    const bool isSaved = KZFile::CreateDirectories(GetFolder()) && stream.Open(GetFile(), true) &&
                         SerializeFile(&stream, true, this) && stream.Close();
    if (!isSaved)
        KZLogPrintf(KZLogCategory::General, KZLogLevel::Error, "Failed to save %s", GetFile().GetUtf8Ptr());
    return isSaved;
}

KZUserSetting* KZUserSettings::GetSetting(const KZString& name, bool create) {
    for (KZUserSetting& setting : mUserSettings) {
        if (KZStrCmp(setting.mName.GetUtf8Ptr(), name.GetUtf8Ptr(), true) == 0)
            return &setting;
    }
    if (!create)
        return nullptr;
    KZUserSetting& setting = mUserSettings.emplace_back();
    setting.mName = name;
    return &setting;
}
