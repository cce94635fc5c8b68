#pragma once

// The glyphs of a bitmap font, with the position of each in the font's texture and its spacing.

#include "engine/allocator/kzcontainers.h"

class KZStream;
class KZTextureAsset;

class KZFont {
public:
    struct Glyph {
        u32 mCharacter;
        f32 mU0, mV0, mU1, mV1;
        f32 mWidth, mHeight;
        f32 mXOffset, mYOffset;
        f32 mAdvance;
    };

    KZTextureAsset* mTexture = nullptr; // set and kept loaded by the font's asset

    // Replaces the glyphs. On failure the font stays as it was.
    bool Load(KZStream* stream);

    f32 GetLineHeight() const { return mLineHeight; }
    // Returns null if the font does not have the character.
    const Glyph* FindGlyph(u32 character) const;

private:
    f32 mLineHeight = 0.0f;
    KZArray<Glyph> mGlyphs;
    KZHashMap<u32, u32> mGlyphIndices; // by character
};
