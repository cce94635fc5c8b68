#pragma once

// The message types. kzmessagetypes.inc lists them with the data that each carries.

#include "engine/utilities/kztypes.h"

enum class MessageType : u32 {
#define KZ_MESSAGE(name, ...) name,
#include "engine/messages/kzmessagetypes.inc"
};

constexpr u32 cNumMessageTypes = static_cast<u32>(MessageType::InvalidType) + 1;
