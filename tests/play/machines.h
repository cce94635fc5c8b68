#pragma once

// Several copies of the game, each in a process of its own, and a relay that stands for a bad network. The
// process that makes them must have no other threads. Whatever still runs is killed with this object.
//     Machines machines;
//     for (const u32 index : {0, 1})
//         machines.Start(index, [&] { return RunGame({}, script) == 0; });
//     return machines.Wait(0) & machines.Wait(1);

#include "tests/play/gamedriver.h"
#include "tests/playerfolder.h"

#include <array>

class Machines {
public:
    static constexpr u32 cMaxProcesses = 5;

    Machines();
    ~Machines();

    // The body runs in a new process, with a player's folder of its own, and returns whether all went well.
    void Start(u32 index, const std::function<bool()>& body);
    bool Wait(u32 index);
    // Once all processes have ended, others can then be started with the same folders.
    void Reset();
    int GetProcessId(u32 index) const { return mProcessIds[index]; }
    std::filesystem::path GetPlayerFolder(u32 index) const { return mFolder / std::to_string(index); }

    // Returns a port of the loopback address that leads to the target. A bad relay loses 20 % of the packets in
    // each direction, and delays the others by 210 to 290 ms, which reorders them.
    u16 StartRelay(u16 targetPort, bool isBad);
    // What the target has sent through the relay.
    u64 GetRelayedBytes() const;
    static u16 FindFreePort();

    // The rest is for the started processes.

    u32 GetIndex() const { return mIndex; }
    // Waits until machines 0 and 1 have both come here equally often, or the other one has ended.
    Until Meet();
    bool HasOtherEnded() const;
    // Once a frame: holds machine 0 or 1 back while it is far ahead of the other.
    void KeepPace(u32 step);
    void SetReport(const std::string& text);
    std::string GetReport(u32 index) const;

private:
    struct Shared;

    TemporaryPlayerFolder mTemporaryFolder;
    std::filesystem::path mFolder = getenv("XDG_DATA_HOME");
    Shared* mShared;
    std::array<int, cMaxProcesses> mProcessIds = {};
    u32 mIndex = 0;
};

// Like Until, but gives up after so many seconds of real time, and leaves the processor to the other machines.
Until UntilInRealTime(f32 seconds, std::function<bool()> condition);
