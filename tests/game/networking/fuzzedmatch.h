#pragma once

// A running match of Rivals whose other player is the fuzzer, so that packets reach the game's own handlers. An
// input is a series of packets, each behind its size in two bytes; the last one may be shorter than that. A size of
// 0 lets a frame pass.
//
// The game first plays a skirmish as the host, and then, fed with the packets that it sent, as the client. What it
// sends in each role makes the seeds for the other one. The match is set up anew when an input has ended it, and
// now and then so that the mobs and cores that the seeds name still exist.

#include "engine/core/kzgamemanager.h"
#include "engine/core/kzstatsmanager.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kznetworkgame.h"
#include "engine/networking/kznetworkmanager.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/world/gamesession.h"
#include "tests/fuzzing.h"
#include "tests/play/backgroundgame.h"
#include "tests/play/machines.h"
#include "tests/play/skirmish.h"

#include <algorithm>
#include <cstring>
#include <map>

class FuzzedMatch : public FuzzTarget {
public:
    explicit FuzzedMatch(bool isHost) : mIsHost(isHost) {
        mGame.Run([this]() -> GameScript {
            gpLog->AddListener(
                "fuzzer",
                [this](KZLogCategory, KZLogLevel, const char* text) {
                    if (IsDrop(text))
                        mWasDropped = true;
                },
                KZLogLevel::Warning);
            co_await Host(2);
            mSkirmishPackets = mPeer.mPackets;
            co_await FinishSkirmish(2);
            KZPost<MessageType::MissionEnded>(cNoHandle, cSubscribers,
                                              KZCreate<KZMessageData_MissionEnded>());
            mSeedPackets = mPeer.mPackets;
            co_await Join();
            if (!mIsHost)
                co_return;
            co_await FinishSkirmish(2);
            KZGetNetworkGame()->RequestRefresh();
            mSeedPackets = mPeer.mPackets;
            co_await Host(1);
        });
    }

    // The last few packets of each type.
    std::vector<std::string> MakeSeeds() override {
        std::map<MessageType, u32> counts;
        std::vector<std::string> seeds;
        for (auto packet = mSeedPackets.rbegin(); packet != mSeedPackets.rend(); ++packet) {
            if (++counts[packet->GetType()] <= 6)
                seeds.push_back("\xFF\xFF" + packet->mBytes);
        }
        return seeds;
    }

    bool Run(std::string_view bytes) override {
        bool isAccepted = false;
        mGame.Run([&]() -> GameScript {
            mWasDropped = false;
            for (u32 count = 0; count < cMostPacketsPerInput && bytes.size() >= 2; ++count) {
                const size_t size = static_cast<u8>(bytes[0]) | static_cast<u8>(bytes[1]) << 8;
                const std::string_view packet = bytes.substr(2, size);
                bytes.remove_prefix(2 + packet.size());
                if (size == 0)
                    co_await Frames(1);
                else
                    Receive(packet);
            }
            isAccepted = !mWasDropped;
            if (isAccepted)
                co_await Frames(cFramesPerInput);
            for (const u32 player : {1u, 2u}) {
                for (const KZStat stat : {KZStat::Resources, KZStat::Score})
                    Require(std::abs(gpStatsManager->GetStatValue(player, stat)) <= 2e9f,
                            "The statistics fit into an integer.");
            }
            mPeer.mPackets.clear();
            if (gFrameCounter < mLastFrame && IsPlaying() && KZGetNetworkGame()->GetNumConnections() > 0)
                co_return;
            GameScript restart = mIsHost ? Host(1) : Join();
            co_await restart;
        });
        return isAccepted;
    }

private:
    static constexpr u32 cMostPacketsPerInput = 16, cFramesPerInput = 2, cFramesPerMatch = 2000;

    struct Packet {
        MessageType GetType() const {
            MessageType type;
            std::memcpy(&type, mBytes.data(), sizeof type);
            return type;
        }

        std::string mBytes;
        u64 mFrame;
    };

    // Keeps what the game sends.
    struct Peer : KZNetworkConnection {
        void Disconnect(DisconnectMode, u32) override {}
        bool SendReliable(u8, const void* data, u32 size) override {
            mPackets.push_back({std::string(static_cast<const char*>(data), size), gFrameCounter});
            return true;
        }
        bool SendUnreliable(u8, const void* data, u32 size) override { return SendReliable(0, data, size); }
        bool SendReliableString(u8, const KZString&) override { return true; }
        KZString GetName() const override { return "the fuzzer"; }
        u32 GetRemoteAddress() const override { return 0; }

        Until UntilSent(MessageType type) const {
            return Until([=, this] { return std::ranges::count(mPackets, type, &Packet::GetType) > 0; });
        }

        std::vector<Packet> mPackets;
    };

    static bool IsDrop(const char* logLine) { return std::strstr(logLine, " bytes from the fuzzer)"); }

    void Receive(std::string_view packet) {
        gpNetworkManager->DispatchReceivedMessage(
            {KZNetworkEvent::EventType::Receive,
             &mPeer,
             0,
             0,
             0,
             {packet.data(), static_cast<u32>(packet.size()), nullptr, nullptr}});
    }

    GameScript Connect(bool isHost) {
        KZPost<MessageType::MultiplayerLeaveLobby>(cNoHandle, cSubscribers, KZString(""), true);
        co_await Frames(2);
        co_await LeaveMission();
        KZNetworkGame* game = KZGetNetworkGame();
        if (isHost)
            game->StartServer(Machines::FindFreePort());
        else
            game->StartClient("127.0.0.1", Machines::FindFreePort());
        mPeer.mIsToServer = !isHost;
        mPeer.mPackets.clear();
        game->OnConnect({KZNetworkEvent::EventType::Connect, &mPeer, 0, 0, 0, {}});
    }

    GameScript Host(u32 skirmishingPlayer) {
        co_await Connect(true);
        co_await mPeer.UntilSent(MessageType::NetGameSettings);
        auto* loaded = KZCreate<KZMessageData_NetworkGameLoaded>();
        loaded->mConnection = &mPeer;
        KZPost<MessageType::NetGameLoaded>(cNoHandle, cNetworkGameHandle, loaded);
        co_await Until(&IsPlaying);
        co_await StartSkirmish(skirmishingPlayer);
        gpStatsManager->SetStatValue(2, KZStat::Resources, 1e5f);
        mLastFrame = gFrameCounter + cFramesPerMatch;
    }

    GameScript Join() {
        co_await Connect(false);
        auto packet = mSkirmishPackets.begin();
        Receive(packet++->mBytes); // the settings
        co_await mPeer.UntilSent(MessageType::NetGameLoaded);
        // The client makes the same requests as the host did for it.
        GameScript requests = StartSkirmish(2);
        for (u64 frame = packet->mFrame; packet != mSkirmishPackets.end(); ++frame) {
            if (IsPlaying())
                requests.Step();
            for (; packet != mSkirmishPackets.end() && packet->mFrame == frame; ++packet)
                Receive(packet->mBytes);
            co_await Frames(1);
        }
        Require(IsPlaying(), "The client plays.");
        mLastFrame = gFrameCounter + cFramesPerMatch;
    }

    const bool mIsHost;
    Peer mPeer;
    std::vector<Packet> mSkirmishPackets; // what the host has sent up to the end of StartSkirmish
    std::vector<Packet> mSeedPackets;
    std::atomic<bool> mWasDropped = false;
    u64 mLastFrame = 0;
    BackgroundGame mGame{{.mArguments = {"-mpmissionid", "Rivals"}}};
};
