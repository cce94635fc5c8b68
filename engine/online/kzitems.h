#pragma once

// The ids of the items that the player owns: internal ones, which play time earns and the profile stores, and
// online ones, which the item list grants. Every change posts OnlinePlayerItemsUpdated.

#include "engine/online/kzonlinefeature.h"

class KZItems : public KZOnlineFeature {
public:
    struct Award {
        u32 mItemId;
        f32 mWeight;
    };

    KZItems();

    // Appends the internal items and then the online ones, and returns the list's new size.
    u32 GetItems(KZArray<u32>* items) const;

    bool HasItem(u32 itemId) const;
    // Returns true until the online items have been received for the first time.
    virtual bool IsWaitingForItems() const { return false; }

    // These set the items that play time can earn, and the range of seconds that each item takes.
    virtual void SetAwardTable(const KZArray<Award>& awards) { mAwardTable = awards; }
    void SetCreditRange(f32 minimum, f32 maximum);
    void AwardInternalItem(u32 itemId);
    // Returns the awarded items that are new to the player since the last call. The profile remembers them until then.
    KZArray<u32> TakeNewItems();

    // Serialises the internal items as a block of the profile. A block that cannot be read changes nothing.
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;
    // Serialises only the block, without posting a message.
    static bool SerializeItemIds(KZSerializeContext* context, KZStream* stream, bool isWriting,
                                 KZArray<u32>* items);

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void Update(f32) override {}

protected:
    void SetOnlineItems(KZArray<u32> items);

private:
    void HandleAwardPlaytimeCredit(KZMessage* message);
    void CheckPlaytimeCredit(u32 player);
    void AwardRandomItem();

    KZArray<u32> mOnlineItems;
    KZArray<u32> mInternalItems;
    KZArray<Award> mAwardTable;
    f32 mMinThreshold = 0.0f, mMaxThreshold = 0.0f, mNextThreshold = 0.0f;

    KZ_CLASS(KZItems, KZOnlineFeature)
};

// Fetches the online items one second after the start, and again whenever the list changes.
class KZSteamItems : public KZItems {
public:
    bool IsWaitingForItems() const override { return mIsWaitingForItems; }
    void OnStoreOpened(host::online::Client* client) override;
    void Update(f32 deltaTime) override;

private:
    void OnItemList(const host::online::Response& response);

    f32 mRequestTimer = -1.0f; // negative while no request is scheduled
    bool mIsWaitingForItems = false;
    KZOnlineCall mRequest, mWatch;

    KZ_CLASS(KZSteamItems, KZItems)
};
