#include "engine/deviceio/kzinputbindingtable.h"

#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <algorithm>

KZInputBindingTable* gpInputBindingTable = nullptr;

KZInputBindingTable::KZInputBindingTable() {
    const bool isDeveloper = gpCommandLineArgs->GetInt(KZOption::Dev) != 0;
#define KZ_BINDING(name, ...) AddBinding(KZBindingId::name, #name, {__VA_ARGS__});
#define KZ_DEV_BINDING(name, ...) \
    if (isDeveloper)              \
        AddBinding(KZBindingId::name, #name, {__VA_ARGS__});
#include "engine/deviceio/kzbindings.inc"
    mAxisBindings[0] = {"CameraRot", {gpInputTable->GetStick(1)}};
    mAxisBindings[1] = {"CameraPan", {gpInputTable->GetStick(0)}};
}

void KZInputBindingTable::AddBinding(KZBindingId id, const char* name,
                                     std::initializer_list<KZInputCode> inputs) {
    KZInputBinding& binding = mBindings[id];
    binding.mId = id;
    binding.mName = name;
    for (const KZInputCode code : inputs) {
        for (const KZInputElement& element : gpInputTable->GetElements(code))
            binding.mInputs.push_back(&element);
    }
}

// Queries.

const KZInputBinding* KZInputBindingTable::FindBinding(KZBindingId id) const {
    const auto binding = mBindings.find(id);
    return binding != mBindings.end() ? &binding->second : nullptr;
}

const KZInputBinding* KZInputBindingTable::FindBinding(const KZString& name) const {
    const auto binding =
        std::ranges::find_if(mBindings, [&](const auto& entry) { return entry.second.mName == name; });
    return binding != mBindings.end() ? &binding->second : nullptr;
}

template <class Condition>
bool KZInputBindingTable::HasInput(KZBindingId id, u32 devices, Condition&& condition) const {
    const KZInputBinding* binding = FindBinding(id);
    return binding && std::ranges::any_of(binding->mInputs, [&](const KZInputElement* input) {
               return (input->mDevice & devices) && condition(*input);
           });
}

bool KZInputBindingTable::IsDown(KZBindingId id, u32 devices) const {
    return HasInput(id, devices, [](const KZInputElement& input) { return input.IsDown(); });
}

bool KZInputBindingTable::WasPressed(KZBindingId id, u32 devices) const {
    return HasInput(id, devices, [](const KZInputElement& input) { return input.WasPressed(); });
}

bool KZInputBindingTable::WasReleased(KZBindingId id, u32 devices) const {
    return HasInput(id, devices, [](const KZInputElement& input) { return input.WasReleased(); });
}

bool KZInputBindingTable::IsButtonInBinding(u32 inputCode, KZBindingId id) const {
    return HasInput(id, cAnyDevice,
                    [=](const KZInputElement& input) { return input.mInputCode == inputCode; });
}

KZVector2 KZInputBindingTable::GetAxisValue(KZAxisBindingId id) const {
    return mAxisBindings[static_cast<u32>(id)].mSticks[0]->GetStickValue();
}

// The bindings file.

void KZInputBindingTable::AddInputToBinding(const KZString& bindingName, const KZString& inputName) {
    for (AxisBinding& binding : mAxisBindings) {
        if (binding.mName == bindingName)
            return AddStick(&binding, inputName);
    }
    if (const KZInputBinding* binding = FindBinding(bindingName))
        return AddInput(&mBindings[binding->mId], inputName);
    KZLogPrintf(KZLogCategory::Input, KZLogLevel::Warning,
                "Could not find binding [%s] when adding input[%s]", bindingName.GetUtf8Ptr(),
                inputName.GetUtf8Ptr());
}

void KZInputBindingTable::AddStick(AxisBinding* binding, const KZString& stickName) {
    if (const KZInputElement* stick = gpInputTable->FindStickByName(stickName))
        binding->mSticks.push_back(stick);
    else
        KZLogPrintf(KZLogCategory::Input, KZLogLevel::Warning,
                    "Could not find stick named [%s] to bind to [%s]", stickName.GetUtf8Ptr(),
                    binding->mName.GetUtf8Ptr());
}

void KZInputBindingTable::AddInput(KZInputBinding* binding, const KZString& inputName) {
    const KZInputElement* input = gpInputTable->FindElementByName(inputName);
    if (!input) {
        KZLogPrintf(KZLogCategory::Input, KZLogLevel::Warning,
                    "Could not find button named [%s] to bind to [%s]", inputName.GetUtf8Ptr(),
                    binding->mName.GetUtf8Ptr());
    } else if (IsButtonInBinding(input->mInputCode, binding->mId)) {
        KZLogPrintf(KZLogCategory::Input, KZLogLevel::Verbose, "Binding [%s] already has button [%s]",
                    binding->mName.GetUtf8Ptr(), input->mName);
    } else {
        KZLogPrintf(KZLogCategory::Input, KZLogLevel::Verbose, "Adding button [%s] to binding [%s]",
                    inputName.GetUtf8Ptr(), binding->mName.GetUtf8Ptr());
        binding->mInputs.push_back(input);
    }
}
