#pragma once

// The hooks for scripted behaviour. The program has no script language. CallScript is where one would be
// connected, and it currently always returns false.

#include "engine/allocator/kzcontainers.h"
#include "engine/assets/kzasset.h"
#include "engine/core/kzcomponent.h"
#include "engine/core/kzmanager.h"
#include "engine/messages/kzmessagetypes.h"

#include <variant>

using KZScriptValue = std::variant<bool, i32, u32, f32, KZString>;
using KZScriptValues = KZArray<KZScriptValue>;

// Calls a function of the script object. Returns false if there is no such function.
bool CallScript(void* scriptObject, const char* function, const KZScriptValues& arguments,
                KZScriptValues* results);

class KZScriptManager : public KZManager {
public:
    KZScriptManager() { SetName("KZScriptManager"); }
    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;

    KZ_CLASS(KZScriptManager, KZManager)
};

// A component that asks its script which messages it handles, and passes the elapsed time to it.
class KZScriptComponent : public KZComponent {
public:
    ~KZScriptComponent() override;

    void PostCreate() override;
    virtual void OnTime();

    // Returns the name of the script function for each message type.
    const KZMap<MessageType, KZString>& GetHandlers() const { return mHandlers; }

private:
    KZSafePtr<KZAsset> mScriptAsset; // the component holds a reference to it
    void* mScriptObject = nullptr;
    bool mHasOnTime = false;
    bool mHasPostCreate = false;
    KZMap<MessageType, KZString> mHandlers;

    KZ_CLASS(KZScriptComponent, KZComponent)
};

extern KZScriptManager* gpScriptManager;
