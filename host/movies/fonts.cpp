/*
 * Loads font faces and answers three questions about them: which face suits a request, which glyph
 * shows a character, and how far a pair of letters moves together. FreeType supplies glyph indices
 * and advances, and HarfBuzz the kerning. Everything is measured in font units and divided by the
 * units per em, so results hold for any size. Answers are cached in the face that was asked, even
 * when the glyph comes from another one.
 */
#include "host/movies/fonts.h"

#include "host/movies/document.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include <hb.h>

#include <algorithm>

namespace host::movies {

Fonts::Fonts() {
    FT_Init_FreeType(&mLibrary);
}

Fonts::~Fonts() {
    // Both libraries read from the file that the face holds, so their objects go before mFaces is
    // destroyed. The library comes last because the faces belong to it.
    for (const auto& face : mFaces) {
        hb_font_destroy(face->mShaper);
        FT_Done_Face(face->handle);
    }
    FT_Done_FreeType(mLibrary);
}

bool Fonts::AddFontsFrom(FileOpener& files, Log& log, const std::string& url) {
    Json::Value root;
    const std::optional<File> document = OpenDocument(files, log, url, root);
    if (!document)
        return false;
    for (const Json::Value& entry : root["fonts"]) {
        const auto getFlag = [&](const char* name) { return entry[name].isBool() && entry[name].asBool(); };
        const std::string path = ResolvePath(url, entry["file"].isString() ? entry["file"].asString() : "");
        std::optional<File> file = files.OpenFile(path);
        Face* face = file ? AddFace(std::move(*file)) : nullptr;
        if (!face) {
            log.LogMessage(LogParse | LogError, "%scannot read the font %s",
                           FindPlace(url, document->GetText(), entry).c_str(), path.c_str());
            continue;
        }
        // A name in the document replaces the family name that AddFace took from the font.
        if (entry["name"].isString())
            face->name = entry["name"].asString();
        face->isBold = getFlag("bold");
        face->isItalic = getFlag("italic");
    }
    // Faces from earlier calls count too, so this can be true although none was added now.
    return !mFaces.empty();
}

Face* Fonts::AddFace(File file) {
    FT_Face handle = nullptr;
    // An id is a u8 and part of the atlas's keys, so 256 faces, with ids 0 to 255, are the limit.
    if (mFaces.size() == 256 || FT_New_Memory_Face(mLibrary, file.data, FT_Long(file.size), 0, &handle))
        return nullptr;
    if (!FT_IS_SCALABLE(handle)) {
        FT_Done_Face(handle);
        return nullptr;
    }
    auto face = std::make_unique<Face>();
    face->id = u8(mFaces.size());
    face->handle = handle;
    hb_blob_t* blob = hb_blob_create(reinterpret_cast<const char*>(file.data), unsigned(file.size),
                                     HB_MEMORY_MODE_READONLY, nullptr, nullptr);
    hb_face_t* shaped = hb_face_create(blob, 0);
    face->mShaper = hb_font_create(shaped);
    // The font holds a reference to the face, and the face one to the blob, so these two can be
    // released right away.
    hb_face_destroy(shaped);
    hb_blob_destroy(blob);
    // Neither library copies the font's bytes, so the file has to stay with the face.
    face->file = std::move(file);
    face->name = handle->family_name ? handle->family_name : "";
    face->ascent = f32(handle->ascender) / f32(handle->units_per_EM);
    // FreeType's descender is negative below the baseline: -500 at 2000 units per em becomes 0.25.
    face->descent = -f32(handle->descender) / f32(handle->units_per_EM);
    mFaces.push_back(std::move(face));
    Face& added = *mFaces.back();

    f32 figureWidth = 0.0f;
    // The widest digit must be known before any digit is stored. If it is 0.6 wide, a digit of 0.4
    // gets a shift of 0.1 and an advance of 0.6, which centres it.
    for (char32_t figure = '0'; figure <= '9'; ++figure)
        figureWidth = std::max(figureWidth, LoadGlyph(added, figure).advance);
    for (char32_t character = 0; character < added.mCommon.size(); ++character) {
        Glyph& glyph = added.mCommon[character] = LoadGlyph(added, character);
        if (character >= '0' && character <= '9') {
            glyph.shift = (figureWidth - glyph.advance) / 2.0f;
            glyph.advance = figureWidth;
        }
    }
    return &added;
}

Glyph Fonts::LoadGlyph(Face& face, char32_t character) {
    const FT_UInt index = FT_Get_Char_Index(face.handle, character);
    // Index 0 means that the face lacks the character. Without scaling, the advance is in font
    // units, so 1200 of 2000 gives 0.6.
    if (index == 0 || FT_Load_Glyph(face.handle, index, FT_LOAD_NO_SCALE))
        return {};
    return {&face, index, f32(face.handle->glyph->advance.x) / f32(face.handle->units_per_EM)};
}

void Fonts::MapFont(const std::string& key, const std::string& name, u32 style) {
    mMappings[key] = {name, style};
}

Face* Fonts::FindFace(const std::string& key, bool isBold, bool isItalic) {
    const std::string* name = &key;
    const auto mapping = mMappings.find(key);
    if (mapping != mMappings.end()) {
        name = &mapping->second.name;
        // Without Keep, the mapping's style overrides what the text asked for.
        if (!(mapping->second.style & Keep)) {
            isBold = mapping->second.style & Bold;
            isItalic = mapping->second.style & Italic;
        }
    }
    Face* nearest = nullptr;
    int nearestRank = -1;
    for (const auto& face : mFaces) {
        // A matching name outweighs both style flags together, 4 against 3, and bold outweighs
        // italic. On a tie the face that was added first wins, and since the search starts at -1,
        // even a rank of 0 is accepted.
        const int rank = (face->name == *name ? 4 : 0) + (face->isBold == isBold ? 2 : 0) +
                         (face->isItalic == isItalic ? 1 : 0);
        if (rank > nearestRank) {
            nearest = face.get();
            nearestRank = rank;
        }
    }
    return nearest;
}

const Glyph& Fonts::FindGlyph(Face& face, char32_t character) {
    const bool isCommon = character < face.mCommon.size();
    if (isCommon && face.mCommon[character].face)
        return face.mCommon[character];
    // The entry is made before the search, so a character without a glyph is searched for just
    // once. It also means that faces added later do not change earlier answers.
    const auto [entry, isNew] = face.mOthers.try_emplace(character);
    if (!isNew)
        return entry->second;
    Glyph& glyph = entry->second;
    // For a common character, AddFace has already tried this face.
    if (!isCommon)
        glyph = LoadGlyph(face, character);
    for (size_t i = 0; i < mFaces.size() && !glyph.face; ++i)
        glyph = LoadGlyph(*mFaces[i], character);
    // Control characters and spaces stay empty, so they do not show up as boxes.
    if (!glyph.face && character > ' ' && character != 0xA0)
        glyph = {&face, 0, 0.6f}; // the face's glyph for missing characters
    return glyph;
}

f32 Fonts::FindKerning(Face& face, char32_t left, char32_t right) {
    // The order of the letters is part of the key. Pairs without kerning are kept as 0.
    const auto [entry, isNew] = face.mKerning.try_emplace(u64(left) << 32 | right, 0.0f);
    if (!isNew)
        return entry->second;
    hb_buffer_t* buffer = hb_buffer_create();
    const u32 pair[] = {left, right};
    hb_buffer_add_utf32(buffer, pair, 2, 0, 2);
    hb_buffer_guess_segment_properties(buffer);
    // Ligatures and contextual forms are turned off so that two letters stay two glyphs. If the
    // count still differs, the adjustment remains 0.
    const hb_feature_t features[] = {{HB_TAG('l', 'i', 'g', 'a'), 0, 0, ~0u},
                                     {HB_TAG('c', 'a', 'l', 't'), 0, 0, ~0u}};
    hb_shape(face.mShaper, buffer, features, 2);
    unsigned count = 0;
    const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer, &count);
    // Kerning shows as a changed advance of the first glyph: 0.55 in the pair against 0.6 alone
    // gives -0.05.
    if (count == 2)
        entry->second =
            f32(positions[0].x_advance) / f32(face.handle->units_per_EM) - FindGlyph(face, left).advance;
    hb_buffer_destroy(buffer);
    return entry->second;
}

} // namespace host::movies
