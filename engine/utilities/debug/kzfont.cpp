/*
 * Reads a font from a stream and finds the glyph of a character. Load fills a separate font and
 * replaces this one only at the end, so a failure leaves the old one intact.
 */
#include "engine/utilities/debug/kzfont.h"

#include "engine/fileio/kzstream.h"

bool KZFont::Load(KZStream* stream) {
    constexpr u32 cVersion = 1;
    constexpr u32 cGlyphSize = 40;
    constexpr u32 cTranslationSize = 8;

    u32 version;
    if (!stream->ReadU32(&version))
        return false;
    // Such a high version means that the file has the other byte order.
    const bool swap = version > 0xFFFF;
    if (swap)
        KZEndianSwap(sizeof version, &version);
    if (!KZ_ASSERT(version == cVersion, "Found an unexpected version in the font data"))
        return false;

    KZFont font;
    const auto read = [&](auto* value) { return stream->SerializeBytes(value, sizeof *value, false, swap); };
    u32 count;
    // The division bounds the count before memory is reserved: 80 bytes left allow 2 glyphs of 40.
    // The reads in the loop therefore need no check.
    if (!read(&font.mLineHeight) || !read(&count) || count > stream->GetBytesLeft() / cGlyphSize)
        return false;
    font.mGlyphs.resize(count);
    for (u32 i = 0; i < count; ++i) {
        Glyph& glyph = font.mGlyphs[i];
        read(&glyph.mCharacter);
        for (f32* value : {&glyph.mU0, &glyph.mV0, &glyph.mU1, &glyph.mV1, &glyph.mWidth, &glyph.mHeight,
                           &glyph.mXOffset, &glyph.mYOffset, &glyph.mAdvance})
            read(value);
        font.mGlyphIndices[glyph.mCharacter] = i;
    }
    if (!read(&count) || count > stream->GetBytesLeft() / cTranslationSize)
        return false;
    for (u32 i = 0; i < count; ++i) {
        u32 character, glyph;
        if (!read(&character) || !read(&glyph) || glyph >= font.mGlyphs.size())
            return false;
        // Gives a further character an existing glyph, and replaces an earlier entry for the same
        // character.
        font.mGlyphIndices[character] = glyph;
    }
    // The texture is not in the stream, so it is carried over.
    font.mTexture = mTexture;
    *this = std::move(font);
    return true;
}

const KZFont::Glyph* KZFont::FindGlyph(u32 character) const {
    const auto found = mGlyphIndices.find(character);
    // The pointer is valid only until the next successful Load.
    return found == mGlyphIndices.end() ? nullptr : &mGlyphs[found->second];
}
