#pragma once

// The data that a message carries. It is either a few values (plain types, strings, vectors or safe
// pointers), one payload record, or an owning pointer to one network payload. kzmessagetypes.inc defines the
// data of each message type, and KZPost (kzpost.h) creates it.

#include "engine/allocator/kzalloctoplevel.h"
#include "engine/messages/kzmessagetypes.h"
#include "engine/utilities/kztypes.h"

#include <tuple>
#include <typeinfo>
#include <utility>

struct KZMessageData_NetworkBase;
class KZSerializeContext;
class KZStream;

// Whether and how a message crosses the network. The authority is the machine that hosts the game.
enum KZMessageDeliveryFlags : u32 {
    cNetMessageFlagMask_DeliverOnServer = 0x001, // also applies in a game without a network
    cNetMessageFlagMask_DeliverOnClient = 0x002,
    cNetMessageFlagMask_SendFromServer = 0x004,
    cNetMessageFlagMask_SendFromClient = 0x008,
    cNetMessageFlagMask_Unreliable = 0x010,
    cNetMessageFlagMask_UnreliableFromClient = 0x020,
    cNetMessageFlagMask_AllowWhileLoading = 0x040,
    // Came from the authority, so it is delivered but not forwarded.
    cNetMessageFlagMask_ClientLocalOnly = 0x100,
    cNetMessageFlagMask_ServerLocalOnly = 0x200, // Came from a client, so it is delivered but not forwarded.
    cNetMessageFlagMask_ExclusiveOnly = 0x400,   // sent only to the peer that the payload names
};

class KZMessageDataBase {
public:
    explicit KZMessageDataBase(u32 deliveryFlags) : mDeliveryFlags(deliveryFlags) {}
    virtual ~KZMessageDataBase() = default;
    KZMessageDataBase(const KZMessageDataBase&) = delete;
    KZMessageDataBase& operator=(const KZMessageDataBase&) = delete;

    // The source must hold the same value types. A network payload is copied, never shared.
    virtual void CopyFrom(const KZMessageDataBase* source) = 0;

    // Serialises the values in order, without a header, and stops at the first failure.
    virtual bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) = 0;

    virtual bool IsNetworkMessage() const { return false; }
    // Returns true if the network game decides who receives the message.
    virtual bool ShouldSendOverNetwork() const { return false; }
    // Returns the payload of a network message.
    virtual KZMessageData_NetworkBase* GetNetworkData() const;

    u32 mDeliveryFlags;

    KZ_MEMORY(Messages);

private:
    friend class KZMessageManager;
    bool mIsUnposted = false; // made by CreateMessageData and not yet owned by a message
};

template <typename... Values>
class KZMessageData final : public KZMessageDataBase {
public:
    explicit KZMessageData(u32 deliveryFlags) : KZMessageDataBase(deliveryFlags) {}
    ~KZMessageData() override;

    template <u32 Index = 0>
    auto& Value() {
        return std::get<Index>(mValues);
    }
    // Returns a pointer to the single value or payload, or to the tuple if there are several values.
    auto* GetValues() {
        if constexpr (sizeof...(Values) > 1)
            return &mValues;
        else if constexpr ((std::is_pointer_v<Values> && ...))
            return Value();
        else
            return &Value();
    }
    void SetValues(Values... values) { mValues = std::tuple<Values...>(std::move(values)...); }

    void CopyFrom(const KZMessageDataBase* source) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;
    bool IsNetworkMessage() const override;
    bool ShouldSendOverNetwork() const override;
    KZMessageData_NetworkBase* GetNetworkData() const override;

private:
    std::tuple<Values...> mValues{};
};

// Creates the data for a message of the type. Returns null if the type carries no data.
KZMessageDataBase* KZNewMessageData(MessageType type);

// Returns the data if it holds exactly these value types, and null otherwise.
template <typename... Values>
KZMessageData<Values...>* KZMessageDataCast(KZMessageDataBase* data) {
    if (!data || typeid(*data) != typeid(KZMessageData<Values...>))
        return nullptr;
    return static_cast<KZMessageData<Values...>*>(data);
}
