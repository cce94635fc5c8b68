#include "engine/online/kzitems.h"

#include "engine/core/kzstatsmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/math/kzrandom.h"
#include "engine/messages/kzpost.h"
#include "host/online/client.h"
#include "host/online/itemlist.h"

#include <algorithm>

namespace {

constexpr u32 cBlockVersion = 1;
constexpr const char* cNewItems = "NewItems";
constexpr f32 cMinAwardWeight = 0.01f;
constexpr f32 cFirstRequestDelay = 1.0f, cRepeatDelay = 10.0f, cChangeDelay = 0.1f;

// Awards depend on the player's earlier games, so they must not use the random stream that decides this game.
f32 DrawFraction() {
    return gCosmeticRandom.NextFraction();
}

// Without this, the list of new items would belong to the saved games.
void KeepNewItemsInProfile() {
    gpStatsManager->SetNamedStatSaveOptions(cNewItems, cStatSaveOption_Profile);
}

} // namespace

KZItems::KZItems() {
    SetCreditRange(1000.0f, 1500.0f);
}

u32 KZItems::GetItems(KZArray<u32>* items) const {
    items->insert(items->end(), mInternalItems.begin(), mInternalItems.end());
    items->insert(items->end(), mOnlineItems.begin(), mOnlineItems.end());
    return static_cast<u32>(items->size());
}

bool KZItems::HasItem(u32 itemId) const {
    return std::ranges::count(mInternalItems, itemId) || std::ranges::count(mOnlineItems, itemId);
}

void KZItems::SetOnlineItems(KZArray<u32> items) {
    mOnlineItems = std::move(items);
    KZPost<MessageType::OnlinePlayerItemsUpdated>(GetHandle(), cSubscribers);
}

void KZItems::SetCreditRange(f32 minimum, f32 maximum) {
    mMinThreshold = minimum;
    mMaxThreshold = maximum;
    mNextThreshold = minimum + (maximum - minimum) * DrawFraction();
}

void KZItems::RegisterMessages() {
    Subscribe(MessageType::AwardPlaytimeCredit);
}

void KZItems::HandleMessage(KZMessage* message) {
    if (message->mType == MessageType::AwardPlaytimeCredit)
        HandleAwardPlaytimeCredit(message);
    if (!message->IsHandled())
        KZOnlineFeature::HandleMessage(message);
}

void KZItems::HandleAwardPlaytimeCredit(KZMessage* message) {
    const auto* values = KZRead<MessageType::AwardPlaytimeCredit>(message);
    if (!KZ_ASSERT(values, "HandleAwardPlaytimeCredit(): Invalid message data."))
        return;
    const auto [player, credit] = *values;
    if (!gpStatsManager->HasStat(player, KZStat::OnlineItemPlaytimeCredit))
        gpStatsManager->SetStatValue(player, KZStat::OnlineItemPlaytimeCredit, 0.0f);
    gpStatsManager->IncrementStatValue(player, KZStat::OnlineItemPlaytimeCredit, credit);
    CheckPlaytimeCredit(player);
}

void KZItems::CheckPlaytimeCredit(u32 player) {
    const f32 credit = gpStatsManager->GetStatValue(player, KZStat::OnlineItemPlaytimeCredit);
    if (credit < mNextThreshold || !gpStatsManager->HasStat(player, KZStat::OnlineItemPlaytimeCredit))
        return;
    KZLogPrintf(KZLogCategory::ItemSystem, KZLogLevel::Verbose,
                "Awarding an item for playtime credit of %.2f", static_cast<f64>(credit));
    // The award saves the profile, which must not keep the credit that has just been spent.
    gpStatsManager->SetStatValue(player, KZStat::OnlineItemPlaytimeCredit, 0.0f);
    AwardRandomItem();
    SetCreditRange(mMinThreshold, mMaxThreshold);
}

void KZItems::AwardRandomItem() {
    f32 totalWeight = 0.0f;
    for (const Award& award : mAwardTable)
        totalWeight += award.mWeight;
    const f32 target = DrawFraction() * totalWeight;
    f32 sum = 0.0f;
    for (const Award& award : mAwardTable) {
        if (award.mWeight > cMinAwardWeight && (sum += award.mWeight) >= target)
            return AwardInternalItem(award.mItemId);
    }
}

void KZItems::AwardInternalItem(u32 itemId) {
    KZLogPrintf(KZLogCategory::Online, KZLogLevel::Verbose, "Awarding internal item %d to player.", itemId);
    if (!HasItem(itemId)) {
        KeepNewItemsInProfile();
        gpStatsManager->AppendNamedStatArrayValue(1, cNewItems, static_cast<f32>(itemId));
    }
    mInternalItems.push_back(itemId);
    KZPost<MessageType::InternalPlayerItemsEdited>(GetHandle(), cSubscribers);
    KZPost<MessageType::OnlinePlayerItemsUpdated>(GetHandle(), cSubscribers);
}

KZArray<u32> KZItems::TakeNewItems() {
    const KZArray<f32> items = gpStatsManager->GetNamedStatArray(1, cNewItems);
    if (items.empty())
        return {};
    gpStatsManager->ClearNamedStatArray(1, cNewItems);
    KZPost<MessageType::InternalPlayerItemsEdited>(GetHandle(), cSubscribers); // has the profile saved
    return {items.begin(), items.end()};
}

bool KZItems::SerializeItemIds(KZSerializeContext* context, KZStream* stream, bool isWriting,
                               KZArray<u32>* items) {
    u32 version = cBlockVersion;
    return KZSerialize(context, stream, isWriting, &version) &&
           (version != cBlockVersion || KZSerialize(context, stream, isWriting, items));
}

bool KZItems::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    if (!stream)
        return false;
    KZArray<u32> items = mInternalItems;
    const bool ok = SerializeItemIds(context, stream, isWriting, &items);
    if (ok)
        mInternalItems = std::move(items);
    if (!isWriting) {
        KeepNewItemsInProfile();
        KZPost<MessageType::OnlinePlayerItemsUpdated>(GetHandle(), cSubscribers);
    }
    return ok;
}

void KZSteamItems::OnStoreOpened(host::online::Client* client) {
    mRequestTimer = cFirstRequestDelay;
    mIsWaitingForItems = true;
    mWatch = client->WatchItemList([this] {
        KZLogPrintf(KZLogCategory::ItemSystem, KZLogLevel::Verbose,
                    "Received message: k_EMsgItemAPI_Notify_ItemsChanged; requesting all items");
        if (mRequestTimer < 0.0f)
            mRequestTimer = cChangeDelay;
    });
}

void KZSteamItems::Update(f32 deltaTime) {
    if (mRequestTimer < 0.0f || (mRequestTimer -= deltaTime) >= 0.0f)
        return;
    mRequestTimer = cRepeatDelay;
    KZLogPrintf(KZLogCategory::ItemSystem, KZLogLevel::Verbose,
                "Sending request message: k_EMsgItemAPI_Request_GetAllItems: Item msg: %s", "{}");
    mRequest = KZGetOnlineClient()->Read(host::online::ListItems{},
                                         [this](const host::online::Response& list) { OnItemList(list); });
}

void KZSteamItems::OnItemList(const host::online::Response& response) {
    mIsWaitingForItems = false;
    if (!response.IsOk()) {
        KZLogPrintf(KZLogCategory::ItemSystem, KZLogLevel::Error,
                    "Error retrieving item message: 0x%x; message size = %zu",
                    static_cast<u32>(response.status), response.itemList.size());
        return;
    }
    mRequestTimer = -1.0f;
    KZLogPrintf(KZLogCategory::ItemSystem, KZLogLevel::Verbose,
                "Received message: k_EMsgItemAPI_Response_GetAllItems: Item msg: %s",
                response.itemList.c_str());
    std::string mistake;
    const auto list = host::online::ParseItemList(response.itemList, &mistake);
    if (!list) {
        KZLogPrintf(KZLogCategory::ItemSystem, KZLogLevel::Error,
                    "Failed parsing msg: k_EMsgItemAPI_Response_GetAllItems: Item msg: %s",
                    response.itemList.c_str());
        return;
    }
    KZLogPrintf(KZLogCategory::ItemSystem, KZLogLevel::Verbose,
                "Succeeded parsing message: k_EMsgItemAPI_Response_GetAllItems: Items found: %zu",
                list->size());
    KZArray<u32> items;
    for (const host::online::Item& item : *list) {
        KZLogPrintf(KZLogCategory::ItemSystem, KZLogLevel::Verbose, "Item %zu = %d; steam itemID = %s",
                    items.size(), item.kind, item.id.c_str());
        items.push_back(static_cast<u32>(item.kind));
    }
    SetOnlineItems(std::move(items));
}
