#pragma once

// The place of scripted behaviour. The program has no script language: CallScript is where one would be
// attached, and answers false until then.

#include "engine/allocator/kzcontainers.h"
#include "engine/assets/kzasset.h"
#include "engine/core/kzcomponent.h"
#include "engine/core/kzmanager.h"
#include "engine/messages/kzmessagetypes.h"

#include <variant>

using KZScriptValue = std::variant<bool, i32, u32, f32, KZString>;
using KZScriptValues = KZArray<KZScriptValue>;

// Calls the object's function. False when it has none.
bool CallScript(void* scriptObject, const char* function, const KZScriptValues& arguments,
                KZScriptValues* results);

class KZScriptManager : public KZManager {
public:
    KZScriptManager() { SetName("KZScriptManager"); }
    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;

    KZ_CLASS(KZScriptManager, KZManager)
};

// Asks its script which messages it handles, and tells it the time.
class KZScriptComponent : public KZComponent {
public:
    ~KZScriptComponent() override;

    void PostCreate() override;
    virtual void OnTime();

    // The script's function for each type of message.
    const KZMap<MessageType, KZString>& GetHandlers() const { return mHandlers; }

private:
    KZSafePtr<KZAsset> mScriptAsset; // with a reference
    void* mScriptObject = nullptr;
    bool mHasOnTime = false;
    bool mHasPostCreate = false;
    KZMap<MessageType, KZString> mHandlers;

    KZ_CLASS(KZScriptComponent, KZComponent)
};

extern KZScriptManager* gpScriptManager;
