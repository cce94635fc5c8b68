#pragma once

// What the files of the content tree become. The end of a file's name decides:
//     Towers/laser.tower.json               the record Towers\laser.tower
//     StringTables/game.stringtable.json    texts: { "sortKey": 0, "texts": { "KEY": "text", "KEY2": ["en", ...] } }
//     Mobs/shields.csv                      feature vectors: a name and five numbers a line
//     Effects/final.fx                      an effect (effectcompiler.h)
//     Textures/sand.png, .tga, .jpg, .bmp   a texture with its mip levels; a .dds file is taken as it is
//     Sky/day.cubdds.png, Sky/warm.lut.png  a cube, a volume (texture.h)
//     Towers/gun.model, gun_fire.animation  a model or its movement, Towers\gun.glb (modelmaker); or the .glb itself
//     Terrain/a.heightfield.png, a.mask.json  heights or weights, from a picture or a recipe (content/terrain.md)
//     Levels/landfall.level, or a .vlw      a level, Levels\landfall.vlw (content/levels.md)
//     NAME.sounds                           a sound bank beside the program, NAME.msscmp (soundmaker)
//     media/intro.webm                      a film beside the program, media/intro.wmvbin
//     launcher/index.html, view.page.jpg    a web page and its picture, view.jpg, beside the program
//     UI/Game/Menu.gfx, Menu.js             themselves; what they name is looked for from their own folder or the root
//     DLC/Dusk/manifest.xml, x.lua          themselves
// Any other file is an asset of plain bytes, except for notes (*.md, *.txt), includes (*.hlsl), backups (*~), and
// hidden files and folders such as .git.

#include "game/core/descriptions/names.h"

#include <filesystem>
#include <string>
#include <vector>

// A text in a source that may be the name of another asset, or of something else that sources define.
struct AssetReference {
    std::string mText;
    // For example "12: mModelName". It is empty where a string may be anything, so that no missing asset is reported.
    std::string mPlace;
    NameKind mKind = NameKind::Asset;
    NameRole mRole = NameRole::Uses;

    bool operator==(const AssetReference&) const = default;
};

struct CompiledAsset {
    u32 mClassHash = 0; // 0 for a file beside the program
    std::string mBytes;
    std::vector<AssetReference> mReferences;
    std::vector<std::filesystem::path> mInputs; // files read besides the source
    // Each is "FILE:LINE: text". If there are any, the other members are invalid.
    std::vector<std::string> mErrors;
    std::vector<std::string> mWarnings;
};

// Returns the names of all files in the folder, as seen from there. Links to other folders are followed.
std::vector<std::string> ListFiles(const std::filesystem::path& folder);
// Returns "Towers\laser.tower" for the source "Towers/laser.tower.json", and an empty name for a file that produces
// no asset.
std::string GetAssetName(const std::string& source);
// The game ignores the case of file names.
bool IsSameName(const std::string& a, const std::string& b);
std::string ToLower(std::string name);
// Whether the source makes no asset but a file that the program opens by its name.
bool IsProgramFile(const std::string& source);
// Whether the source is of no known kind, so that its asset is a copy of it.
bool IsPlainFile(const std::string& source);
// Whether sources of this kind can define names that others use (names.h).
bool MayDefineNames(const std::string& source);

// It is thread-safe.
CompiledAsset CompileAsset(const std::filesystem::path& contentFolder, const std::string& source);
