#include "game/windowicon.h"

#include <string_view>

host::window::Icon MakeWindowIcon() {
    constexpr const char* cRows[] = {
        " .............. ", ".......tt.......", "......tttt......", "b....tttttt....b",
        "bbbb..LLLL..bbbb", "bbbbbbLLLLbbbbbb", "bbbb..LLLL..bbbb", "b....mmmmmm....b",
        "......ssss......", "......ssss......", "......tttt......", ".....tttttt.....",
        ".....ssssss.....", ".....ssssss.....", "...mmmmmmmmmm...", " .............. ",
    };
    constexpr std::string_view cKeys = " .tLbms";
    constexpr u32 cColors[] = {0, 0xFF10161C, 0xFF2FB5A6, 0xFF9BE8FF, 0xFF3B5F6E, 0xFF8E8778, 0xFFD9C8A5};
    constexpr i32 cScale = 3; // large enough for the desktop to scale it down to any size
    constexpr i32 cSide = 16 * cScale;
    host::window::Icon icon{cSide, {}};
    for (i32 i = 0; i < cSide * cSide; ++i)
        icon.pixels.push_back(cColors[cKeys.find(cRows[i / cSide / cScale][i % cSide / cScale])]);
    return icon;
}
