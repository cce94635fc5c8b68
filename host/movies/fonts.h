#pragma once

// The font faces, and the names by which movies refer to them.
//
// A character that a face lacks is taken from the first other face that has it. All digits get the width of
// the widest, so that changing numbers do not jitter.

#include "host/movies/services.h"

#include <array>
#include <map>
#include <unordered_map>

struct FT_FaceRec_;
struct FT_LibraryRec_;
struct hb_font_t;

namespace host::movies {

class Face;

// Lengths are in units of the font size.
struct Glyph {
    const Face* face = nullptr; // null if there is nothing to draw
    u32 index = 0;
    f32 advance = 0.0f;
    f32 shift = 0.0f; // an offset to the right, within the advance
};

class Face {
public:
    std::string name;
    bool isBold = false;
    bool isItalic = false;
    u8 id = 0;
    f32 ascent = 1.0f;
    f32 descent = 0.25f; // measured downwards
    FT_FaceRec_* handle = nullptr;
    File file;

private:
    friend class Fonts;
    std::array<Glyph, 256> mCommon;
    std::unordered_map<char32_t, Glyph> mOthers;
    std::unordered_map<u64, f32> mKerning;
    hb_font_t* mShaper = nullptr;
};

class Fonts {
public:
    enum Style : u32 { Italic = 1, Bold = 2, Keep = 16 };

    Fonts();
    ~Fonts();
    Fonts(const Fonts&) = delete;

    // Adds the faces that a font movie lists:
    //     {"fonts": [{"name": "Inter", "file": "Fonts/Inter-Bold.otf", "bold": true}, ...]}
    // Logs which of them cannot be read, and returns false if there is none to use.
    bool AddFontsFrom(FileOpener& files, Log& log, const std::string& url);

    // Maps a key that movies use to a font name. The style selects the face, and Keep lets the text choose
    // the style.
    void MapFont(const std::string& key, const std::string& name, u32 style);

    // Returns the closest matching face. An unknown key is matched by style alone. Returns null if there are
    // no faces.
    Face* FindFace(const std::string& key, bool isBold, bool isItalic);
    const Glyph& FindGlyph(Face& face, char32_t character);
    // Returns the adjustment to the spacing between two letters. A negative value moves them closer.
    f32 FindKerning(Face& face, char32_t left, char32_t right);

private:
    Face* AddFace(File file);
    Glyph LoadGlyph(Face& face, char32_t character);

    FT_LibraryRec_* mLibrary = nullptr;
    std::vector<std::unique_ptr<Face>> mFaces;
    struct Mapping {
        std::string name;
        u32 style;
    };
    std::map<std::string, Mapping, std::less<>> mMappings;
};

} // namespace host::movies
