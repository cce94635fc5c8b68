#include "engine/utilities/kzwildcard.h"

namespace {

char Fold(char c, bool ignoreCase) {
    return ignoreCase && c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

} // namespace

bool WildcardMatch(const char* text, const char* pattern, bool ignoreCase) {
    if (text == pattern || !pattern)
        return true;
    if (!text)
        return false;
    bool afterStar = false;
    for (;;) {
        if (*pattern == '*') {
            ++pattern;
            afterStar = true;
        } else if (!*text || !*pattern) {
            return *text == *pattern || (!*pattern && afterStar);
        } else if (*pattern == '?' || Fold(*text, ignoreCase) == Fold(*pattern, ignoreCase)) {
            ++text;
            ++pattern;
            afterStar = false;
        } else if (afterStar) {
            ++text;
        } else {
            return false;
        }
    }
}
