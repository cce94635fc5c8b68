#pragma once

// Returns true if the text matches the pattern, in which "*" matches any run of characters and "?" matches
// one. There is no backtracking: a "*" ends at the first place where the pattern can continue, so "a*bc" does
// not match "abcbc". A null pattern matches everything, and no other pattern matches a null text.
bool WildcardMatch(const char* text, const char* pattern, bool ignoreCase = false);
