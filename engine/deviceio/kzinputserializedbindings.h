#pragma once

// The default keys and buttons of the actions.

#include "engine/fileio/kzrecord.h"

struct KZInputSerializedBindingItem : KZSerializable {
    KZString mGameFunctionName; // the name of the action
    KZString mInputSourceName;  // the key or button that is bound to it

    KZ_RECORD(KZInputSerializedBindingItem, KZSerializable, 0, 0xDAC147C4, mGameFunctionName,
              mInputSourceName)
};

struct KZInputSerializedBindings : KZSerializable {
    KZArray<KZInputSerializedBindingItem> mBindingList;

    KZ_RECORD(KZInputSerializedBindings, KZSerializable, 0, 0xED754E1C, mBindingList)
};
