#pragma once

// The files in the player's storage, for code that runs inside the game.

#include "engine/fileio/kzstream.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/online/kzuserstorage.h"

#include <string>

inline std::string GetBytes(const KZStream& stream) {
    return {reinterpret_cast<const char*>(stream.GetBuffer()), stream.GetSize()};
}

inline bool StorePlayersFile(const KZString& name, std::string_view bytes) {
    KZStream stream;
    stream.AttachBuffer(bytes.data(), bytes.size());
    return gpOnlineManager->GetUserStorage()->StoreFileRemote(
        name, &stream, nullptr, false, MessageType::CloudUploadSuccess, MessageType::CloudUploadFail);
}

// Empty if there is no such file.
inline std::string ReadPlayersFile(const KZString& name) {
    KZStream stream;
    return gpOnlineManager->GetUserStorage()->RetrieveFileRemote(name, &stream) ? GetBytes(stream) : "";
}
