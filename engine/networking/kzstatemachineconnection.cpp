#include "engine/networking/kzstatemachineconnection.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kznetworkgame.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/online/kzuserstorage.h"
#include "engine/utilities/debug/kzlog.h"

namespace KZStateMachineConnection {

namespace {

using enum StateId;

constexpr KZLogCategory cLog = KZLogCategory::Network;
constexpr f32 cSettingsRequestPeriod = 3.0f;

// The most messages of one type that a peer may send in a second. A player cannot press keys as fast as this. A host
// reports without limit what happens to the mobs, but each of the other effects creates something new.
constexpr u32 cMostRequests = 100, cMostEffects = 200;
constexpr MessageType cEffects[] = {MessageType::SpawnMobTeleportBeamAtPos,
                                    MessageType::SpawnParticleEffectAtPos, MessageType::TriggerPositionEvent,
                                    MessageType::FireSpecialWeapon};

KZUserStorage* GetUserStorage() {
    return gpOnlineManager ? gpOnlineManager->GetUserStorage() : nullptr;
}

} // namespace

class Connection::ConnectionState : public KZState {
public:
    ConnectionState(Connection* machine, StateId id) : KZState(machine), mMachine(*machine), mStateId(id) {}

    void Enter() override { mMachine.EnterState(mStateId); }
    void Update(f32 deltaTime) override { mMachine.UpdateState(mStateId, deltaTime); }
    void UpdateSecondary(KZMessage* message) override { mMachine.HandleMessageInState(mStateId, message); }

    KZ_MEMORY(Networking);

private:
    Connection& mMachine;
    StateId mStateId;
};

Connection::Connection(KZNetworkGame& game, KZNetworkConnection* connection, bool isServer)
    : mRefreshingNetworkObjects(isServer), mGame(game), mConnection(connection) {
    const StateId first = isServer ? ServerConnecting : ClientConnecting;
    const StateId last = isServer ? ServerRunning : ClientRunning;
    for (u32 id = static_cast<u32>(first); id <= static_cast<u32>(last); ++id)
        AddState(mStatesById[StateId{id}] = new ConnectionState(this, StateId{id}));
    GoTo(first);
}

void Connection::OnUpdate(f32 deltaTime) {
    mSecondsUntilRefresh -= deltaTime;
    if ((mSecond += deltaTime) < 1.0f)
        return;
    mSecond = 0.0f;
    mReceived.clear();
}

bool Connection::MayReceive(MessageType type) {
    const bool isFromServer = mConnection && mConnection->mIsToServer;
    if (isFromServer && std::ranges::count(cEffects, type) == 0)
        return true;
    return ++mReceived[type] <= (isFromServer ? cMostEffects : cMostRequests);
}

void Connection::EnterState(StateId id) {
    mSecondsWithoutAnswer = 0.0f;
    if (id == ClientLoading) {
        if (!mGame.GetListener().IsMissionPlayable(mGame.mSettings.mMissionName)) {
            mIsMissionMissing = true;
            return;
        }
        gpObjectManager->DeleteAllNetworkObjects();
    } else if (id == ClientRunning) {
        mGame.SetStatus(KZNetworkGame::Status::Started);
    } else if (id == ServerExchangeSettings) {
        mGame.SendSettings();
    } else if (id == ServerWaitingToStart) {
        mLoaded = true;
        mRefreshingNetworkObjects = false;
        mGame.SendToPeer<MessageType::NetGameStart>();
        if (mConnection)
            gpObjectManager->ResyncNetworkObjects(mConnection);
        GoTo(ServerRunning);
    }
    mGame.GetListener().OnStateEntered(id);
}

void Connection::UpdateState(StateId id, f32 deltaTime) {
    if (!mConnection)
        return;
    if (id == ClientConnecting) {
        GoTo(ClientExchangeSettings);
    } else if (id == ClientExchangeSettings) {
        if (mHasSettings || (mSettingsRequestTimer += deltaTime) < cSettingsRequestPeriod)
            return;
        mSettingsRequestTimer = 0.0f;
        mGame.SendToPeer<MessageType::NetGameReadyForSettings>();
    } else if (id == ClientLoading) {
        if (!mGame.GetListener().IsWorldReady() || gpObjectManager->IsNetworkObjectMapLocked())
            return;
        KZ_ASSERT(gpObjectManager->GetNumNetworkObjects() == 0,
                  "We should not be sending NetGameLoaded until our network object map has been purged!");
        mLoaded = true;
        mGame.SendToPeer<MessageType::NetGameLoaded, KZMessageData_NetworkGameLoaded>();
        KZLogPrintf(cLog, KZLogLevel::Info, "Sent loaded message.");
        GoTo(ClientWaitingToStart);
    } else if (id == ServerConnecting) {
        if (const KZUserStorage* storage = GetUserStorage(); storage && storage->IsCloudSyncInProgress())
            KZLogPrintf(cLog, KZLogLevel::Info,
                        "Connection (%s) state advance held while cloud sync is in progress.",
                        mConnection->GetName().GetUtf8Ptr());
        else if (!mGame.GetListener().GetMissionName().IsEmpty())
            GoTo(ServerExchangeSettings);
    } else if (id == ServerExchangeSettings) {
        mSecondsWithoutAnswer += deltaTime;
    } else if (id == ServerLoading && mGame.GetListener().IsWorldReady()) {
        GoTo(ServerWaitingToStart);
    }
}

void Connection::HandleMessageInState(StateId id, KZMessage* message) {
    const MessageType type = message->mType;
    if (id == ClientConnecting || id == ClientExchangeSettings) {
        HandleSettings(message); // The settings may arrive with the connection.
    } else if (id == ClientWaitingToStart && type == MessageType::NetGameStart) {
        KZ_ASSERT(!gpObjectManager->IsNetworkObjectMapLocked(),
                  "Our network object map should not still be locked at this time. This indicates that we "
                  "sent our NetGameLoaded message too soon.");
        GoTo(ClientRunning);
        message->SetHandled();
    } else if (id == ServerExchangeSettings && type == MessageType::NetGameReadyForSettings) {
        mGame.SendSettings();
    } else if (id == ServerExchangeSettings && type == MessageType::NetGameLoaded) {
        GoTo(mGame.GetListener().IsWorldReady() ? ServerWaitingToStart : ServerLoading);
        message->SetHandled();
    } else if ((id == ServerRunning && type == MessageType::NetGameReadyForSettings) ||
               (id == ClientRunning && type == MessageType::NetGameSettings)) {
        mGame.GetListener().OnPeerWantsAnotherMatch();
    }
}

void Connection::HandleSettings(KZMessage* message) {
    if (message->mType == MessageType::CloudDownloadFail && mHasSettings)
        mIsMissionMissing = true;
    if (const auto* download = KZRead<MessageType::CloudDownloadSuccess>(message); download && mHasSettings) {
        message->SetHandled();
        if (std::get<u64>(*download) == 0)
            return KZLogPrintf(KZLogCategory::StateMachines, KZLogLevel::Error, "RemoteContextLoad error.");
        KZLogPrintf(KZLogCategory::StateMachines, KZLogLevel::Info,
                    "CloudDownloadComplete. Entering loading state");
        return GoTo(ClientLoading);
    }
    const KZMessageData_NetworkGameSettings* settings = KZRead<MessageType::NetGameSettings>(message);
    if (!settings)
        return;
    message->SetHandled();
    if (std::exchange(mHasSettings, true))
        return;
    KZLogPrintf(cLog, KZLogLevel::Info, "Received settings message.");
    mGame.mSettings = *settings;
    KZUserStorage* storage = GetUserStorage();
    const u64 owner = settings->mStorageContext.mUserID;
    if (!settings->mContextValid || owner == 0 || !storage) {
        KZLogPrintf(cLog, KZLogLevel::Info, "No remote context received. Entering loading state");
        return GoTo(ClientLoading);
    }
    auto* context = KZCreate<KZRemoteStorageContext>();
    *context = settings->mStorageContext;
    // Only this player may change this player's own files.
    if (owner == gpOnlineManager->GetCurrentUser()->GetUserId()) {
        gpObjectManager->AddToDeleteList(context);
        context = nullptr;
    }
    if (context && (context = storage->RegisterContext(context, true, false)))
        storage->RetrieveRemoteFiles(context, false, MessageType::CloudDownloadSuccess,
                                     MessageType::CloudDownloadFail);
    else
        mIsMissionMissing = true;
}

} // namespace KZStateMachineConnection
