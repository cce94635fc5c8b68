#pragma once

// What a game accepts from the other player's copy, which may have been changed. The world checks who pays for what;
// here are the rules that an honest copy follows by itself.

#include "engine/messages/kzmessage.h"

// On the host: returns false for a request that the client's screens would not offer.
bool IsOfferedToClient(const KZMessage& message);
// On a client: returns false if the host reports something that has already happened, or that is about nothing.
bool IsNews(const KZMessage& message);
