#pragma once

// The items that a player owns: {"items": [{"defindex": 7, "itemid": "1"}]}.

#include "host/types.h"

#include <optional>
#include <string>
#include <vector>

namespace host::online {

struct Item {
    i32 kind = -1;
    std::string id;
};

// Returns nothing if the text is no such list, and describes the mistake.
std::optional<std::vector<Item>> ParseItemList(const std::string& text, std::string* mistake);

} // namespace host::online
