/*
 * Runs a small command service on a thread of its own. Serve accepts one client at a time, Talk
 * cuts the received bytes into lines, and Answer passes each command to the player, which is thus
 * called from this thread. Both loops also watch a pipe, through which the destructor ends them.
 */
#include "host/sound/audition.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace host::sound {

Audition::Audition(Player& player, u16 port) : mPlayer(player) {
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int reuse = 1;
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    // The pipe is created last, so a failure leaves only the listener to close. mSocket stays -1
    // then, and the destructor has nothing to do.
    if (bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(listener, 1) != 0 || pipe2(mStop, O_CLOEXEC) != 0) {
        close(listener);
        return;
    }
    mSocket = listener;
    mThread = std::thread([this] { Serve(); });
}

Audition::~Audition() {
    if (!IsOpen())
        return;
    // Closing the write end makes the read end report a hang-up, which wakes either poll. The
    // other descriptors are in use until the thread has ended.
    close(mStop[1]);
    mThread.join();
    close(mStop[0]);
    close(mSocket);
}

void Audition::Serve() {
    while (true) {
        pollfd waiting[] = {{mSocket, POLLIN, 0}, {mStop[0], POLLIN, 0}};
        if (poll(waiting, 2, -1) < 0 || waiting[1].revents)
            return;
        const int client = accept4(mSocket, nullptr, nullptr, SOCK_CLOEXEC);
        if (client >= 0) {
            Talk(client);
            close(client);
        }
    }
}

void Audition::Talk(int client) {
    constexpr size_t cLongestLine = 4096;
    std::string received;
    // Only an unfinished line remains here after each round, so a client whose line reaches 4096
    // bytes without an end is disconnected.
    while (received.size() < cLongestLine) {
        pollfd waiting[] = {{client, POLLIN, 0}, {mStop[0], POLLIN, 0}};
        char block[512];
        if (poll(waiting, 2, -1) < 0 || waiting[1].revents)
            return;
        const ssize_t size = recv(client, block, sizeof block, 0);
        if (size <= 0)
            return;
        received.append(block, static_cast<size_t>(size));
        for (size_t end; (end = received.find('\n')) != std::string::npos; received.erase(0, end + 1)) {
            const std::string answer = Answer(received.substr(0, end));
            if (send(client, answer.data(), answer.size(), MSG_NOSIGNAL) < 0)
                return;
        }
    }
}

std::string Audition::Answer(const std::string& line) {
    std::string answer;
    if (line == "list") {
        for (const std::string& name : mPlayer.GetAllEventNames())
            answer += name + "\n";
        // An empty line marks the end of the list.
        return answer + "\n";
    }
    if (line == "stop") {
        mPlayer.Stop(0);
        return "stopped\n";
    }
    if (line.starts_with("play "))
        return mPlayer.EnqueueEvent(line.substr(5), {}) ? "playing\n" : mPlayer.GetLastError() + "\n";
    return "list, play BANK/EVENT or stop\n";
}

} // namespace host::sound
