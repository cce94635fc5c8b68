#pragma once

// What the player's inputs mean. Game code asks whether an action was asked for, not for a key:
//     if (gpInputBindingTable->WasPressed(KZBindingId::GameplayTogglePIP))
//         TogglePictureInPicture();
// One action may have many inputs, of several devices; the device mask says whose count. Once the bindings
// file has loaded the table no longer changes, and any job may ask.

#include "engine/deviceio/kzinputtable.h"

enum class KZBindingId : u32 {
#define KZ_BINDING(name, ...) name,
#define KZ_DEV_BINDING(name, ...) name,
#include "engine/deviceio/kzbindings.inc"
};
enum class KZAxisBindingId : u32 { CameraRot, CameraPan };

struct KZInputBinding {
    KZBindingId mId;
    KZString mName;
    KZArray<const KZInputElement*> mInputs;
};

class KZInputBindingTable {
public:
    // With the default inputs.
    KZInputBindingTable();

    bool IsDown(KZBindingId id, u32 devices = cAnyDevice) const;
    bool WasPressed(KZBindingId id, u32 devices = cAnyDevice) const;
    bool WasReleased(KZBindingId id, u32 devices = cAnyDevice) const;
    KZVector2 GetAxisValue(KZAxisBindingId id) const;

    bool IsButtonInBinding(u32 inputCode, KZBindingId id) const;
    // Null for none.
    const KZInputBinding* FindBinding(const KZString& name) const;

    // By the binding's exact name and that of the input, as the bindings file has them.
    void AddInputToBinding(const KZString& bindingName, const KZString& inputName);

    KZ_MEMORY(DeviceIO);

private:
    struct AxisBinding {
        KZString mName;
        KZArray<const KZInputElement*> mSticks; // the first one counts
    };

    void AddBinding(KZBindingId id, const char* name, std::initializer_list<KZInputCode> inputs);
    static void AddStick(AxisBinding* binding, const KZString& stickName);
    void AddInput(KZInputBinding* binding, const KZString& inputName);
    const KZInputBinding* FindBinding(KZBindingId id) const;
    template <class Condition>
    bool HasInput(KZBindingId id, u32 devices, Condition&& condition) const;

    KZMap<KZBindingId, KZInputBinding> mBindings;
    AxisBinding mAxisBindings[2]; // by id
};

extern KZInputBindingTable* gpInputBindingTable;
