/*
 * Runs a mission against records that the test fills through callbacks. StartMission links those
 * records by name, starts the world, creates the mission system and returns once the mission has
 * loaded. From then on the session's getters answer from mMission. Save and Restore pass an object
 * through its own serializer, as a checkpoint would, and Reload swaps a record's file while the
 * game is running.
 */
#pragma once

// A session around one mission, "test.mission", without a level. A test fills in the mission's records before
// it calls StartMission.

#include "game/core/descriptions/masterkeydescription.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/descriptions/missionscript.h"
#include "game/core/descriptions/scoresystemsettings.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/progress/statnames.h"
#include "game/core/world/gamesession.h"
#include "game/gameclasses.h"
#include "tests/engine/online/onlineworld.h"

// A new object with one member set.
template <class T, class Value, class Owner>
T* Make(Value Owner::*member, const std::type_identity_t<Value>& value) {
    // T has to be named by the caller, while Value is deduced from the member alone. The identity
    // type keeps the argument out of the deduction, so a string literal converts to the member's
    // type instead of conflicting with it.
    T* object = KZCreate<T>();
    object->*member = value;
    return object;
}

inline MissionScriptEvent* MakeWait(f32 seconds) {
    return Make<WaitTimeMissionEvent>(&WaitTimeMissionEvent::mWaitTime, seconds);
}

inline MissionScriptEvent* MakeTrigger(const char* name) {
    return Make<TriggerEventMissionEvent>(&TriggerEventMissionEvent::mTriggerEventName, name);
}

class MissionWorld : public OnlineWorld, public GameSession {
protected:
    MissionWorld() {
        InstallGameFactories();
        // Game code finds the session through this global, so it is set for as long as the fixture
        // lives and cleared in the destructor.
        gpGameSession = this;
    }
    ~MissionWorld() override { gpGameSession = nullptr; }

    MissionSystem* GetMissionSystem() const override { return mMission; }
    // Null until StartMission has created the mission, just as GetMissionTime gives zero until
    // then.
    const MissionDescription* GetMissionDescription() const override {
        return mMission ? mMission->GetMissionDescription() : nullptr;
    }
    f32 GetMissionTime() const override { return mMission ? mMission->GetElapsedTime() : 0.0f; }

    void StartMission() {
        AddRecord<ScoreSystemSettings>("test.score", mFillScore);
        AddRecord<MissionScriptDescription>("test.script", [&](auto& script) {
            // The factory is called inside the fill callback, so the events are created when the
            // record is filled and not when the test sets mMakeScript.
            for (MissionScriptEvent* event : mMakeScript())
                script.mScriptEvents.push_back(event);
        });
        AddRecord<MasterKeyDescription>("test.masterkey", mFillMasterKeys);
        const auto fill = [&](MissionDescription& mission) {
            mission.mName = "Test";
            mission.mScoreSettingsAsset = "test.score";
            mission.mScriptFileName = "test.script";
            mission.mMasterKeyFileName = "test.masterkey";
            // Comes after the defaults, so a test can replace any of them, the asset names
            // included.
            mFillMission(mission);
        };
        AddRecord<MissionDescription>("test.mission", fill, {1});
        Start();
        Run([&] {
            mMission = Create<MissionSystem>();
            // Both are set before LoadMission, so that they are in place when loading begins.
            mMission->mGameType = "story";
            mMission->mDifficulty = "normal";
            mMission->LoadMission("test.mission");
        });
        Await([&] { return mMission->IsLoaded(); });
    }

    template <class T>
    static std::string Save(T* object) {
        // The bytes are copied into a string with an explicit size, because they may contain zeros
        // and the stream ends with this function.
        KZStream stream;
        stream.OpenGrowingBuffer();
        KZSerializeContext context;
        EXPECT_TRUE(object->Serialize(&context, &stream, true));
        return {reinterpret_cast<const char*>(stream.GetBuffer()), stream.GetSize()};
    }

    // Returns a new object that has read what the old one has saved, now or earlier.
    template <class T>
    T* Restore(T* old, const std::string& saved) {
        // Without this the old object would go on reacting to messages alongside its copy.
        gpMessageManager->UnsubscribeAll(old->GetHandle());
        KZStream stream;
        stream.AttachBuffer(saved.data(), saved.size());
        KZSerializeContext context;
        T* copy = Create<T>();
        // Bytes left over would mean that reading and writing disagree about the format.
        EXPECT_TRUE(copy->Serialize(&context, &stream, false) && stream.GetBytesLeft() == 0);
        return copy;
    }
    template <class T>
    T* Restore(T* old) {
        return Restore(old, Save(old));
    }

    // Has the game read the record again after its file was replaced by the other record's.
    void Reload(const char* name, const char* newName) {
        // The suffix is appended without a dot, so "test.score" is the file "test.scorebin". That
        // file already exists, and without the overwrite option the copy would fail.
        std::filesystem::copy_file(std::string(newName) + "bin", std::string(name) + "bin",
                                   std::filesystem::copy_options::overwrite_existing);
        bool isReloaded = false;
        Run([&] {
            // Listens before it asks for the reload, so that the answer cannot be missed.
            Listen({MessageType::AssetReloaded}, [&](KZMessage*) { isReloaded = true; });
            gpAssetManager->RequestReload(name);
        });
        Await([&] { return isReloaded; });
    }

    // The default script does nothing but wait, which keeps it from finishing during a short test.
    std::function<std::vector<MissionScriptEvent*>()> mMakeScript = [] {
        return std::vector{MakeWait(1000.0f)};
    };
    std::function<void(MissionDescription&)> mFillMission = [](auto&) {};
    std::function<void(ScoreSystemSettings&)> mFillScore = [](auto&) {};
    std::function<void(MasterKeyDescription&)> mFillMasterKeys = [](auto&) {};
    KZSafePtr<MissionSystem> mMission;
};
