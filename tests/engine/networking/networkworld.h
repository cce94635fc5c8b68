#pragma once

// The network at work without a program around it. Its log is in a temporary working folder.

#include "engine/messages/kznetworkgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kzenet.h"
#include "engine/networking/kznetworkmanager.h"
#include "tests/engine/plainworld.h"
#include "tests/files.h"
#include "tests/reports.h"
#include "tests/waituntil.h"

#include <utility>

#include <unistd.h>

struct LogFolder {
    LogFolder() { KZLog::InitializeGlobalLog(); }
    ~LogFolder() { KZLog::ShutdownGlobalLog(); }

    const TemporaryWorkingFolder mFolder;
};

class NetworkWorld : public LogFolder, public PlainWorld {
public:
    NetworkWorld() {
        KZENet::Initialize();
        gpNetworkManager = new KZNetworkManager;
        gpObjectManager->RegisterMessageTarget(gpNetworkManager, cNetworkManagerHandle);
        const ExpectedAssertions expected; // there are no settings
        gpNetworkManager->OnLoadComplete();
    }
    ~NetworkWorld() {
        gpNetworkManager->Shutdown();
        delete std::exchange(gpNetworkManager, nullptr);
    }

    // Runs one frame.
    static void Update() {
        gpNetworkManager->Update(0.0f);
        EndFrame();
    }

    // Updates until the condition holds, and returns false if it never does.
    static bool UpdateUntil(const std::function<bool()>& condition) {
        return WaitUntil([&] {
            const bool holds = condition();
            if (!holds)
                Update();
            return holds;
        });
    }

    // Gives the monitor a host on a port that nobody else has.
    static u16 StartServer(KZNetworkMonitor* monitor, u32 peers = 1) {
        u16 port = static_cast<u16>(20000 + getpid() % 20000);
        while (!monitor->GetHost())
            gpNetworkManager->CreateServerHost(KZNetworkHostProvider::ENet, monitor, ++port, peers, 0, 0);
        return port;
    }
    static KZNetworkConnection* StartClient(KZNetworkMonitor* monitor, u16 port, u32 channels = 1,
                                            u32 data = 0) {
        gpNetworkManager->CreateClientHost(KZNetworkHostProvider::ENet, monitor, 1, 0, 0);
        const std::unique_ptr<KZNetworkAddress> address = monitor->GetHost()->CreateAddress();
        address->SetFromOctets(127, 0, 0, 1, port);
        return monitor->GetHost()->Connect(*address, channels, data);
    }

    // Sends a message to the connection that the payload names.
    template <class Payload>
    static void Send(MessageType type, Payload* payload) {
        KZMessageDataBase* data = gpMessageManager->CreateMessageData(type);
        KZMessageDataCast<Payload*>(data)->SetValues(payload);
        gpMessageManager->PostMessageData(cNoHandle, cNetworkManagerHandle, type, data);
    }
};

// Counts its connections, and keeps the latest.
class TestMonitor : public KZNetworkMonitor {
public:
    void OnConnect(const KZNetworkEvent& event) override {
        mConnection = event.mConnection;
        ++mNumConnects;
    }
    void OnDisconnect(const KZNetworkEvent& event) override {
        mReason = event.mData;
        ++mNumDisconnects;
    }

    KZSafePtr<KZNetworkConnection> mConnection;
    u32 mNumConnects = 0;
    u32 mNumDisconnects = 0;
    u32 mReason = 0;
};
