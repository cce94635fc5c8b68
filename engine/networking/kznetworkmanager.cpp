#include "engine/networking/kznetworkmanager.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzmessagemanager.h"
#include "engine/messages/kznetworkgamepayloads.h"
#include "engine/networking/kzenet.h"
#include "engine/networking/kzenetgamesearch.h"
#include "engine/networking/kznetworkgame.h"
#include "engine/networking/kzsteam.h"
#include "engine/networking/kzsteamgamesearch.h"
#include "engine/networking/networksettings.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <algorithm>
#include <utility>

KZNetworkManager* gpNetworkManager = nullptr;

namespace {

// Further events wait for the next update, so that a peer that floods us cannot stall the frame.
constexpr u32 cMostEventsPerUpdate = 4096;

bool InitializeHostProvider(KZNetworkHostProvider provider) {
    switch (provider) {
        case KZNetworkHostProvider::ENet:
            return KZENet::Initialize();
        case KZNetworkHostProvider::Steam:
            return true;
        default:
            return KZ_FAIL("Not Implemented.");
    }
}

KZNetworkHostProvider FindHostProvider(const KZString& name) {
    constexpr std::pair<const char*, KZNetworkHostProvider> cProviders[] = {
        {"Steam", KZNetworkHostProvider::Steam},
        {"XboxOne", KZNetworkHostProvider::XboxOne},
        {"PS4Net", KZNetworkHostProvider::PS4Net},
        {"ENet", KZNetworkHostProvider::ENet},
    };
    for (const auto& [text, provider] : cProviders) {
        if (name == text)
            return provider;
    }
    return KZNetworkHostProvider::None;
}

// Each type of propagated message may travel only in the directions that its flags allow.
bool MaySend(const KZNetworkConnection& sender, u32 deliveryFlags) {
    return deliveryFlags &
           (sender.mIsToServer ? cNetMessageFlagMask_SendFromServer : cNetMessageFlagMask_SendFromClient);
}

// Anybody can send a datagram, so it may only ask for games or announce one.
bool MayBeDatagram(MessageType type, const KZMessageData_NetworkBase& payload) {
    return payload.mMessageTarget == cNetworkGameSearchHandle &&
           (type == MessageType::NetGameRequestHostStatus || type == MessageType::NetGameHostStatus);
}

} // namespace

KZNetworkMonitor::~KZNetworkMonitor() {
    if (mHost)
        gpNetworkManager->RemoveMonitor(this);
}

KZNetworkManager::KZNetworkManager() {
    SetName("KZNetworkManager");
}

u32 KZNetworkManager::Initialize(const KZManagerInitParams* params) {
    const u32 result = KZManager::Initialize(params);
    InitializeHostProvider(KZNetworkHostProvider::Steam);
    InitializeHostProvider(KZNetworkHostProvider::ENet);
    mSettings = AddRequiredAsset(gGlobalSettingsPath);
    StartLoad();
    return result;
}

void KZNetworkManager::OnLoadComplete() {
    SetNetworkGame(KZCreate<KZNetworkGame>());
    ChooseHostProvider();
}

void KZNetworkManager::ChooseHostProvider() {
    const KZGlobalSettings* global = gGlobalSettings;
    const auto* settings = global ? KZCheckedCast<NetworkSettings>(global->GetNetworkSettings()) : nullptr;
    const KZString name = settings ? settings->mNetworkHostProvider : KZString();
    const bool isDirect =
        gpCommandLineArgs->IsSpecified(KZOption::Host) || gpCommandLineArgs->IsSpecified(KZOption::JoinHost);
    const KZNetworkHostProvider provider = isDirect ? KZNetworkHostProvider::ENet : FindHostProvider(name);
    KZ_ASSERT(provider != KZNetworkHostProvider::None, "Invalid network host provider: \"%s\"",
              name.GetUtf8Ptr());
    if (std::exchange(mHostProvider, provider) == provider)
        return;
    StopGameSearch();
    // At once, because the next search takes its handle.
    gpObjectManager->DeleteObject(dynamic_cast<KZTypedClass*>(std::exchange(mGameSearch, nullptr)));
    if (provider == KZNetworkHostProvider::ENet)
        mGameSearch = KZCreate<KZENetGameSearch>();
    else if (provider == KZNetworkHostProvider::Steam)
        mGameSearch = KZCreate<KZSteamGameSearch>();
}

void KZNetworkManager::StopGameSearch() {
    if (mGameSearch && mGameSearch->IsServing())
        mGameSearch->StopSearchServer();
}

KZNetworkGameSearch* KZNetworkManager::GetGameSearch() const {
    KZ_ASSERT(mGameSearch, "There is no search for games over this transport.");
    return mGameSearch;
}

void KZNetworkManager::SetNetworkGame(KZNetworkGame* game) {
    mpNetworkGame = game;
    if (game)
        gpMessageManager->SetPropagator([game](KZMessage* message) { game->Propagate(message); });
    else
        gpMessageManager->SetPropagator(nullptr);
}

void KZNetworkManager::Shutdown() {
    gpObjectManager->AddToDeleteList(mpNetworkGame);
    SetNetworkGame(nullptr);
    gpObjectManager->AddToDeleteList(dynamic_cast<KZTypedClass*>(std::exchange(mGameSearch, nullptr)));
    KZENet::Shutdown();
    KZManager::Shutdown();
    if (const KZAsset* settings = std::exchange(mSettings, nullptr))
        gpAssetManager->ReleaseAsset(settings->GetRadId());
}

bool KZNetworkManager::IsOfflineMultiplayerMission() const {
    const KZApplicationMode* mode = gpGameManager->GetCurrentMode();
    return mpNetworkGame && mode && mode->IsMissionForTwoPlayers();
}

// Hosts.

void KZNetworkManager::CreateServerHost(KZNetworkHostProvider provider, KZNetworkMonitor* monitor, u16 port,
                                        u32 peers, u32 incoming, u32 outgoing, bool isLocalOnly) {
    if (!monitor->mHost && provider == KZNetworkHostProvider::ENet)
        AddHost(monitor, KZENet::CreateServerHost(port, peers, incoming, outgoing, isLocalOnly));
    else if (!monitor->mHost && provider == KZNetworkHostProvider::Steam)
        AddHost(monitor, KZSteam::CreateServerHost(port, peers));
}

void KZNetworkManager::CreateClientHost(KZNetworkHostProvider provider, KZNetworkMonitor* monitor, u32 peers,
                                        u32 incoming, u32 outgoing) {
    if (!monitor->mHost && provider == KZNetworkHostProvider::ENet)
        AddHost(monitor, KZENet::CreateClientHost(peers, incoming, outgoing));
    else if (!monitor->mHost && provider == KZNetworkHostProvider::Steam)
        AddHost(monitor, KZSteam::CreateClientHost(peers));
}

void KZNetworkManager::AddHost(KZNetworkMonitor* monitor, std::unique_ptr<KZNetworkHost> host) {
    if (!host)
        return;
    monitor->mHost = std::move(host);
    mMonitors.push_back(monitor);
}

void KZNetworkManager::RemoveMonitor(KZNetworkMonitor* monitor) {
    monitor->mHost.reset();
    std::erase(mMonitors, monitor);
}

void KZNetworkManager::Update(f32 deltaTime) {
    // Handling an event may add or remove monitors.
    for (u32 i = 0; i < mMonitors.size(); ++i)
        PumpEvents(mMonitors[i]);
    if (mpNetworkGame)
        mpNetworkGame->Update(deltaTime);
}

void KZNetworkManager::PumpEvents(KZNetworkMonitor* monitor) {
    bool isServicing = true;
    for (u32 i = 0; i < cMostEventsPerUpdate && monitor->mHost; ++i) {
        KZNetworkEvent event = isServicing ? monitor->mHost->Service(0) : monitor->mHost->GetNextEvent();
        switch (event.mType) {
            case KZNetworkEvent::EventType::None:
                if (!isServicing)
                    return;
                isServicing = false;
                break;
            case KZNetworkEvent::EventType::Connect:
                KZLogPrintf(KZLogCategory::Network, KZLogLevel::Verbose,
                            "KZNetworkEvent::EventType::Connect");
                monitor->OnConnect(event);
                break;
            case KZNetworkEvent::EventType::Disconnect:
                KZLogPrintf(KZLogCategory::Network, KZLogLevel::Verbose,
                            "KZNetworkEvent::EventType::Disconnect");
                monitor->OnDisconnect(event);
                break;
            case KZNetworkEvent::EventType::Receive:
                if (!monitor->OnNetEvent(event))
                    DispatchReceivedMessage(event);
                break;
        }
    }
}

// Packets. A message's packet holds its type followed by its serialised data.

void KZNetworkManager::HandleMessage(KZMessage* message) {
    if (!KZ_ASSERT(message, "null message"))
        return;
    if (!message->mData || !message->mData->IsNetworkMessage()) {
        KZManager::HandleMessage(message);
        return;
    }
    const KZMessageData_NetworkBase* payload = message->mData->GetNetworkData();
    if (!payload)
        return;

    KZStream stream;
    if (!KZ_ASSERT(stream.AllocateBuffer(cBufferSize, KZAllocationCategory::Networking),
                   "OpenMemoryStream failed"))
        return;
    KZSerializeContext context("a network message");
    u32 type = static_cast<u32>(message->mType);
    if (!KZ_ASSERT(
            KZSerialize(&context, &stream, true, &type) && message->mData->Serialize(&context, &stream, true),
            "Serializing a network message failed. A possible cause would be sending a message that "
            "is too large. ( In that case, need to send smaller messages or increase cBufferSize."))
        return;

    const u8* data = stream.GetBuffer();
    const u32 size = static_cast<u32>(stream.GetPosition());
    KZNetworkHost* host = payload->mHost;
    KZNetworkConnection* connection = payload->mConnection;
    if (payload->mIsBroadcast) {
        if (!KZ_ASSERT(host, "Attempting to send broadcast net message without a valid host."))
            return;
        if (payload->mIsReliable)
            host->BroadcastReliable(payload->mChannel, data, size);
        else
            host->BroadcastUnreliable(payload->mChannel, data, size);
    } else if (payload->mIsSubnetBroadcast) {
        if (KZ_ASSERT(host, "Attempting to send broadcast to entire subnet without a valid host."))
            host->SendSubnetDatagram(data, size);
    } else if (KZ_ASSERT(connection, "Attempting to send net message without a valid connection.")) {
        if (payload->mIsReliable)
            connection->SendReliable(payload->mChannel, data, size);
        else
            connection->SendUnreliable(payload->mChannel, data, size);
    }
}

void KZNetworkManager::DispatchReceivedMessage(const KZNetworkEvent& event) {
    KZNetworkConnection* connection = event.mConnection;
    const auto drop = [&](const char* reason) {
        KZLogPrintf(KZLogCategory::Network, KZLogLevel::Warning, "%s (%u bytes from %s)", reason,
                    event.mPacket.GetSize(),
                    connection ? connection->GetName().GetUtf8Ptr() : "outside all connections");
    };

    KZStream stream;
    stream.AttachBuffer(event.mPacket.GetData(), event.mPacket.GetSize());
    u32 typeWord = 0;
    if (!stream.ReadU32(&typeWord))
        return drop("Read message type failed.");
    const MessageType type = static_cast<MessageType>(typeWord);
    const std::unique_ptr<KZMessageDataBase> data(KZNewMessageData(type));
    if (!data || !data->IsNetworkMessage())
        return drop("Received a message that has no network data.");
    KZSerializeContext context("a network message");
    context.mIsUntrusted = true;
    if (!data->Serialize(&context, &stream, false) || context.mSkippedBlock || stream.GetBytesLeft() > 0)
        return drop("Deserializing a network message failed.");
    KZMessageData_NetworkBase* payload = data->GetNetworkData();
    if (!payload || payload->mMessageTarget == GetHandle()) // this manager would send it back
        return drop("Received a message for nobody.");

    const bool isShared = data->ShouldSendOverNetwork();
    if (connection ? isShared && !MaySend(*connection, data->mDeliveryFlags) : !MayBeDatagram(type, *payload))
        return drop("Received a message that its sender may not send.");
    payload->mConnection = connection;
    if (isShared)
        data->mDeliveryFlags |= connection->mIsToServer ? cNetMessageFlagMask_ClientLocalOnly
                                                        : cNetMessageFlagMask_ServerLocalOnly;
    if (auto* status = KZMessageDataCast<KZMessageData_NetworkGameHostStatus*>(data.get());
        !connection && status)
        status->Value()->mHostAddress = event.mSenderAddress; // the sender does not know its own address

    KZMessage message;
    message.mSender = GetHandle();
    message.mDestination = payload->mMessageTarget;
    message.mType = type;
    message.mData = data.get();
    gpMessageManager->PostMessage(&message);
}
