#pragma once

// Maps the player's inputs to actions. Game code asks about an action, not about a key:
//     if (gpInputBindingTable->WasPressed(KZBindingId::GameplayTogglePIP))
//         TogglePictureInPicture();
// An action may have many inputs on several devices, and the device mask selects which devices count. The
// table does not change once the bindings file has loaded, so any job may query it.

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
    // Creates the table with the default inputs.
    KZInputBindingTable();

    bool IsDown(KZBindingId id, u32 devices = cAnyDevice) const;
    bool WasPressed(KZBindingId id, u32 devices = cAnyDevice) const;
    bool WasReleased(KZBindingId id, u32 devices = cAnyDevice) const;
    KZVector2 GetAxisValue(KZAxisBindingId id) const;

    bool IsButtonInBinding(u32 inputCode, KZBindingId id) const;
    // Returns null if there is no such binding.
    const KZInputBinding* FindBinding(const KZString& name) const;

    // Takes the exact name of the binding and the name of the input, as they appear in the bindings file.
    void AddInputToBinding(const KZString& bindingName, const KZString& inputName);

    KZ_MEMORY(DeviceIO);

private:
    struct AxisBinding {
        KZString mName;
        KZArray<const KZInputElement*> mSticks; // only the first one is used
    };

    void AddBinding(KZBindingId id, const char* name, std::initializer_list<KZInputCode> inputs);
    static void AddStick(AxisBinding* binding, const KZString& stickName);
    void AddInput(KZInputBinding* binding, const KZString& inputName);
    const KZInputBinding* FindBinding(KZBindingId id) const;
    template <class Condition>
    bool HasInput(KZBindingId id, u32 devices, Condition&& condition) const;

    KZMap<KZBindingId, KZInputBinding> mBindings;
    AxisBinding mAxisBindings[2]; // indexed by id
};

extern KZInputBindingTable* gpInputBindingTable;
