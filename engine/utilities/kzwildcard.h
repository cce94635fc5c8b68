#pragma once

// Whether the text has the pattern's form: "*" stands for any run of characters, "?" for one. A "*" ends at
// the first place where the pattern can go on, so "a*bc" does not match "abcbc". Without a pattern everything
// matches, without a text nothing.
bool WildcardMatch(const char* text, const char* pattern, bool ignoreCase = false);
