// Gives the host of a running match any bytes as packets from its client.

#include "tests/game/networking/fuzzedmatch.h"

std::unique_ptr<FuzzTarget> CreateFuzzTarget() {
    return std::make_unique<FuzzedMatch>(true);
}
