#include "engine/messages/kzmessagetarget.h"

#include "engine/messages/kzmessagemanager.h"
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
    if (message->mType != MessageType::EnginePause)
        return;
    if (auto* data = message->GetData<bool, bool, bool>())
        mPaused = data->Value<0>();
}
