#pragma once

// A tower takes time to retract, and each machine counts that time by itself. When the network delays one of the
// host's decisions more than the next, a client's pad is still busy with the first, and would refuse the second.
// The backlog keeps such decisions, in their order, until the pad is ready.

#include "engine/messages/kzmessage.h"

class TowerBacklog {
public:
    // Takes a message from the host. Returns true if it keeps a copy for later, or has no room for it.
    bool Hold(const KZMessage& message);
    // Delivers the messages that can be carried out by now.
    void Update();
    void Clear() { mEntries.clear(); }

private:
    struct Entry {
        MessageType mType;
        std::unique_ptr<KZMessageDataBase> mData;
        f32 mMissionTime;
    };

    std::deque<Entry> mEntries;
};
