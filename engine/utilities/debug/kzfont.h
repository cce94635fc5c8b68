#pragma once

// The glyphs of a bitmap font: where each lies in the font's texture and how it joins its neighbours.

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

    KZTextureAsset* mTexture = nullptr; // set by the font's asset, which holds it

    // Replaces the glyphs. On failure the font stays as it was.
    bool Load(KZStream* stream);

    f32 GetLineHeight() const { return mLineHeight; }
    // Null for a character that the font does not have.
    const Glyph* FindGlyph(u32 character) const;

private:
    f32 mLineHeight = 0.0f;
    KZArray<Glyph> mGlyphs;
    KZHashMap<u32, u32> mGlyphIndices; // by character
};
