#include "game/networking/chosenitems.h"

#include "engine/online/kzlobbies.h"
#include "game/core/descriptions/itemdescription.h"
#include "game/core/progress/itemsystem.h"
#include "game/core/towers/towersystem.h"
#include "game/ui/gameui.h"

namespace {

const char* GetKey(bool isOwner) {
    return isOwner ? "owneritems" : "memberitems";
}

} // namespace

void PublishChosenItems() {
    KZLobby* lobby = KZGetCurrentLobby();
    if (!lobby)
        return;
    KZString ids = ","; // A member cannot write an empty value.
    for (const u32 id : gpGameUI->mSelections.mUserLoadoutItemIds)
        ids += KZFormat("%u,", id);
    lobby->SetLobbyData(GetKey(IsLobbyOwner()), ids, KZGetLocalUserId());
}

KZArray<u32> GetRivalsItems() {
    const KZLobby* lobby = KZGetCurrentLobby();
    KZString ids;
    if (!lobby || !lobby->GetLobbyData(GetKey(!IsLobbyOwner()), &ids))
        return {};
    KZArray<KZString> words;
    ids.Tokenize(",", &words);
    KZArray<u32> items;
    KZSet<KZString> towerTypes;
    for (const KZString& word : words) {
        const ItemDescription* item = gItemSystem->FindItemById(static_cast<u32>(word.ToInt()));
        if (item && gTowerSystem->GetTowerDescription(item->mTowerTypeName, 0) &&
            towerTypes.insert(item->mTowerTypeName).second)
            items.push_back(item->mId);
    }
    return gpGameUI->LeaveOutForbidden(std::move(items));
}
