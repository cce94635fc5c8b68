#include "engine/core/kzgameobject.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzmessage.h"
#include "engine/messages/kzpost.h"
#include "engine/threads/kzframejob.h"
#include "engine/utilities/debug/kzlog.h"

namespace {

constexpr u32 cChunkTag = 0x4B5A474F; // "KZGO"
constexpr u32 cChunkVersion = 1;

} // namespace

KZGameObject::~KZGameObject() {
    for (KZComponent* component : mComponents)
        gpObjectManager->DeleteObject(component);
    for (KZComponent* component : mPendingComponents)
        gpObjectManager->DeleteObject(component);
}

KZComponent* KZGameObject::AddComponent(const KZClassType* type, const KZClassType* base) {
    KZ_ASSERT(gFrameJob != KZFrameJob::None,
              "KZGameObject::AddComponent can only be called from within the Update job");
    KZTypedClass* object = gpObjectManager->CreateObject(type);
    if (!object)
        return nullptr;
    if (!KZ_ASSERT(object->IsA(base), "We tried to create a component of type %s and that's not what we got!",
                   base->mName)) {
        gpObjectManager->DeleteObject(object);
        return nullptr;
    }
    auto* component = static_cast<KZComponent*>(KZCheckPointerValue(object));
    component->SetOwner(this);
    component->PostCreate();
    mPendingComponents.push_back(component);
    gpObjectManager->QueueComponentAdds(this);
    return component;
}

KZComponent* KZGameObject::FindComponent(const KZClassType* type, bool includeDisabled) const {
    const auto isMeant = [&](const KZComponent* component) {
        return (includeDisabled || component->IsEnabled()) && component->IsA(type);
    };
    for (KZComponent* component : mComponents) {
        if (isMeant(component))
            return component;
    }
    if (gFrameJob != KZFrameJob::Update)
        return nullptr;
    for (KZComponent* component : mPendingComponents) {
        if (isMeant(component))
            return component;
    }
    return nullptr;
}

void KZGameObject::ProcessComponentAdds() {
    KZ_ASSERT(gFrameJob == KZFrameJob::EndFrame, "%s can only be called from within the End Frame job",
              "KZGameObject::ProcessComponentAdds");
    mComponents.insert(mComponents.end(), mPendingComponents.begin(), mPendingComponents.end());
    mPendingComponents.clear();
}

f32 KZGameObject::GetAuraPropertyValue(KZAuraProperty property) {
    f32 value = 0.0f;
    mAuraPropertyBag.GetValue(property, &value);
    return value;
}

void KZGameObject::SetLocalVariable(const KZString& name, const KZString& value) {
    if (!name.IsEmpty() && !value.IsEmpty())
        mLocalVariables[name] = value;
}

void KZGameObject::AnimationTextEvent(const KZString& text) {
    KZLogPrintf(KZLogCategory::Animation, KZLogLevel::Verbose, "GameObject AnimationTextEvent: %s",
                text.GetUtf8Ptr());
}

bool KZGameObject::ShouldUpdate() {
    return mUpdateEnabled && !IsPaused() && !IsLoading();
}

void KZGameObject::FixedUpdate(f32 deltaTime) {
    FixedUpdateComponents(deltaTime);
    mAuraPropertyBag.Update(deltaTime);
}

void KZGameObject::PrefetchUpdate(u32 depth) const {
    if (depth == 0) {
        __builtin_prefetch(mComponents.data());
    } else if (depth == 1) {
        for (const KZComponent* component : mComponents)
            KZPrefetch(component, sizeof(KZComponent) + 16);
    }
    mAuraPropertyBag.Prefetch(depth);
}

void KZGameObject::Update(f32 deltaTime) {
    UpdateComponents(deltaTime);
}

void KZGameObject::AsyncUpdate(f32 deltaTime) {
    if (ShouldAsyncUpdate())
        AsyncUpdateComponents(deltaTime);
    SubmitVisualComponents();
}

bool KZGameObject::IsVisible() {
    return mVisible && !IsLoading();
}

void KZGameObject::UpdateComponents(f32 deltaTime) {
    for (KZComponent* component : mComponents) {
        if (component->IsEnabled())
            component->Update(deltaTime);
    }
}

void KZGameObject::FixedUpdateComponents(f32 deltaTime) {
    for (KZComponent* component : mComponents) {
        if (component->IsEnabled())
            component->FixedUpdate(deltaTime);
    }
}

void KZGameObject::AsyncUpdateComponents(f32 deltaTime) {
    for (KZComponent* component : mComponents) {
        if (component->IsEnabled())
            component->AsyncUpdate(deltaTime);
    }
}

void KZGameObject::SubmitVisualComponents() {
    if (!mVisible)
        return;
    for (KZComponent* component : mComponents) {
        if (component->IsEnabled())
            component->Submit();
    }
}

bool KZGameObject::ReceiveMessage(KZMessage* message) {
    for (KZComponent* component : mComponents) {
        if (message->IsHandled())
            return true;
        if (component->IsEnabled())
            component->HandleMessage(message);
    }
    return KZAssetLoader::ReceiveMessage(message);
}

void KZGameObject::RegisterMessages() {
    mAuraPropertyBag.mOwnerHandle = GetHandle();
}

void KZGameObject::HandleMessage(KZMessage* message) {
    switch (message->mType) {
        case MessageType::SetLocalVariable:
            if (const auto* data = KZRead<MessageType::SetLocalVariable>(message))
                SetLocalVariable(std::get<0>(*data), std::get<1>(*data));
            message->SetHandled();
            break;
        case MessageType::AuraStack:
            mAuraPropertyBag.ApplyAuraStack(message);
            break;
        case MessageType::AuraRemove:
            if (const auto* data = KZRead<MessageType::AuraRemove>(message))
                mAuraPropertyBag.RemoveAuraStacks(std::get<0>(*data), std::get<1>(*data));
            break;
        case MessageType::AuraRemoveAll:
            mAuraPropertyBag.RemoveAllAuras();
            break;
        default:
            break;
    }
    if (!message->IsHandled())
        KZAssetLoader::HandleMessage(message);
}

bool KZGameObject::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    u32 tag = cChunkTag;
    u32 version = cChunkVersion;
    if (!KZSerialize(context, stream, isWriting, &tag))
        return !isWriting; // older data ends here
    if (tag != cChunkTag) {
        stream->Skip(-static_cast<i64>(sizeof tag)); // older data may also continue with something else
        return true;
    }
    if (!KZSerialize(context, stream, isWriting, &version))
        return false;
    return version != cChunkVersion || mAuraPropertyBag.Serialize(context, stream, isWriting);
}
