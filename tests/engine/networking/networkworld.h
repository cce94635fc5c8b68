#pragma once

// The network at work without a program around it. Its log has a folder of its own, which is the working
// folder.

#include "engine/messages/kznetworkgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kzenet.h"
#include "engine/networking/kznetworkmanager.h"
#include "tests/engine/plainworld.h"
#include "tests/reports.h"

#include <chrono>
#include <filesystem>
#include <functional>
#include <string>
#include <utility>

#include <unistd.h>

struct LogFolder {
    LogFolder() {
        std::filesystem::create_directories(mFolder);
        std::filesystem::current_path(mFolder);
        KZLog::InitializeGlobalLog();
    }
    ~LogFolder() {
        KZLog::ShutdownGlobalLog();
        std::filesystem::current_path(mBefore);
        std::filesystem::remove_all(mFolder);
    }

    const std::filesystem::path mBefore = std::filesystem::current_path();
    const std::filesystem::path mFolder =
        std::filesystem::temp_directory_path() / ("kznetwork" + std::to_string(getpid()));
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

    // One frame.
    static void Update() {
        gpNetworkManager->Update(0.0f);
        EndFrame();
    }

    // Updates until the condition holds; false after ten seconds.
    static bool UpdateUntil(const std::function<bool()>& condition) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
        while (!condition()) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            Update();
        }
        return true;
    }

    // Gives the monitor a host on a port that nobody else has.
    static u16 StartServer(KZNetworkMonitor* monitor, u32 peers = 1) {
        u16 port = static_cast<u16>(20000 + getpid() % 20000);
        while (!monitor->GetHost())
            gpNetworkManager->CreateServerHost(KZNetworkHostProvider::ENet, monitor, ++port, peers, 0, 0);
        return port;
    }
    static KZNetworkConnection* StartClient(KZNetworkMonitor* monitor, u16 port, u32 channels = 1) {
        gpNetworkManager->CreateClientHost(KZNetworkHostProvider::ENet, monitor, 1, 0, 0);
        const std::unique_ptr<KZNetworkAddress> address = monitor->GetHost()->CreateAddress();
        address->SetFromOctets(127, 0, 0, 1, port);
        return monitor->GetHost()->Connect(*address, channels);
    }

    // Sends a message with the payload to whom it names.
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
