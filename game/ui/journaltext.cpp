#include "game/ui/journaltext.h"

#include "engine/math/kzrandom.h"

#include <algorithm>

namespace {

constexpr f32 cSecondsPerLetter = 0.01f;
constexpr f32 cSecondsPerTag = 0.25f;
constexpr f32 cDecodingStart = 2.0f;
constexpr f32 cDecodingEnd = 5.0f;

// Takes a whole tag or one UTF-8 character off the front.
std::string_view TakePiece(std::string_view* text) {
    std::size_t length = 1;
    if (text->front() == '<')
        length = std::min(text->find('>'), text->size() - 1) + 1;
    while (length < text->size() && ((*text)[length] & 0xC0) == 0x80)
        ++length;
    const std::string_view piece = text->substr(0, length);
    text->remove_prefix(length);
    return piece;
}

} // namespace

bool JournalText::Advance(f32 deltaTime) {
    if (mIsFinished)
        return false;
    mSeconds += deltaTime;
    mIsFinished = mIsAlien ? mSeconds >= cDecodingEnd : GetTypedText().GetLength() == mSource.GetLength();
    return !mIsAlien || mSeconds > cDecodingStart;
}

KZString JournalText::GetShownText() const {
    return mIsAlien ? GetAlienText() : GetTypedText();
}

KZString JournalText::GetTypedText() const {
    std::string_view rest = mSource;
    for (f32 cost = 0.0f; !rest.empty() && mSeconds > cost;)
        cost += TakePiece(&rest).front() == '<' ? cSecondsPerTag : cSecondsPerLetter;
    return mSource.Left(mSource.GetLength() - static_cast<u32>(rest.size()));
}

KZString JournalText::GetAlienText() const {
    const f32 progress =
        std::clamp((mSeconds - cDecodingStart) / (cDecodingEnd - cDecodingStart), 0.0f, 1.0f);
    const auto numClearBytes = static_cast<u32>(static_cast<f32>(mSource.GetLength()) * progress);
    KZString text = "";
    std::string_view rest = mSource;
    while (!rest.empty() && text.GetLength() < numClearBytes)
        text += TakePiece(&rest);
    if (rest.empty())
        return text;
    // The hidden part stands still until the decoding begins, and flickers from then on.
    text += "<font size=\"28\" face=\"VU2 Alien\">";
    while (!rest.empty()) {
        const char first = TakePiece(&rest).front();
        const i32 letter = first == '<' ? 'q' : static_cast<u8>(first);
        if (first == ' ' || first == '\n')
            text += first; // so that the lines still break
        else
            text += static_cast<char>(progress == 0.0f ? 'a' + (letter - 'a' + 100) % 25
                                                       : gCosmeticRandom.NextRange('a', 'z'));
    }
    return text + "</font>";
}
