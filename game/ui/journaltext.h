#pragma once

// Reveals a mission's journal over time: letter by letter, or by decoding it from the drifters' script. The
// text may hold markup, and a tag is never cut.

#include "engine/utilities/kzstring.h"

class JournalText {
public:
    JournalText(const KZString& source, bool isAlien) : mSource(source), mIsAlien(isAlien) {}

    // Returns whether there is a new text to show.
    bool Advance(f32 deltaTime);
    KZString GetShownText() const;

private:
    KZString GetTypedText() const;
    KZString GetAlienText() const;

    KZString mSource;
    bool mIsAlien;
    f32 mSeconds = 0.0f;
    bool mIsFinished = false;
};
