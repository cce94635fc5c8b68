#pragma once

// The online manager, statistics and assets at work, with a temporary player folder. Tests do everything inside Run
// and Await, which run in the Update job.

#include "engine/assets/kzdataassets.h"
#include "engine/core/kzstatsmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzpost.h"
#include "engine/online/kzleaderboarddescription.h"
#include "engine/online/kzleaderboards.h"
#include "engine/online/kzonlinemanager.h"
#include "host/online/client.h"
#include "tests/engine/assets/assetworld.h"
#include "tests/engine/plainworld.h"
#include "tests/playerfolder.h"

#include <gmock/gmock.h>

// Passes the messages that it receives to a function.
class Listener : public KZMessageTarget {
public:
    void HandleMessage(KZMessage* message) override { mFunction(message); }
    std::function<void(KZMessage*)> mFunction;
};

class OnlineWorld : public testing::Test {
protected:
    OnlineWorld() {
        AddRecord<KZLeaderboardDescriptions>("boards.kzlbs", [](auto& list) {
            list.mLeaderboards.push_back(KZCreate<KZLeaderboardDescription>());
            list.mLeaderboards[0]->mNameId = "MissionTemplate";
        });
    }
    void TearDown() override { Stop(); }

    // Call this before Start. Dependencies are ids, which count the records from 0.
    template <class Record>
    void AddRecord(const std::string& name, const std::function<void(Record&)>& fill,
                   std::vector<u32> dependencies = {}) {
        const PlainWorld objects;
        Record* record = KZCreate<Record>();
        fill(*record);
        mWorld.Add(name, AssetWorld::Store(record), KZSerializedDataAsset::cTypeHash, dependencies);
        mAssetNames.push_back(name);
        gpObjectManager->AddToDeleteList(record);
    }

    // Calling it again is like starting the game again.
    void Start(const char* options = "") {
        Stop();
        mWorld.WriteDatabase();
        mWorld.Start(options);
        Run([this] {
            // These requests make the assets come from the working folder.
            for (const std::string& name : mAssetNames)
                AssetWorld::Request(name.c_str());
            gpStatsManager = Create<KZStatsManager>();
            gpOnlineManager = new KZOnlineManager;
            gpObjectManager->RegisterMessageTarget(gpOnlineManager, cOnlineManagerHandle);
            const KZManagerInitParams params;
            gpOnlineManager->Initialize(&params);
        });
        Await([] { return gpOnlineManager->IsReady() && gpOnlineManager->GetLeaderboards()->IsLoaded(); });
    }

    void Stop() {
        if (!gpOnlineManager)
            return;
        Run([this] {
            gpOnlineManager->Shutdown();
            delete std::exchange(gpOnlineManager, nullptr);
            gpStatsManager = nullptr;
            for (const KZSafePtr<KZTypedClass>& object : std::exchange(mObjects, {}))
                gpObjectManager->AddToDeleteList(object);
            for (const std::string& name : mAssetNames)
                gpAssetManager->ReleaseAsset(gpAssetManager->FindAssetId(name.c_str()));
        });
        mWorld.WaitFrames(3);
        mWorld.Stop();
    }

    // The object lives until Stop.
    template <class T>
    T* Create() {
        T* object = KZCreate<T>();
        mObjects.push_back(object);
        return object;
    }

    RuntimeHandle Listen(std::initializer_list<MessageType> types, std::function<void(KZMessage*)> function) {
        Listener* listener = Create<Listener>();
        listener->mFunction = std::move(function);
        for (const MessageType type : types)
            listener->Subscribe(type);
        return listener->GetHandle();
    }

    void Run(std::function<void()> function) { mWorld.InUpdate(std::move(function)); }

    // Updates the online manager until the condition holds. Each frame counts as a quarter of a second.
    void Await(const std::function<bool()>& condition) {
        const auto isOver = [&] {
            bool holds = false;
            Run([&] {
                gpOnlineManager->Update(0.25f);
                holds = condition();
            });
            return holds;
        };
        ASSERT_TRUE(WaitUntil(isOver, std::chrono::milliseconds(2)));
    }

    static std::filesystem::path GetPlayerFolder() {
        return std::filesystem::path(std::getenv("XDG_DATA_HOME")) / "vorlune2";
    }

    // Another user at this machine, who does not wait for the game to end.
    static std::unique_ptr<host::online::Client> OpenAnotherCopy() {
        const auto keepWaiting = [](const std::string& reason, auto) {
            return !reason.starts_with("Another copy");
        };
        return host::online::Client::Open(
            GetPlayerFolder(), [](const std::string&) {}, keepWaiting);
    }

    TemporaryPlayerFolder mPlayerFolder;
    AssetWorld mWorld;

private:
    std::vector<std::string> mAssetNames;
    std::vector<KZSafePtr<KZTypedClass>> mObjects;
};
