#include "engine/networking/kznetworkgame.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/messages/kzmessage.h"
#include "engine/messages/kznetworkpayload.h"
#include "engine/utilities/debug/kzlog.h"

#include <zlib.h>

#include <cstring>

namespace {

constexpr u32 cMostRawData = 16 * 1024 * 1024;

} // namespace

void KZNetworkGame::Initialize() {
    gpObjectManager->ChangeHandle(this, cNetworkGameHandle);
}

void KZNetworkGame::Propagate(KZMessage* message) {
    static_cast<KZMessageData_PropagatedMessage*>(message->mData->GetNetworkData())->mPropagated = true;
    // Who plays alone is the authority. What another machine has sent was meant for this one.
    constexpr u32 cForHere = cNetMessageFlagMask_DeliverOnServer | cNetMessageFlagMask_ClientLocalOnly |
                             cNetMessageFlagMask_ServerLocalOnly;
    if (!(message->mData->mDeliveryFlags & cForHere))
        message->SetHandled();
}

// Raw data is its type and the bytes; compressed data has the size that it unpacks to in between.
bool KZNetworkGame::OnNetEvent(KZNetworkEvent& event) {
    const u8* data = event.mPacket.GetData();
    const u32 size = event.mPacket.GetSize();
    u32 words[2] = {};
    if (size < 5)
        return false;
    std::memcpy(words, data, size < 8 ? 4 : 8);
    const MessageType type = static_cast<MessageType>(words[0]);
    if (type != MessageType::NetGameRawData && type != MessageType::NetGameCompressedData)
        return false;
    if (!mRawDataHandler)
        return true;
    if (type == MessageType::NetGameRawData) {
        mRawDataHandler(data + 4, size - 4);
        return true;
    }

    const u32 fullSize = words[1];
    if (size < 8 || fullSize > cMostRawData) {
        KZLogPrintf(KZLogCategory::Network, KZLogLevel::Warning, "Dropped %u bytes of compressed data.",
                    size);
        return true;
    }
    KZArray<u8, KZAllocationCategory::Networking> buffer(fullSize);
    uLongf unpackedSize = fullSize;
    const int result = uncompress(buffer.data(), &unpackedSize, data + 8, size - 8);
    if (KZ_ASSERT(result == Z_OK, "Failed to uncompress incoming net game data! (%d)", result) &&
        KZ_ASSERT(unpackedSize == fullSize, "Incoming net game data has %u bytes in place of %u",
                  static_cast<u32>(unpackedSize), fullSize))
        mRawDataHandler(buffer.data(), fullSize);
    return true;
}
