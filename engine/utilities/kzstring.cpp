/*
 * Implements a UTF-8 string that owns a growing heap buffer or writes into a fixed one lent by its
 * creator. Lengths and positions count bytes unless a method speaks of characters, and a
 * terminator follows the text. Assign and Insert do the basic edits; a fixed string cuts what does
 * not fit at a character boundary. Larger edits build a second string and move it in, so the
 * source stays readable until the end. A string without a buffer is null, which differs from an
 * empty one.
 */
#include "engine/utilities/kzstring.h"

#include "engine/fileio/kzstream.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <utility>
#include <zlib.h>

namespace {

constexpr u32 cReplacementCharacter = 0xFFFD;
// Formatted text can hold one byte less than this.
constexpr u32 cFormatBufferSize = 4096;

// Changes A to Z only. The bytes of longer UTF-8 characters lie outside that range and stay
// intact.
char ToLowerAscii(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

bool IsEqual(std::string_view a, std::string_view b, bool ignoreCase) {
    if (!ignoreCase)
        return a == b;
    // This form of std::equal also compares the lengths, so a mere prefix is not equal.
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char x, char y) { return ToLowerAscii(x) == ToLowerAscii(y); });
}

// True for the second and later bytes of a UTF-8 character, which have the bit pattern 10xxxxxx.
bool IsContinuation(char c) {
    return (c & 0xC0) == 0x80;
}

// Returns the greatest length up to `limit` that does not split a character. It reads the byte at `limit`.
u32 GetWholeLength(const char* text, u32 limit) {
    // In "aé", the bytes 61 C3 A9, a limit of 2 points at A9 and steps back to 1, which drops the
    // whole é.
    while (limit > 0 && IsContinuation(text[limit]))
        --limit;
    return limit;
}

// Decodes the first character and returns its length in bytes, or 0 if it is not valid UTF-8.
u32 DecodeCharacter(std::string_view text, u32* character) {
    // The text must not be empty.
    const u8 first = static_cast<u8>(text[0]);
    if (first < 0x80) {
        *character = first;
        return 1;
    }
    const u32 length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
    // The least value that needs each length, indexed by length. It rejects overlong forms: C0 80
    // decodes to 0, which is below 0x80.
    constexpr u32 cSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
    // Rejects a continuation byte in first place, lead bytes beyond the four-byte form, and
    // characters cut off by the end of the text.
    if (first < 0xC0 || first >= 0xF8 || text.size() < length)
        return 0;
    // Keeps the payload bits of the lead byte: the mask is 0x1F, 0x0F or 0x07 for lengths 2, 3 and
    // 4. E2 82 AC starts with 2, becomes 0x82 and ends as 0x20AC.
    u32 value = first & (0x7Fu >> length);
    for (u32 i = 1; i < length; ++i) {
        if (!IsContinuation(text[i]))
            return 0;
        value = value << 6 | (text[i] & 0x3F);
    }
    // Also rejects the range of UTF-16 surrogates, which are not characters.
    if (value < cSmallest[length] || value > 0x10FFFF || (value >= 0xD800 && value < 0xE000))
        return 0;
    *character = value;
    return length;
}

// Writes up to four bytes without a terminator and returns how many. The caller must pass a valid
// code point.
u32 EncodeCharacter(u32 character, char* out) {
    if (character < 0x80) {
        out[0] = static_cast<char>(character);
        return 1;
    }
    const u32 length = character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
    // Fills the bytes from the last to the second, six bits each, and leaves the top bits for the
    // lead byte. For 0xE9 this writes A9 and leaves 3, and the lead byte becomes C3.
    for (u32 i = length - 1; i > 0; --i, character >>= 6)
        out[i] = static_cast<char>(0x80 | (character & 0x3F));
    // The shift leaves C0, E0 or F0 in the low byte for lengths 2, 3 and 4; the cast drops the
    // rest.
    out[0] = static_cast<char>((0xF00 >> length) | character);
    return length;
}

} // namespace

int KZStrCmp(const char* a, const char* b, bool caseInsensitive) {
    if (a == b)
        return 0;
    // A single null counts as different and gives 1 on either side, so the result does not order
    // null strings.
    if (!a || !b)
        return 1;
    for (;; ++a, ++b) {
        const char x = caseInsensitive ? ToLowerAscii(*a) : *a;
        const char y = caseInsensitive ? ToLowerAscii(*b) : *b;
        // Comparing as signed bytes gives the same order on all platforms, with non-ASCII bytes
        // before ASCII ones.
        if (x != y)
            return static_cast<signed char>(x) - static_cast<signed char>(y);
        if (!x)
            return 0;
    }
}

bool operator<(const KZString& a, const KZString& b) {
    return KZStrCmp(a.GetUtf8Ptr(), b.GetUtf8Ptr()) < 0;
}

// The buffer needs capacity + 1 bytes, as the terminator is not counted. It stays the property of
// the caller.
KZString::KZString(char* fixedBuffer, u32 capacity)
    : mCapacity(capacity), mpString(fixedBuffer), mFixedLength(true) {}

KZString::KZString(const char* text) {
    if (text)
        Assign(text, static_cast<u32>(std::strlen(text)));
}

KZString::KZString(const char* text, u32 length) {
    Assign(text, length);
}

KZString::KZString(const KZString& other) {
    Assign(other.mpString, other.mLength);
}

KZString::KZString(KZString&& other) noexcept {
    *this = std::move(other);
}

KZString::~KZString() {
    Release();
}

KZString& KZString::operator=(const char* text) {
    Assign(text, text ? static_cast<u32>(std::strlen(text)) : 0);
    return *this;
}

KZString& KZString::operator=(const KZString& other) {
    Assign(other.mpString, other.mLength);
    return *this;
}

KZString& KZString::operator=(KZString&& other) noexcept {
    // A fixed buffer cannot change owner, so the text is copied. Without as_const this line would
    // call itself again.
    if (mFixedLength || other.mFixedLength)
        return *this = std::as_const(other);
    // Moving a string into itself would otherwise free the buffer it is about to keep.
    if (this != &other) {
        Release();
        mCapacity = std::exchange(other.mCapacity, 0);
        mLength = std::exchange(other.mLength, 0);
        mpString = std::exchange(other.mpString, nullptr);
    }
    return *this;
}

// Leaves mpString pointing at freed memory, so callers must set it at once unless the string is
// going away.
void KZString::Release() {
    if (!mFixedLength)
        gpAllocTopLevel->Free(mpString, 0, __FILE__, __LINE__);
}

void KZString::Reserve(u32 length) {
    // A null string gets a buffer even for length 0. A fixed one never grows, so callers must cut
    // the text first.
    if (mFixedLength || (mpString && length <= mCapacity))
        return;
    // Grows by at least half, so repeated appends seldom allocate. From an empty string, 20
    // becomes 31, a block of 32 bytes.
    const u32 capacity =
        std::max(length, mCapacity + mCapacity / 2) | 15; // fills a block with the terminator
    char* buffer = static_cast<char*>(KZNew(std::size_t{capacity} + 1, 0, __FILE__, __LINE__));
    std::memcpy(buffer, GetUtf8Ptr(), mLength + 1);
    Release();
    mpString = buffer;
    mCapacity = capacity;
}

// The text may lie inside this string's own buffer, and a null text makes a heap string null.
void KZString::Assign(const char* text, u32 length) {
    if (!text) {
        // Return to the state without a buffer. A fixed-size string always keeps its buffer.
        if (mFixedLength) {
            mLength = 0;
            mpString[0] = 0;
        } else {
            Release();
            mpString = nullptr;
            mCapacity = mLength = 0;
        }
        return;
    }
    if (length > mCapacity && mFixedLength)
        length = GetWholeLength(text, mCapacity);
    // Copies the text before the old buffer is freed, as the text may be part of it.
    if (length > mCapacity || !mpString) {
        KZString copy;
        copy.Append({text, length});
        *this = std::move(copy);
        return;
    }
    std::memmove(mpString, text, length);
    mpString[length] = 0;
    mLength = length;
}

KZString& KZString::Append(char character) {
    return Append({&character, 1});
}

KZString& KZString::Append(std::string_view text) {
    Insert(mLength, text);
    return *this;
}

// A position past the end appends.
void KZString::Insert(u32 position, std::string_view text) {
    position = std::min(position, mLength);
    const u32 length = mLength + static_cast<u32>(text.size());
    const bool isOwnText = mpString && text.data() >= mpString && text.data() <= mpString + mLength;
    // Text from this buffer would be shifted or freed while it is being inserted, so the result is
    // built aside. Fixed strings that overflow take the same way and are cut on assignment:
    // inserting "XY" at 1 into "abcd" with capacity 5 gives "aXYbc".
    if (isOwnText || (mFixedLength && length > mCapacity)) {
        KZString whole = Left(position);
        whole.Append(text).Append(GetView().substr(position));
        *this = std::move(whole);
        return;
    }
    Reserve(length);
    // Moves the tail and its terminator first, which opens the gap for the text.
    std::memmove(mpString + position + text.size(), mpString + position, mLength - position + 1);
    std::memcpy(mpString + position, text.data(), text.size());
    mLength = length;
}

void KZString::Erase(u32 position, u32 count) {
    if (position >= mLength)
        return;
    // Clamping before the addition below lets callers pass any large count to erase the rest.
    count = std::min(count, mLength - position);
    std::memmove(mpString + position, mpString + position + count, mLength - position - count + 1);
    mLength -= count;
}

void KZString::Replace(std::string_view find, std::string_view with) {
    u32 index = 0;
    // An empty search text would match at every position and never advance.
    if (find.empty() || find == with || !Find(find, &index))
        return;
    KZString result;
    u32 start = 0;
    do {
        result.Append(GetView().substr(start, index - start)).Append(with);
        // Continues behind the match in the unchanged source, so replacing "a" with "aa" ends.
        start = index + static_cast<u32>(find.size());
    } while (Find(find, &index, start));
    result.Append(GetView().substr(start));
    *this = std::move(result);
}

void KZString::Replace(char find, char with) {
    std::replace(mpString, mpString + mLength, find, with);
}

void KZString::Truncate(u32 characters) {
    u32 position = 0;
    for (; position < mLength; ++position) {
        // Counts down at the first byte of each character. For "éa" and 1, the cut comes at byte
        // 2, after both bytes of é.
        if (!IsContinuation(mpString[position]) && characters-- == 0)
            return Erase(position, mLength);
    }
}

void KZString::ToLower() {
    std::transform(mpString, mpString + mLength, mpString, ToLowerAscii);
}

void KZString::Format(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    FormatList(format, arguments);
    va_end(arguments);
}

KZString KZFormat(const char* format, ...) {
    KZString text;
    va_list arguments;
    va_start(arguments, format);
    text.FormatList(format, arguments);
    va_end(arguments);
    return text;
}

void KZString::FormatList(const char* format, va_list arguments) {
    char buffer[cFormatBufferSize + 1]; // the extra byte shows whether the last character was cut
    const int length = std::vsnprintf(buffer, sizeof buffer, format, arguments);
    constexpr u32 cMost = cFormatBufferSize - 1;
    // The text was too long. Byte 4095 still holds real text here, so GetWholeLength can tell
    // whether the cut would split a character.
    if (length > static_cast<int>(cMost))
        Assign(buffer, GetWholeLength(buffer, cMost));
    else
        Assign(buffer, static_cast<u32>(std::max(length, 0)));
}

void KZString::FormatMinutesSeconds(f32 seconds, bool decimal) {
    const f64 steps = decimal ? 10 : 1;
    // Rounds before splitting off the minutes: 59.96 with a decimal becomes 60.0 and shows as
    // "01:00.0", not "00:60.0".
    const f64 shown = std::round(seconds * steps) / steps;
    const f64 minutes = std::floor(shown / 60);
    Format("%02.0f:%0*.*f", minutes, decimal ? 4 : 2, decimal ? 1 : 0, shown - minutes * 60);
}

void KZString::SetFromWide(const u16* units, u32 count) {
    KZString text("");
    for (u32 i = 0; i < count; ++i) {
        u32 character = units[i];
        if (character >= 0xD800 && character < 0xE000) {
            // A high surrogate followed by a low one forms one character: D83D DE00 gives 0x1F600.
            // Any surrogate without its partner becomes the replacement character.
            const bool isPair =
                character < 0xDC00 && i + 1 < count && units[i + 1] >= 0xDC00 && units[i + 1] < 0xE000;
            character = isPair ? 0x10000 + ((character - 0xD800) << 10) + (units[++i] - 0xDC00u)
                               : cReplacementCharacter;
        }
        char bytes[4];
        text.Append({bytes, EncodeCharacter(character, bytes)});
    }
    *this = std::move(text);
}

// Stores the byte length and then the bytes without a terminator. A failed read leaves the string
// unchanged.
bool KZString::Serialize(KZStream* stream, bool isWriting, bool swap) {
    u32 length = mLength;
    if (!stream->SerializeBytes(&length, sizeof length, isWriting, swap))
        return false;
    if (isWriting)
        return stream->Write(GetUtf8Ptr(), mLength);
    // Checked before Reserve, so a damaged length cannot ask for a huge buffer.
    if (length > stream->GetBytesLeft())
        return false;
    KZString text;
    text.Reserve(length);
    if (!stream->Read(text.mpString, length))
        return false;
    text.mpString[length] = 0;
    text.mLength = length;
    *this = std::move(text);
    return true;
}

bool KZString::operator==(const char* text) const {
    // If either side is null, they are equal only if both are, so a null string does not equal "".
    return text && mpString ? GetView() == text : text == mpString;
}

const char* KZString::GetCStringPtr() const {
    const std::string_view text = GetView();
    KZ_ASSERT(std::all_of(text.begin(), text.end(), [](char c) { return static_cast<u8>(c) < 0x80; }),
              "GetCStringPtr() only works for ascii characters!");
    return text.data();
}

u32 KZString::GetCharacterCount() const {
    const std::string_view text = GetView();
    return static_cast<u32>(text.size()) -
           static_cast<u32>(std::count_if(text.begin(), text.end(), IsContinuation));
}

u32 KZString::GetUtf8CharAt(u32 character) const {
    for (u32 position = 0; position < mLength; ++position) {
        // Skips the rest of a character without counting it, then counts down at each first byte.
        if (IsContinuation(mpString[position]) || character-- > 0)
            continue;
        // Remains the result if decoding fails, since DecodeCharacter writes nothing then.
        u32 result = cReplacementCharacter;
        DecodeCharacter(GetView().substr(position), &result);
        return result;
    }
    return 0;
}

u32 KZString::GetHash() const {
    // Starts from 0 instead of the usual 1, so the hash differs from a standard Adler-32 checksum.
    return static_cast<u32>(adler32(0, reinterpret_cast<const Bytef*>(GetUtf8Ptr()), mLength));
}

bool KZString::Find(std::string_view what, u32* index, u32 start) const {
    const std::size_t found = GetView().find(what, start);
    if (found == std::string_view::npos)
        return false;
    if (index)
        *index = static_cast<u32>(found);
    return true;
}

bool KZString::FindLast(std::string_view what, u32* index, u32 n) const {
    std::size_t found = GetView().rfind(what);
    // Steps back to the nth match from the end; matches may overlap. After a match at 0 nothing
    // earlier exists, and found - 1 would wrap around and search the whole text again.
    for (; n > 1 && found != std::string_view::npos; --n)
        found = found ? GetView().rfind(what, found - 1) : std::string_view::npos;
    if (found == std::string_view::npos)
        return false;
    if (index)
        *index = static_cast<u32>(found);
    return true;
}

bool KZString::StartsWith(std::string_view text, bool ignoreCase) const {
    return mpString && IsEqual(GetView().substr(0, text.size()), text, ignoreCase);
}

bool KZString::EndsWith(std::string_view text, bool ignoreCase) const {
    // The size test keeps the subtraction from wrapping below zero.
    return mpString && text.size() <= mLength &&
           IsEqual(GetView().substr(mLength - text.size()), text, ignoreCase);
}

KZString KZString::Left(u32 count) const {
    return Mid(0, count);
}

KZString KZString::Mid(u32 start, u32 count) const {
    // Clamps the start because substr throws beyond the end; it shortens an excessive count by
    // itself.
    return KZString(GetView().substr(std::min(start, mLength), count));
}

bool KZString::TryParseInt(int* out) const {
    KZString digits = *this;
    // Drops thousands separators, so "1,000" gives 1000.
    digits.Replace(",", "");
    const std::string_view text = digits;
    int value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // Rejects overflow and trailing text such as "12abc". The output is written on success only,
    // which ToInt relies on for its 0.
    if (error != std::errc() || end != text.data() + text.size())
        return false;
    *out = value;
    return true;
}

bool KZString::ParseFloat(f32* out) const {
    std::string_view text = GetView();
    // from_chars accepts no leading plus, so one is removed; "+-1" keeps its plus and fails.
    if (text.starts_with('+') && !text.starts_with("+-"))
        text.remove_prefix(1);
    if (text.find_first_not_of("0123456789.eE+-") != std::string_view::npos) // rejects "inf" and "nan"
        return false;
    f32 value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size())
        return false;
    *out = value;
    return true;
}

int KZString::ToInt() const {
    int value = 0;
    TryParseInt(&value);
    return value;
}

f32 KZString::ToFloat() const {
    f32 value = 0;
    ParseFloat(&value);
    return value;
}

void KZString::Tokenize(const char* delimiters, KZArray<KZString>* out, bool keepEmpty, bool quotes) const {
    KZString token("");
    bool isQuoted = false;
    auto endToken = [&] {
        if (keepEmpty || !token.IsEmpty())
            out->push_back(token);
        token = "";
    };
    for (char c : GetView()) {
        // Quotes are dropped and may open inside a word: a"b c"d gives the single token ab cd.
        if (quotes && c == '"')
            isQuoted = !isQuoted;
        else if (!isQuoted && std::strchr(delimiters, c))
            endToken();
        else
            token.Append(c);
    }
    // The last token has no delimiter after it. With keepEmpty, an empty string therefore yields
    // one empty token.
    endToken();
}

void KZString::CopyToAscii(char* buffer, u32 size) const {
    if (size == 0)
        return;
    char* end = buffer;
    for (char c : GetView()) {
        if (end == buffer + size - 1)
            break;
        // Each character outside ASCII gives one question mark, because its continuation bytes are
        // skipped.
        if (!IsContinuation(c))
            *end++ = static_cast<u8>(c) < 0x80 ? c : '?';
    }
    *end = 0;
}

// The position must point into this string, at the start of a character. At the end it returns 0
// and leaves outLength alone.
u16 KZString::DecodeWideCharAt(const char* position, int* outLength) const {
    if (!position || !mpString || position >= mpString + mLength)
        return 0;
    u32 character = 0;
    const u32 length =
        DecodeCharacter({position, static_cast<std::size_t>(mpString + mLength - position)}, &character);
    if (length == 0) {
        KZ_FAIL("Invalid UTF8 character: %d", static_cast<u8>(*position));
        *outLength = -1;
        return 0;
    }
    *outLength = static_cast<int>(length);
    // A character above 0xFFFF does not fit one unit; the length of 4 tells DecodeToWide to write
    // a pair instead.
    return static_cast<u16>(character > 0xFFFF ? cReplacementCharacter : character);
}

void KZString::DecodeToWide(u16* buffer, u32 capacity) const {
    if (capacity == 0)
        return;
    const char* position = mpString;
    // The last unit is reserved for the terminator.
    const u16* last = buffer + capacity - 1;
    int length = 0;
    while (position < mpString + mLength) {
        const u16 unit = DecodeWideCharAt(position, &length);
        const bool isPair = length == 4;
        // Stops at invalid text, and before a pair that would fit only by half.
        if (length < 0 || last - buffer < (isPair ? 2 : 1))
            break;
        if (isPair) {
            // Splits the character into surrogates; 0xD7C0 is 0xD800 less the 0x40 that 0x10000
            // contributes after the shift. 0x1F600 gives D83D DE00.
            u32 character = 0;
            DecodeCharacter({position, 4}, &character);
            *buffer++ = static_cast<u16>(0xD7C0 + (character >> 10));
            *buffer++ = static_cast<u16>(0xDC00 + (character & 0x3FF));
        } else {
            *buffer++ = unit;
        }
        position += length;
    }
    *buffer = 0;
}
