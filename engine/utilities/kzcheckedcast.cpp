#include "engine/utilities/kzcheckedcast.h"

#include <cstring>

u32 gArmorLevel = 0;

namespace {

// Recognises the markers that debug builds and other allocators write to memory, either as one word or
// filling a whole pointer.
const char* FindMark(u64 value) {
    struct Mark {
        u32 mValue;
        const char* mMeaning;
    };
    constexpr Mark cMarks[] = {{0xFEEEFEEE, "Freed memory!"},
                               {0xDEADBEEF, "Freed memory!"},
                               {0xDDDDDDDD, "Freed memory!"},
                               {0xCDCDCDCD, "Uninitialized memory!"}};
    for (const Mark& mark : cMarks) {
        if (value == mark.mValue || value == (u64{mark.mValue} << 32 | mark.mValue))
            return mark.mMeaning;
    }
    return nullptr;
}

} // namespace

bool KZCheckAddress(const void* pointer) {
    if (!KZ_ASSERT(pointer, "NULL pointer!"))
        return false;
    if (gArmorLevel < 2)
        return true;
    const char* mark = FindMark(reinterpret_cast<u64>(pointer));
    if (!mark) {
        u32 firstWord = 0;
        std::memcpy(&firstWord, pointer, sizeof firstWord);
        mark = FindMark(firstWord);
    }
    return !mark || KZ_FAIL("%s", mark);
}
