/*
 * Runs a table of texts and patterns through the wildcard match, in which a star takes any run of
 * characters, even none, and a question mark takes exactly one.
 */
#include "engine/utilities/kzwildcard.h"

#include <gtest/gtest.h>

// A star is not tried again with a longer run: a*bc fails on abcbc, although it would fit if the
// star took the first bc. A null pattern matches the text "a", while a null text fails against the
// pattern "a".
TEST(WildcardMatch, MatchesGreedily) {
    const struct {
        const char* text;
        const char* pattern;
        bool ignoreCase;
        bool matches;
    } cCases[] = {
        {"abc", "a*c", false, true},
        {"ac", "a*c", false, true},
        {"abcbc", "a*bc", false, false},
        {"abc", "a?c", false, true},
        {"ab", "ab?", false, false},
        {"anything", "a*", false, true},
        {"ABC", "abc", false, false},
        {"ABC", "abc", true, true},
        {"", "*", false, true},
        {"", "", false, true},
        {"a", "", false, false},
        {"a", nullptr, false, true},
        {nullptr, "a", false, false},
        {"Medal:gold", "Medal:*", false, true},
        {"Medals", "Medal:*", false, false},
        {"a", "a***", false, true},
    };
    for (const auto& test : cCases)
        EXPECT_EQ(WildcardMatch(test.text, test.pattern, test.ignoreCase), test.matches)
            << (test.text ? test.text : "null") << " " << (test.pattern ? test.pattern : "null");
}
