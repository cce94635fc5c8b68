#pragma once

// A UTF-8 string. Positions and counts are in bytes unless a function says characters. Case conversion and
// case-insensitive comparison cover only ASCII.
//
// A string that was never assigned has no buffer. It is empty and equals every other empty KZString, but not
// the C string "". Some records use this to distinguish "not given" from "empty".

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/kztypes.h"

#include <cstdarg>
#include <string_view>

class KZStream;

// Returns 0 for equal strings, 1 if exactly one is null, and otherwise the difference between the first bytes
// that differ.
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

    // Returns the text, and asserts if it is not pure ASCII. Never returns null.
    const char* GetCStringPtr() const;
    // Returns the text for code that accepts UTF-8, such as the user interface, files and sockets. Never
    // returns null.
    const char* GetUtf8Ptr() const { return mpString ? mpString : ""; }
    std::string_view GetView() const { return {GetUtf8Ptr(), mLength}; }
    operator std::string_view() const { return GetView(); }
    u32 GetLength() const { return mLength; }
    bool IsEmpty() const { return mLength == 0; }
    bool HasBuffer() const { return mpString != nullptr; }
    u32 GetCharacterCount() const;
    // Returns the code point at an index counted in characters, or 0 past the end.
    u32 GetUtf8CharAt(u32 character) const;
    u32 GetHash() const;

    // Leaves `index` unchanged if nothing is found.
    bool Find(std::string_view what, u32* index = nullptr, u32 start = 0) const;
    // Finds the n-th occurrence, counting from the end.
    bool FindLast(std::string_view what, u32* index = nullptr, u32 n = 1) const;
    // These return false for a string without a buffer.
    bool StartsWith(std::string_view text, bool ignoreCase = false) const;
    bool EndsWith(std::string_view text, bool ignoreCase = false) const;
    KZString Left(u32 count) const;
    KZString Mid(u32 start, u32 count = 0xFFFFFFFF) const;

    // Accepts an optional "-" and decimal digits, and skips commas. On failure, `out` is unchanged.
    bool TryParseInt(int* out) const;
    // Accepts a sign, digits, a fraction and an exponent. The decimal point is "." in every locale. On
    // failure, `out` is unchanged.
    bool ParseFloat(f32* out) const;
    // These return 0 if the text is not a number.
    int ToInt() const;
    f32 ToFloat() const;

    // Splits the text at every byte that is in `delimiters`. With `quotes`, text in double quotes is not
    // split, and the quotes are removed.
    void Tokenize(const char* delimiters, KZArray<KZString>* out, bool keepEmpty = false,
                  bool quotes = false) const;

    // Copies the text, replacing each non-ASCII character with "?".
    void CopyToAscii(char* buffer, u32 size) const;
    // Returns the character at the position as one UTF-16 unit (0xFFFD if it needs two), and writes its
    // length in bytes. At the end of the text, it returns 0 and leaves the length unchanged. For an invalid
    // character, it returns 0 and sets the length to -1.
    u16 DecodeWideCharAt(const char* position, int* outLength) const;
    // Converts the text to null-terminated UTF-16. It stops at the first invalid character.
    void DecodeToWide(u16* buffer, u32 capacity) const;

    // Modifying.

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

    // The result is limited to 4095 bytes. Never use text from string tables or players as the format.
    void Format(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void FormatList(const char* format, va_list arguments) __attribute__((format(printf, 2, 0)));
    // Formats 315 as "05:15", or as "05:15.0" with `decimal`.
    void FormatMinutesSeconds(f32 seconds, bool decimal);
    void SetFromWide(const u16* units, u32 count);

    // The stored form is the length in bytes as a u32, followed by the bytes. `swap` applies to the length.
    bool Serialize(KZStream* stream, bool isWriting, bool swap);

    bool operator==(const KZString& other) const { return GetView() == other.GetView(); }
    // A string without a buffer equals only null.
    bool operator==(const char* text) const;

protected:
    // This is for derived strings that supply a fixed buffer and truncate what does not fit.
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

// Returns a string formatted like KZString::Format.
KZString KZFormat(const char* format, ...) __attribute__((format(printf, 1, 2)));

// A KZString with an inline buffer of Size bytes. Longer text is truncated at a character boundary.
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
