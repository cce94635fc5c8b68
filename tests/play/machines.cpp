/*
 * Runs up to five processes that share one block of memory: two machines that play against each
 * other, and a relay that passes datagrams between them. The constructor maps the block before any
 * fork, so steps, meetings, reports and end flags written by one process are seen by the others.
 * Start forks and runs a body there, Wait collects its outcome, and the destructor kills what is
 * left. The pair finds each other by flipping the lowest bit of the index, so the pacing and
 * meeting calls are meant for 0 and 1.
 */
#include "tests/play/machines.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstring>
#include <map>
#include <random>
#include <thread>

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// The last slot, which leaves 0 and 1 to the players.
constexpr u32 cRelayIndex = Machines::cMaxProcesses - 1;
// At 0.03 s a step this is 0.3 s of play.
constexpr u32 cGreatestLead = 10; // in steps

sockaddr_in MakeAddress(u16 port) {
    return {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
}

int OpenSocket(u16* port) {
    const int descriptor = socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK, 0);
    sockaddr_in address = MakeAddress(0);
    socklen_t size = sizeof address;
    if (bind(descriptor, reinterpret_cast<sockaddr*>(&address), size) != 0 ||
        getsockname(descriptor, reinterpret_cast<sockaddr*>(&address), &size) != 0)
        std::abort();
    *port = ntohs(address.sin_port);
    return descriptor;
}

// Each sender gets a socket of its own towards the target, so that the answers find their way back.
[[noreturn]] void Relay(int front, u16 targetPort, bool isBad, std::atomic<u64>* numBytes) {
    struct Packet {
        int mSocket;
        u16 mPort;
        std::string mBytes;
    };
    // Sorted by the time at which each packet is due. Packets with equal times keep the order in
    // which they were added.
    std::multimap<Clock::time_point, Packet> underWay;
    std::vector<pollfd> sockets = {{front, POLLIN, 0}};
    // Runs parallel to sockets. Entry 0 stands for the front socket and holds port 0, which
    // matches no real sender.
    std::vector<u16> senders = {0};
    std::mt19937 random(1);
    for (;;) {
        // With nothing under way it can sleep until a packet comes. Otherwise it wakes after 2 ms
        // at the latest, to send what has become due.
        poll(sockets.data(), sockets.size(), underWay.empty() ? -1 : 2);
        for (size_t i = 0; i < sockets.size(); ++i) {
            char buffer[4096];
            sockaddr_in from = {};
            socklen_t fromSize = sizeof from;
            const ssize_t size = recvfrom(sockets[i].fd, buffer, sizeof buffer, 0,
                                          reinterpret_cast<sockaddr*>(&from), &fromSize);
            // The sockets do not block, so each can be tried without looking at the poll results.
            // A negative size means that nothing was waiting there.
            if (size < 0 || (isBad && random() % 100 < 20))
                continue;
            Packet packet = {front, senders[i], {buffer, static_cast<size_t>(size)}};
            if (i == 0) {
                // For a new sender this equals the old size, which is the index that the two
                // push_back calls then fill.
                const size_t known =
                    std::find(senders.begin(), senders.end(), ntohs(from.sin_port)) - senders.begin();
                if (u16 port = 0; known == senders.size()) {
                    senders.push_back(ntohs(from.sin_port));
                    sockets.push_back({OpenSocket(&port), POLLIN, 0});
                }
                packet.mSocket = sockets[known].fd;
                packet.mPort = targetPort;
            } else {
                *numBytes += static_cast<u64>(size);
            }
            // A bad relay adds 210 plus 0 to 80 ms, so a packet with 80 can be overtaken by a
            // later one with 0.
            underWay.emplace(Clock::now() + 1ms * (isBad ? 210 + random() % 81 : 0), std::move(packet));
        }
        for (; !underWay.empty() && underWay.begin()->first <= Clock::now();
             underWay.erase(underWay.begin())) {
            const Packet& packet = underWay.begin()->second;
            const sockaddr_in to = MakeAddress(packet.mPort);
            sendto(packet.mSocket, packet.mBytes.data(), packet.mBytes.size(), 0,
                   reinterpret_cast<const sockaddr*>(&to), sizeof to);
        }
    }
}

} // namespace

struct Machines::Shared {
    std::atomic<u64> mRelayedBytes;
    struct {
        std::atomic<u32> mStep, mMeetings;
        std::atomic<bool> mHasEnded;
        std::atomic<u32> mReportVersion; // odd while the report is being written
        char mReport[16384];
    } mMachines[cMaxProcesses];
};

// The mapping must be shared: after a fork, a private one would give each process its own copy of
// what is written.
Machines::Machines()
    : mShared(new (mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0))
                  Shared()) {}

Machines::~Machines() {
    for (u32 index = 0; index < cMaxProcesses; ++index) {
        // Wait sets the id to 0, so a process that has already been collected is not signalled
        // again.
        if (mProcessIds[index] > 0 && kill(mProcessIds[index], SIGKILL) == 0)
            Wait(index);
    }
    munmap(mShared, sizeof(Shared));
}

void Machines::Start(u32 index, const std::function<bool()>& body) {
    std::filesystem::create_directories(GetPlayerFolder(index));
    // Text still in the buffers would be copied by the fork and printed by both processes.
    std::fflush(nullptr);
    if ((mProcessIds[index] = fork()) != 0)
        return;
    // The kernel then kills this process when its parent dies, even if the destructor never runs.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    mIndex = index;
    setenv("XDG_DATA_HOME", GetPlayerFolder(index).c_str(), 1);
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    const bool isGood = body();
    mShared->mMachines[index].mHasEnded = true;
    // Leaves without unwinding the stack, so the child does not run the destructor of its copy of
    // this object, which would kill the processes started before it.
    std::exit(isGood ? 0 : 1);
}

bool Machines::Wait(u32 index) {
    int status = 0;
    const int id = std::exchange(mProcessIds[index], 0);
    const bool isGood = id > 0 && waitpid(id, &status, 0) == id && status == 0;
    // A process that crashed could not set this itself, and its partner would go on waiting for
    // it.
    mShared->mMachines[index].mHasEnded = true;
    return isGood;
}

// Clears the end flags and meeting counts. With old ones, new processes would pass each other's
// meetings without waiting.
void Machines::Reset() {
    new (mShared) Shared();
}

u16 Machines::StartRelay(u16 targetPort, bool isBad) {
    u16 port = 0;
    // Bound before the fork, so the caller learns the port, and packets that arrive before the
    // relay runs wait in the socket.
    const int front = OpenSocket(&port);
    Start(cRelayIndex, [&]() -> bool { Relay(front, targetPort, isBad, &mShared->mRelayedBytes); });
    close(front);
    return port;
}

u64 Machines::GetRelayedBytes() const {
    return mShared->mRelayedBytes;
}

u16 Machines::FindFreePort() {
    const int descriptor = socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in address;
    do // Programs that ask for any port get higher ones, so nobody takes this one before its user does.
        address = MakeAddress(static_cast<u16>(10000 + std::random_device()() % 10000));
    while (bind(descriptor, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0);
    close(descriptor);
    return ntohs(address.sin_port);
}

Until Machines::Meet() {
    // Counted when Meet is called. The comparison uses >= because the other may already be at its
    // next meeting: 3 there satisfies 2 here.
    const u32 count = ++mShared->mMachines[mIndex].mMeetings;
    const auto* other = &mShared->mMachines[mIndex ^ 1];
    return UntilInRealTime(600.0f, [=] { return other->mMeetings >= count || other->mHasEnded; });
}

bool Machines::HasOtherEnded() const {
    return mShared->mMachines[mIndex ^ 1].mHasEnded;
}

void Machines::KeepPace(u32 step) {
    mShared->mMachines[mIndex].mStep = step;
    const auto& other = mShared->mMachines[mIndex ^ 1];
    // The other machine may need something from this one before it can go on, so the wait has an end.
    for (u32 i = 0; i < 200 && step > other.mStep + cGreatestLead && !other.mHasEnded; ++i)
        std::this_thread::sleep_for(1ms);
}

void Machines::SetReport(const std::string& text) {
    auto& machine = mShared->mMachines[mIndex];
    // Makes the version odd, and the second increment makes it even again. GetReport takes a copy
    // only if the version was even and did not change meanwhile. Text beyond 16383 bytes is cut
    // off.
    ++machine.mReportVersion;
    std::snprintf(machine.mReport, sizeof machine.mReport, "%s", text.c_str());
    ++machine.mReportVersion;
}

std::string Machines::GetReport(u32 index) const {
    const auto& machine = mShared->mMachines[index];
    while (true) {
        const u32 version = machine.mReportVersion;
        std::string report = machine.mReport;
        if (version % 2 == 0 && machine.mReportVersion == version)
            return report;
    }
}

// The time runs from this call, not from the co_await. The script goes on in the same way after
// success and after giving up, so a caller that needs to know must check the condition itself.
Until UntilInRealTime(f32 seconds, std::function<bool()> condition) {
    return Until([condition, end = Clock::now() + std::chrono::duration<f32>(seconds)] {
        if (condition() || Clock::now() > end)
            return true;
        std::this_thread::sleep_for(10ms);
        return false;
    });
}
