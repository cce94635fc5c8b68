/*
 * Pins down how the engine's string treats missing text, numbers, edits in place, UTF-8, tokens,
 * times and storage. The tests share no state and work on small literals whose results can be
 * worked out by hand. Lengths and search positions count bytes, while character access and
 * truncation count whole characters, so many samples mix characters of one to four bytes. Where
 * bad input is reported, the report is caught and its text compared.
 */
#include "engine/fileio/kzstream.h"
#include "engine/utilities/kzstring.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <locale>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(String, TellsNoTextFromEmptyText) {
    const KZString none;
    KZString text = none;
    // Two strings are equal if one has no text and the other is empty, but a comparison with a
    // literal tells them apart.
    EXPECT_TRUE(none == KZString(""));
    EXPECT_FALSE(none == "");
    EXPECT_FALSE(text == "");
    EXPECT_TRUE(text == nullptr);
    text = "";
    EXPECT_TRUE(text == "" && text == none);
    EXPECT_FALSE(none.StartsWith(""));
    EXPECT_TRUE(text.StartsWith(""));
    text = none;
    EXPECT_FALSE(text == "");

    EXPECT_TRUE(none < KZString("a") && !(KZString("a") < none) && !(none < text));
    EXPECT_EQ(KZStrCmp("a", nullptr), 1);
    // Bytes compare as signed values: 0xC3 is -61, which is less than the 97 of "a".
    EXPECT_LT(KZStrCmp("\xC3", "a"), 0);
    EXPECT_EQ(KZStrCmp("TOWER\xC3\x84", "tower\xC3\x84", true), 0);
}

TEST(String, ParsesNumbers) {
    const struct {
        const char* mText;
        bool mIsInt;
        int mInt;
        bool mIsFloat;
        f32 mFloat;
    } cases[] = {
        {"1,234", true, 1234, false, 0},
        {"-20", true, -20, true, -20},
        {"-2147483648", true, -2147483647 - 1, true, -2147483648.f},
        {"2147483648", false, 0, true, 2147483648.f},
        {"000000000000012", true, 12, true, 12},
        {"-", false, 0, false, 0},
        {"", false, 0, false, 0},
        {"12a", false, 0, false, 0},
        {"+1.5e2", false, 0, true, 150},
        {".5", false, 0, true, .5f},
        {"+-1", false, 0, false, 0},
        {"inf", false, 0, false, 0},
        {"nan", false, 0, false, 0},
        {"1e99", false, 0, false, 0},
    };
    for (const auto& test : cases) {
        // 77 is no expected result, so finding it again proves that a failed parse leaves the
        // output alone.
        int integer = 77;
        f32 number = 77;
        EXPECT_EQ(KZString(test.mText).TryParseInt(&integer), test.mIsInt) << test.mText;
        EXPECT_EQ(integer, test.mIsInt ? test.mInt : 77) << test.mText;
        EXPECT_EQ(KZString(test.mText).ParseFloat(&number), test.mIsFloat) << test.mText;
        EXPECT_EQ(number, test.mIsFloat ? test.mFloat : 77) << test.mText;
    }
}

TEST(String, ChangesInPlace) {
    KZString text = "one two one";
    text.Replace("one", "three");
    EXPECT_EQ(text, "three two three");
    // This leaves " two ". Inserting that at 1 gives " " + " two " + "two ", and the two erasures
    // then keep only "two", the second one stopping at the end of the text.
    text.Replace("three", "");
    text.Insert(1, text); // its own text, while it grows
    EXPECT_EQ(text, "  two two ");
    text.Erase(0, 2);
    text.Erase(3, 100);
    EXPECT_EQ(text, "two");
    // The source lies inside the string's own buffer, so an assignment that freed or overwrote the
    // buffer first would read ruined text.
    text = text.GetUtf8Ptr() + 1;
    EXPECT_EQ(text, "wo");
    for (int i = 0; i < 10; ++i)
        text += text;
    // Two bytes doubled ten times are 2 * 1024.
    EXPECT_EQ(text.GetLength(), 2048u);
    EXPECT_EQ(text.Left(3) + "|" + text.Mid(2046) + text.Mid(9999), "wow|wo");

    u32 index = 99;
    text = "a.b.c";
    // The last argument counts occurrences. The dots are at 1 and 3, so the second is at 3 from
    // the front and at 1 from the back, and there is no third. A failed search leaves the index as
    // it was.
    EXPECT_TRUE(text.Find(".", &index, 2) && index == 3);
    EXPECT_TRUE(text.FindLast(".", &index, 2) && index == 1);
    EXPECT_FALSE(text.FindLast(".", &index, 3) || text.Find("x", &index));
    EXPECT_EQ(index, 1u);
    EXPECT_TRUE(text.EndsWith(".C", true) && !text.EndsWith(".C") && !text.EndsWith("xa.b.c"));
    EXPECT_EQ(KZString("abc").GetHash(), 0x024A0126u);
}

TEST(String, CountsCutsAndConvertsWholeCharacters) {
    const KZString text = "a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80z"; // a, e acute, euro, a face, z
    // The characters take 1 + 2 + 3 + 4 + 1 = 11 bytes.
    EXPECT_EQ(text.GetCharacterCount(), 5u);
    EXPECT_EQ(text.GetUtf8CharAt(3), 0x1F600u);
    EXPECT_EQ(text.GetUtf8CharAt(5), 0u);
    // Room for four characters and the terminator. A character beyond ASCII becomes one question
    // mark, however many bytes it has, and the z no longer fits.
    char ascii[5];
    text.CopyToAscii(ascii, sizeof ascii);
    EXPECT_STREQ(ascii, "a???");

    // The face needs a surrogate pair, so five characters become six units and a terminator.
    u16 wide[7];
    text.DecodeToWide(wide, 7);
    EXPECT_THAT(wide, ElementsAre('a', 0xE9, 0x20AC, 0xD83D, 0xDE00, 'z', 0));
    KZString back;
    back.SetFromWide(wide, 6);
    EXPECT_EQ(back, text);
    text.DecodeToWide(wide, 5); // no room for both halves of the face
    EXPECT_EQ(wide[3], 0);

    KZString cut = text;
    cut.Truncate(3);
    EXPECT_EQ(cut, "a\xC3\xA9\xE2\x82\xAC");
    // The limit is five bytes. "a" and the accented e take three, and the euro would make six, so
    // it is dropped whole; "bc" then fills the rest.
    KZStringFixed<5> fixed = text;
    EXPECT_EQ(fixed, "a\xC3\xA9");
    fixed.Append("bcdef");
    EXPECT_EQ(fixed,
              "a\xC3\xA9"
              "bc");

    KZString accents;
    for (int i = 0; i < 2500; ++i)
        accents += "\xC3\xA9";
    // The 5000 bytes are cut between characters: 2047 of two bytes each remain.
    EXPECT_EQ(KZFormat("%s", accents.GetUtf8Ptr()).GetLength(), 4094u);

    // 0xC3, which is 195, starts a character of two bytes, but "(" cannot continue it.
    const KZString broken = "\xC3(";
    int length = 5;
    EXPECT_THAT(ReportsOf([&] { EXPECT_EQ(broken.DecodeWideCharAt(broken.GetUtf8Ptr(), &length), 0); }),
                HasSubstr("Invalid UTF8 character: 195"));
    EXPECT_EQ(length, -1);
    EXPECT_THAT(ReportsOf([] { KZStringFixedLength made{KZString()}; }),
                HasSubstr("KZString: mpString is NULL!"));
    EXPECT_THAT(ReportsOf([&] { EXPECT_STREQ(text.GetCStringPtr(), text.GetUtf8Ptr()); }),
                HasSubstr("only works for ascii"));
}

TEST(String, SplitsIntoTokens) {
    KZArray<KZString> tokens;
    // The double space yields no empty token, and the quotes hold their text together and
    // disappear. The call below keeps the empty token and the quote.
    KZString(" -mission  \"a b\\c\" x").Tokenize(" \t", &tokens, false, true);
    EXPECT_THAT(tokens, ElementsAre("-mission", "a b\\c", "x"));
    tokens.clear();
    KZString("1,,\"2").Tokenize(",", &tokens, true);
    EXPECT_THAT(tokens, ElementsAre("1", "", "\"2"));
}

TEST(String, FormatsMinutesAndSeconds) {
    // Rounding comes before the split into minutes and seconds: 119.7 becomes 120 and thus 02:00,
    // where the reverse order would give 01:60.
    const struct {
        f32 mSeconds;
        bool mDecimal;
        const char* mText;
    } cases[] = {{315, false, "05:15"},
                 {119.7f, false, "02:00"},
                 {119.96f, true, "02:00.0"},
                 {61.26f, true, "01:01.3"}};
    for (const auto& test : cases) {
        KZString text;
        text.FormatMinutesSeconds(test.mSeconds, test.mDecimal);
        EXPECT_EQ(text, test.mText);
    }
}

TEST(String, StoresLengthAndBytes) {
    KZStream stream;
    stream.AllocateBuffer(12);
    KZString text = "abc";
    EXPECT_TRUE(text.Serialize(&stream, true, true));
    EXPECT_EQ(std::string(reinterpret_cast<char*>(stream.GetBuffer()), 7), std::string("\0\0\0\3abc", 7));
    // Seven of the twelve bytes are used, and this text needs 4 + 6.
    EXPECT_FALSE(KZString("123456").Serialize(&stream, true, false));

    stream.SetPosition(0);
    KZString read = "old";
    // Read in the other byte order, the length 3 becomes far more than the stream holds, so the
    // read fails and keeps the old text.
    EXPECT_FALSE(read.Serialize(&stream, false, false)); // 0x03000000 bytes
    EXPECT_EQ(read, "old");
    stream.SetPosition(0);
    EXPECT_TRUE(read.Serialize(&stream, false, true));
    EXPECT_EQ(read, "abc");
}

} // namespace
