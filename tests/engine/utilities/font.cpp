/*
 * Builds small fonts in memory and checks that they load in either byte order and that damaged
 * ones are refused. A refused load must leave the glyphs of the last good one in place.
 */
#include "engine/utilities/debug/kzfont.h"

#include "engine/fileio/kzstream.h"
#include "tests/reports.h"

#include <bit>

namespace {

// Returns a font with one glyph, which shows both 'A' and 'a'.
KZArray<u32> MakeFont(u32 glyphIndex) {
    // The second word is the line height. The floats 1 to 9 that follow 'A' fill the glyph from
    // mU0 to mAdvance.
    KZArray<u32> words = {1, std::bit_cast<u32>(20.0f), 1, 'A'};
    for (f32 i = 1; i <= 9; ++i)
        words.push_back(std::bit_cast<u32>(i));
    // The last word is the index of the glyph that 'a' shares. With one glyph only 0 is valid, so
    // MakeFont(1) gives a damaged font.
    words.insert(words.end(), {1, 'a', glyphIndex});
    return words;
}

bool Load(KZFont* font, const KZArray<u32>& words) {
    KZStream stream;
    stream.AttachBuffer(words.data(), words.size() * sizeof(u32));
    return font->Load(&stream);
}

TEST(Font, ReadsBothByteOrders) {
    KZArray<u32> words = MakeFont(0);
    for (const bool swapped : {false, true}) {
        if (swapped) {
            // Floats are stored as their bits, so the same swap serves them too.
            for (u32& word : words)
                word = __builtin_bswap32(word);
        }
        KZFont font;
        ASSERT_TRUE(Load(&font, words));
        EXPECT_EQ(font.GetLineHeight(), 20.0f);
        const KZFont::Glyph* glyph = font.FindGlyph('a');
        ASSERT_TRUE(glyph);
        EXPECT_EQ(glyph, font.FindGlyph('A'));
        EXPECT_EQ(glyph->mU0, 1.0f);
        EXPECT_EQ(glyph->mAdvance, 9.0f);
        EXPECT_EQ(font.FindGlyph('b'), nullptr);
    }
}

TEST(Font, RefusesDamagedData) {
    KZFont font;
    ASSERT_TRUE(Load(&font, MakeFont(0)));
    EXPECT_FALSE(Load(&font, MakeFont(1)));
    KZArray<u32> words = MakeFont(0);
    words[2] = 0xFFFFFFFF;
    EXPECT_FALSE(Load(&font, words));
    words[0] = 2;
    EXPECT_FALSE(ReportsOf([&] { Load(&font, words); }).empty());
    EXPECT_TRUE(font.FindGlyph('a')) << "the font lost its glyphs";
}

} // namespace
