// The network game's part in a running match: who gets which game message, the server's periodic state, and the
// refresh of a client's network objects.

#include "engine/core/kzgamemanager.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kznetworkgame.h"
#include "engine/utilities/debug/kzlog.h"

namespace {

constexpr KZLogCategory cLog = KZLogCategory::Network;
constexpr f32 cGameStatePeriod = 0.05f;
constexpr f32 cRefreshPeriod = 5.0f; // at least; sending all network objects takes time and memory

KZApplicationMode* GetCurrentMode() {
    return gpGameManager ? gpGameManager->GetCurrentMode() : nullptr;
}

// An update is posted with cNoHandle and goes to the object manager, so neither handle gives it
// away and its type has to be tested.
bool IsAboutNetworkObject(const KZMessage& message, const KZMessageData_PropagatedMessage& payload) {
    return IsNetworkHandle(payload.mHandle) || IsNetworkHandle(message.mDestination) ||
           message.mType == MessageType::NetworkObjectUpdate;
}

template <MessageType Type>
void PostToPeer(KZNetworkConnection* connection) {
    auto* payload = KZCreate<KZMessageData_PropagatedMessage>();
    payload->mExclusiveTarget = connection;
    KZPost<Type>(cNetworkGameHandle, cNetworkGameHandle, payload);
}

} // namespace

// Decides from the delivery flags whether a message is handled here, sent to the peer, or both.
// Marking it as handled at the end stops local handling, so a message that is neither local nor
// remote is dropped.
void KZNetworkGame::Propagate(KZMessage* message) {
    auto* payload = static_cast<KZMessageData_PropagatedMessage*>(message->mData->GetNetworkData());
    const u32 flags = message->mData->mDeliveryFlags;
    KZ_ASSERT(flags != 0,
              "Propagated messages should always be defined with ADDNETMESSAGE and delivery flags");
    payload->mPropagated = true;
    const char* typeName = KZMessageManager::GetMessageTypeName(message->mType);
    const bool isLoaded = mMachine && mMachine->mLoaded;

    // On a machine that is no server and has no peer, this value stands for its own messages and
    // nothing is sent, so it acts as its own server.
    bool isLocal = flags & cNetMessageFlagMask_DeliverOnServer;
    bool isRemote = false;
    if (flags & (cNetMessageFlagMask_ClientLocalOnly | cNetMessageFlagMask_ServerLocalOnly)) {
        // The message came from the peer. Ignore it if it is left over from an earlier match or belongs to
        // none.
        isLocal = mMachine && mMachine->GetConnection() == payload->mConnection &&
                  (isLoaded || flags & cNetMessageFlagMask_AllowWhileLoading);
        if (!isLocal)
            KZLogPrintf(cLog, KZLogLevel::Verbose,
                        "STATE ERROR - Message (%s) received before we have finished loading and received "
                        "netgamestart",
                        typeName);
        else
            isLocal = mMachine->MayReceive(message->mType) && !GetListener().HoldBack(*message);
    } else if (mIsServer) {
        isRemote = flags & cNetMessageFlagMask_SendFromServer;
    } else if (mMachine) {
        // Until it has loaded, a client acts for itself.
        isLocal = flags & cNetMessageFlagMask_DeliverOnClient || (isLocal && !isLoaded);
        isRemote = flags & cNetMessageFlagMask_SendFromClient;
    }

    if (payload->mExclusiveTarget) {
        isLocal = false;
    } else if (flags & cNetMessageFlagMask_ExclusiveOnly) {
        constexpr const char* cText =
            "Attempted to send an cNetMessageFlagMask_ExclusiveOnly message without assigning its target";
        KZ_FAIL("%s", cText);
        KZLogPrintf(cLog, KZLogLevel::Error, "%s: %s", cText, typeName);
        isLocal = isRemote = false;
    }

    if (isRemote && MaySendToPeer(*message, *payload)) {
        // A local handle may stand for another object on the peer, so only the fixed handles below
        // cFirstRuntimeHandle and network handles may cross.
        KZ_ASSERT(
            message->mDestination < cFirstRuntimeHandle || IsNetworkHandle(message->mDestination),
            "Attempting to propagate a message which targets a locally unique handle - handle %d, type: %s",
            message->mDestination, typeName);
        LogMessageEvent(message->mType, KZLogLevel::Verbose, "Transmitting message to %s network frame: %d",
                        mMachine->GetConnection()->GetName().GetUtf8Ptr(), mMachine->mGameStateSequence);
        payload->mMessageTarget = message->mDestination;
        // The second flag counts only on a client. A message that has just that one is sent
        // reliably by the server and unreliably by the client.
        const u32 unreliable =
            cNetMessageFlagMask_Unreliable | (mIsServer ? 0u : u32{cNetMessageFlagMask_UnreliableFromClient});
        SendNetworkMessage(message->mType, message->mData, !(flags & unreliable));
    }
    if (!isLocal)
        message->SetHandled();
}

bool KZNetworkGame::MaySendToPeer(const KZMessage& message,
                                  const KZMessageData_PropagatedMessage& payload) const {
    const KZNetworkConnection* connection = mMachine ? mMachine->GetConnection() : nullptr;
    if (!connection || (payload.mExclusiveTarget && payload.mExclusiveTarget != connection))
        return false;
    const char* typeName = KZMessageManager::GetMessageTypeName(message.mType);
    // The peer is deleting its copies, and ResyncNetworkObjects will send the full state later, so
    // messages about them would find no target or be out of date. This comes before the loading
    // test, so that cNetMessageFlagMask_AllowWhileLoading does not bypass it.
    if (mMachine->mRefreshingNetworkObjects && IsAboutNetworkObject(message, payload)) {
        LogMessageEvent(message.mType, KZLogLevel::Verbose,
                        "Skipping connection (%s) because they are refreshing their network object table and "
                        "%s targets a network object",
                        connection->GetName().GetUtf8Ptr(), typeName);
        return false;
    }
    if (mMachine->mLoaded || message.mData->mDeliveryFlags & cNetMessageFlagMask_AllowWhileLoading)
        return true;
    KZLogPrintf(cLog, KZLogLevel::Verbose,
                "Message dropped because (%s) is not yet loaded - message type: %s",
                connection->GetName().GetUtf8Ptr(), typeName);
    return false;
}

void KZNetworkGame::UpdateReplication(f32 deltaTime) {
    if (!mMachine || !mMachine->mLoaded)
        return;
    // The answer to NetworkObjectDeleteAll waits until the map is unlocked, so that the server's
    // new objects do not meet old ones under the same handles. A map that was already empty was
    // never locked, and the answer then goes out at the first chance.
    if (mAwaitingRefresh && !gpObjectManager->IsNetworkObjectMapLocked()) {
        mAwaitingRefresh = false;
        PostToPeer<MessageType::NetworkObjectReadyForRefresh>(mMachine->GetConnection());
    }
    StartRefreshWhenDue();
    KZApplicationMode* mode = GetCurrentMode();
    // The timer comes last in the condition, so time counts only once the other tests have passed.
    if (!mIsServer || !mode || !mode->QueryNetworkGame() || (mGameStateTimer += deltaTime) < cGameStatePeriod)
        return;
    // At 0.12 seconds, two periods have passed: numPeriods is 2 and 0.02 seconds stay in the
    // timer, so the remainder counts towards the next state.
    const auto numPeriods = static_cast<u16>(mGameStateTimer / cGameStatePeriod);
    mGameStateTimer -= numPeriods * cGameStatePeriod;
    gpObjectManager->SendDirtyNetworkObjects();
    auto* state = KZCreate<KZMessageData_NetworkGameState>();
    if (!mode->OnNetworkEvent(state))
        return gpObjectManager->AddToDeleteList(state);
    // After a long frame, the number skips the states that were due, so that the client can tell the time by it.
    state->mSequenceNumber = mGameStateSendSequence += numPeriods;
    state->mStateFlags = GetStateFlags();
    state->mNetworkObjectCount = gpObjectManager->GetNumNetworkObjects();
    KZPost<MessageType::NetGameState>(GetHandle(), GetHandle(), state);
}

void KZNetworkGame::HandleGameState(KZMessageData_NetworkGameState* state) {
    if ((state->mStateFlags & 2) != GetStateFlags())
        return;
    // A late state must not turn back the number that GetLeadOverHost measures against.
    if (!IsSequenceNewer(state->mSequenceNumber, mMachine->mGameStateSequence))
        return KZLogPrintf(cLog, KZLogLevel::Verbose,
                           "Ignoring out of order game state sequence - current: %d, received: %d, from: %s",
                           mMachine->mGameStateSequence, state->mSequenceNumber, GetPeerName().GetUtf8Ptr());
    // Stored before the mode is checked, so that the number stays current even while no mode runs.
    mMachine->mGameStateSequence = state->mSequenceNumber;
    KZApplicationMode* mode = GetCurrentMode();
    if (!mode || mIsServer)
        return;
    if (const u32 count = gpObjectManager->GetNumNetworkObjects(); count != state->mNetworkObjectCount)
        KZLogPrintf(cLog, KZLogLevel::Warning,
                    "Our network object array (%u) is out of sync with the server (%u).", count,
                    state->mNetworkObjectCount);
    // The mode gets each state that comes this far, even when the counts agree. A difference is
    // only logged above.
    mode->OnNetworkObjectsOutOfSync(state);
}

// Compares the periods played here with the host's last number. With 3.01 seconds played and
// number 58, 60 - 58 = 2 periods give a lead of 0.1 seconds. A negative result means that the host
// is ahead.
f32 KZNetworkGame::GetLeadOverHost(f32 secondsPlayed) const {
    if (!mMachine || mIsServer)
        return 0.0f;
    const auto numPeriods = static_cast<u32>(secondsPlayed / cGameStatePeriod);
    // The cast keeps the low 16 bits, so a number that has wrapped still compares correctly: 65538
    // periods against number 1 gives 65537, which becomes 1. This holds while the two are less
    // than 32768 periods apart, about 27 minutes.
    return static_cast<i16>(numPeriods - mMachine->mGameStateSequence) * cGameStatePeriod;
}

void KZNetworkGame::RequestRefresh() {
    if (mMachine && !mIsServer)
        PostToPeer<MessageType::NetworkObjectRefreshAll>(mMachine->GetConnection());
}

void KZNetworkGame::StartRefreshWhenDue() {
    if (!mMachine->mWantsRefresh || mMachine->mSecondsUntilRefresh > 0.0f)
        return;
    mMachine->mWantsRefresh = false;
    mMachine->mSecondsUntilRefresh = cRefreshPeriod;
    // From here until the client answers, MaySendToPeer drops messages about network objects.
    mMachine->mRefreshingNetworkObjects = true;
    PostToPeer<MessageType::NetworkObjectDeleteAll>(mMachine->GetConnection());
}

// The delivery flags ensure that each of these messages reaches only the side that it is meant for.
void KZNetworkGame::HandleReplicationMessage(KZMessage* message) {
    KZNetworkConnection* connection = mMachine->GetConnection();
    const auto log = [&](const char* text) {
        KZLogPrintf(cLog, KZLogLevel::Info, "%s(%s)", text, GetPeerName().GetUtf8Ptr());
    };
    if (KZMessageData_NetworkGameState* state = KZRead<MessageType::NetGameState>(message)) {
        HandleGameState(state);
    } else if (message->mType == MessageType::NetworkObjectRefreshAll) {
        // A request that repeats one still waiting or running would only start a second refresh.
        if (mMachine->mWantsRefresh || mMachine->mRefreshingNetworkObjects)
            return log("Ignoring NetworkObjectRefreshAll because the client is already refreshing.");
        log("Client requesting NetworkObjectRefreshAll ");
        mMachine->mWantsRefresh = true;
        // Starts at once if the last refresh is long enough ago. Otherwise mWantsRefresh stays set
        // and UpdateReplication tries again.
        StartRefreshWhenDue();
    } else if (message->mType == MessageType::NetworkObjectDeleteAll) {
        KZLogPrintf(cLog, KZLogLevel::Info, "Received NetworkObjectDeleteAll");
        mAwaitingRefresh = true;
        gpObjectManager->DeleteAllNetworkObjects();
    } else if (message->mType == MessageType::NetworkObjectReadyForRefresh &&
               std::exchange(mMachine->mRefreshingNetworkObjects, false)) {
        log("Client indicating NetworkObjectReadyForRefresh ");
        // The exchange in the condition accepts one answer for each refresh and ignores further
        // ones. It also clears the flag before the resync, whose messages MaySendToPeer would
        // otherwise drop.
        gpObjectManager->ResyncNetworkObjects(connection);
    }
}
