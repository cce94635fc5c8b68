#pragma once

// Lets sound makers hear a running game's events: a line-by-line service on this machine's port 7002, for a
// terminal or an authoring tool.
//     list                every event, as BANK/EVENT
//     play BANK/EVENT
//     stop

#include "host/sound/player.h"

#include <thread>

namespace host::sound {

constexpr u16 cAuditionPort = 7002;

class Audition {
public:
    // The player must outlive it. Without the port, IsOpen is false and nothing else happens.
    explicit Audition(Player& player, u16 port = cAuditionPort);
    ~Audition();

    bool IsOpen() const { return mSocket >= 0; }

private:
    void Serve();
    void Talk(int client);
    std::string Answer(const std::string& line);

    Player& mPlayer;
    int mSocket = -1;
    int mStop[2] = {-1, -1}; // a pipe whose closing ends the thread
    std::thread mThread;
};

} // namespace host::sound
