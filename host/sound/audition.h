#pragma once

// Lets sound designers play a running game's events. It is a line-based service on local port 7002, for a
// terminal or an authoring tool. The commands are:
//     list                every event, as BANK/EVENT
//     play BANK/EVENT
//     stop

#include "host/sound/player.h"

#include <thread>

namespace host::sound {

constexpr u16 cAuditionPort = 7002;

class Audition {
public:
    // The player must outlive this object. If the port is unavailable, IsOpen returns false and nothing else
    // happens.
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
