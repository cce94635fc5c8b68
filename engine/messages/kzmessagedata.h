#pragma once

// What a message carries: up to a few values of plain types, strings, vectors or safe pointers, one payload
// record, or a pointer to one network payload, which the data then owns. The type of the message decides
// (kzmessagetypes.inc), and KZPost (kzpost.h) makes it.

#include "engine/allocator/kzalloctoplevel.h"
#include "engine/utilities/kztypes.h"
#include "engine/messages/kzmessagetypes.h"

#include <tuple>
#include <typeinfo>
#include <utility>

struct KZMessageData_NetworkBase;
class KZSerializeContext;
class KZStream;

// Whether and how a message crosses the network. The authority is the machine that hosts the game.
enum KZMessageDeliveryFlags : u32 {
    cNetMessageFlagMask_DeliverOnServer = 0x001, // and on a machine that plays alone
    cNetMessageFlagMask_DeliverOnClient = 0x002,
    cNetMessageFlagMask_SendFromServer = 0x004,
    cNetMessageFlagMask_SendFromClient = 0x008,
    cNetMessageFlagMask_Unreliable = 0x010,
    cNetMessageFlagMask_UnreliableFromClient = 0x020,
    cNetMessageFlagMask_AllowWhileLoading = 0x040,
    cNetMessageFlagMask_ClientLocalOnly = 0x100, // came from the authority: deliver, never send on
    cNetMessageFlagMask_ServerLocalOnly = 0x200, // came from a client: deliver, never send on
    cNetMessageFlagMask_ExclusiveOnly = 0x400,   // only to the peer that the payload names
};

class KZMessageDataBase {
public:
    explicit KZMessageDataBase(u32 deliveryFlags) : mDeliveryFlags(deliveryFlags) {}
    virtual ~KZMessageDataBase() = default;
    KZMessageDataBase(const KZMessageDataBase&) = delete;
    KZMessageDataBase& operator=(const KZMessageDataBase&) = delete;

    virtual u32 GetNumValues() const = 0;

    // The source must be data of the same values. A network payload is copied, never shared.
    virtual void CopyFrom(const KZMessageDataBase* source) = 0;

    // The values alone, in order, up to the first that fails.
    virtual bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) = 0;

    virtual bool IsNetworkMessage() const { return false; }
    // Whether the network game decides who receives the message.
    virtual bool ShouldSendOverNetwork() const { return false; }
    // The payload of a network message.
    virtual KZMessageData_NetworkBase* GetNetworkData() const;

    u32 mDeliveryFlags;

    KZ_MEMORY(Messages);

private:
    friend class KZMessageManager;
    bool mIsUnposted = false; // made by CreateMessageData and not yet on a message that owns it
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
    // A pointer to the one value or payload, or to the tuple of several values.
    auto* GetValues() {
        if constexpr (sizeof...(Values) > 1)
            return &mValues;
        else if constexpr ((std::is_pointer_v<Values> && ...))
            return Value();
        else
            return &Value();
    }
    void SetValues(Values... values) { mValues = std::tuple<Values...>(std::move(values)...); }

    u32 GetNumValues() const override { return sizeof...(Values); }
    void CopyFrom(const KZMessageDataBase* source) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;
    bool IsNetworkMessage() const override;
    bool ShouldSendOverNetwork() const override;
    KZMessageData_NetworkBase* GetNetworkData() const override;

private:
    std::tuple<Values...> mValues{};
};

// New data for a message of the type; null for one that carries nothing.
KZMessageDataBase* KZNewMessageData(MessageType type);

// The data when it holds exactly these values, else null.
template <typename... Values>
KZMessageData<Values...>* KZMessageDataCast(KZMessageDataBase* data) {
    if (!data || typeid(*data) != typeid(KZMessageData<Values...>))
        return nullptr;
    return static_cast<KZMessageData<Values...>*>(data);
}
