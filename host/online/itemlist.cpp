/*
 * Turns JSON text into a list of items, and stops at the first mistake with a sentence about it.
 */
#include "host/online/itemlist.h"

#include <json/json.h>

namespace host::online {

std::optional<std::vector<Item>> ParseItemList(const std::string& text, std::string* mistake) {
    try {
        Json::Value root;
        if (Json::Reader reader; !reader.parse(text, root)) {
            *mistake = reader.getFormattedErrorMessages();
            std::erase(*mistake, '\n');
            return std::nullopt;
        }
        // The type of the root is tested first, because looking up a name in a number or string
        // throws. A missing "items" reads as null, which is no array.
        if (!root.isObject() || !root["items"].isArray()) {
            *mistake = "It has no array \"items\".";
            return std::nullopt;
        }
        std::vector<Item> items;
        for (const Json::Value& item : root["items"]) {
            if (!item.isObject()) {
                *mistake = "\"items\" holds something that is not in braces.";
                return std::nullopt;
            }
            // Missing fields get defaults: {"defindex": 7} becomes kind 7 with id "-1".
            items.push_back({item.get("defindex", -1).asInt(), item.get("itemid", "-1").asString()});
        }
        return items;
    } catch (const Json::Exception& exception) { // JsonCpp throws for a value of the wrong type.
        *mistake = exception.what() + std::string(R"( An item is written {"defindex": 101, "itemid": "1"}.)");
        return std::nullopt;
    }
}

} // namespace host::online
