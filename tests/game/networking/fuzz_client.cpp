// Gives the client of a running match any bytes as packets from its host.

#include "tests/game/networking/fuzzedmatch.h"

std::unique_ptr<FuzzTarget> CreateFuzzTarget() {
    return std::make_unique<FuzzedMatch>(false);
}
