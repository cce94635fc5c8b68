#pragma once

// Text in UTF-8. Positions and counts are in bytes unless an operation says characters; upper and lower case
// are those of ASCII.
//
// A string that never received text has no buffer. It has no characters, equals every other empty string, but
// not the C text "": some records tell "not given" from "empty" by this.

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/kztypes.h"

#include <cstdarg>
#include <string_view>

class KZStream;

// 0 for the same text, 1 when exactly one is null, else the difference of the first differing bytes.
int KZStrCmp(const char* a, const char* b, bool caseInsensitive = false);

class KZString {
public:
    KZString() = default;
    KZString(const char* text);
    KZString(const char* text, u32 length);
    explicit KZString(std::string_view text) : KZString(text.data(), static_cast<u32>(text.size())) {}
    KZString(const KZString& other);
    KZString(KZString&& other) noexcept;
    ~KZString();
    KZString& operator=(const char* text);
    KZString& operator=(const KZString& other);
    KZString& operator=(KZString&& other) noexcept;

    // Reading.

    // For ASCII text: asserts when there is more, and gives the text all the same. Never null.
    const char* GetCStringPtr() const;
    // For callers that pass UTF-8 on: the user interface, files, sockets. Never null.
    const char* GetUtf8Ptr() const { return mpString ? mpString : ""; }
    std::string_view GetView() const { return {GetUtf8Ptr(), mLength}; }
    operator std::string_view() const { return GetView(); }
    u32 GetLength() const { return mLength; }
    bool IsEmpty() const { return mLength == 0; }
    bool HasBuffer() const { return mpString != nullptr; }
    u32 GetCharacterCount() const;
    // The character of this index in characters; 0 past the end.
    u32 GetUtf8CharAt(u32 character) const;
    u32 GetHash() const;

    // The index stays untouched when nothing is found.
    bool Find(std::string_view what, u32* index = nullptr, u32 start = 0) const;
    // The n-th occurrence counted from the end.
    bool FindLast(std::string_view what, u32* index = nullptr, u32 n = 1) const;
    // False for a string without a buffer.
    bool StartsWith(std::string_view text, bool ignoreCase = false) const;
    bool EndsWith(std::string_view text, bool ignoreCase = false) const;
    KZString Left(u32 count) const;
    KZString Mid(u32 start, u32 count = 0xFFFFFFFF) const;

    // An optional "-" and decimal digits; commas are skipped. False leaves the result untouched.
    bool TryParseInt(int* out) const;
    // Sign, digits, fraction, exponent, with "." in every locale. False leaves the result untouched.
    bool ParseFloat(f32* out) const;
    // 0 when the text is no number.
    int ToInt() const;
    f32 ToFloat() const;

    // Splits at every byte that is in delimiters. With quotes, text between double quotes stays whole and
    // loses them.
    void Tokenize(const char* delimiters, KZArray<KZString>* out, bool keepEmpty = false,
                  bool quotes = false) const;

    // The ASCII characters, one "?" for each other one.
    void CopyToAscii(char* buffer, u32 size) const;
    // The character at this place of the text as one UTF-16 unit (0xFFFD when it needs two), and its length
    // in bytes. 0 at the end of the text, with the length untouched, and for an invalid character, with
    // length -1.
    u16 DecodeWideCharAt(const char* position, int* outLength) const;
    // UTF-16, always ended by 0. Stops early at an invalid character.
    void DecodeToWide(u16* buffer, u32 capacity) const;

    // Changing.

    void Assign(const char* text, u32 length);
    KZString& Append(char character);
    KZString& Append(std::string_view text);
    KZString& operator+=(char character) { return Append(character); }
    KZString& operator+=(std::string_view text) { return Append(text); }
    void Insert(u32 position, std::string_view text);
    void Erase(u32 position, u32 count);
    void Replace(std::string_view find, std::string_view with);
    void Replace(char find, char with);
    void Truncate(u32 characters);
    void ToLower();
    void Clear() { Truncate(0); }
    void Reserve(u32 length);

    // At most 4095 bytes. Text from tables or players is an argument, never the format.
    void Format(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void FormatList(const char* format, va_list arguments) __attribute__((format(printf, 2, 0)));
    // 315 gives "05:15", with decimal "05:15.0".
    void FormatMinutesSeconds(f32 seconds, bool decimal);
    void SetFromWide(const u16* units, u32 count);

    // u32 length in bytes (swapped when asked for), then the bytes.
    bool Serialize(KZStream* stream, bool isWriting, bool swap);

    bool operator==(const KZString& other) const { return GetView() == other.GetView(); }
    // A string without a buffer equals only null.
    bool operator==(const char* text) const;

protected:
    // For strings that live in a buffer of their own and cut what does not fit.
    KZString(char* fixedBuffer, u32 capacity);

private:
    void Release();

    u32 mCapacity = 0;
    u32 mLength = 0;
    char* mpString = nullptr;
    bool mFixedLength = false;
};

bool operator<(const KZString& a, const KZString& b);

inline KZString operator+(KZString a, std::string_view b) {
    a.Append(b);
    return a;
}

// KZString::Format as an expression.
KZString KZFormat(const char* format, ...) __attribute__((format(printf, 1, 2)));

// The same interface over an inline buffer of Size bytes. Longer text is cut at a whole character.
template <u32 Size>
class KZStringFixed : public KZString {
public:
    KZStringFixed() : KZString(mBuffer, Size) {}
    KZStringFixed(const char* text) : KZStringFixed() { KZString::operator=(text); }
    KZStringFixed(const KZString& text) : KZStringFixed() {
        if (KZ_ASSERT(text.HasBuffer(), "KZString: mpString is NULL!"))
            KZString::operator=(text);
    }
    KZStringFixed(const KZStringFixed& other) : KZStringFixed() { KZString::operator=(other); }
    KZStringFixed& operator=(const KZStringFixed& other) {
        KZString::operator=(other);
        return *this;
    }
    using KZString::operator=;

private:
    char mBuffer[Size + 1] = {};
};
using KZStringFixedLength = KZStringFixed<256>;

template <>
struct std::hash<KZString> {
    std::size_t operator()(const KZString& text) const {
        return std::hash<std::string_view>()(text.GetView());
    }
};
