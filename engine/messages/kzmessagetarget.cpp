#include "engine/messages/kzmessagetarget.h"

#include "engine/messages/kzpost.h"
#include "engine/networking/kznetworkobject.h"

KZMessageTarget::~KZMessageTarget() {
    if (mHandle != cNoHandle && gpMessageManager)
        gpMessageManager->UnsubscribeAll(mHandle);
}

void KZMessageTarget::Subscribe(MessageType type) {
    if (gpMessageManager)
        gpMessageManager->Subscribe(mHandle, type);
}

bool KZMessageTarget::Unsubscribe(MessageType type) {
    return gpMessageManager && gpMessageManager->Unsubscribe(mHandle, type);
}

void KZMessageTarget::SetHandle(RuntimeHandle handle) {
    mHandle = handle;
    if (!HearsBroadcasts())
        return;
    Subscribe(MessageType::EnginePause);
    RegisterMessages();
}

bool KZMessageTarget::ReceiveMessage(KZMessage* message) {
    if (!message->IsHandled())
        HandleMessage(message);
    return true;
}

void KZMessageTarget::SendToNetworkObject(KZStream* snapshot) {
    if (KZNetworkObject* networkObject = GetNetworkObject())
        networkObject->SerializeSnapshot(KZSnapshotKind::Full, snapshot, false);
}

void KZMessageTarget::HandleMessage(KZMessage* message) {
    if (const auto* data = KZRead<MessageType::EnginePause>(message))
        mPaused = std::get<0>(*data);
}
