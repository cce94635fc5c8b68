#include "tools/kzassets/terrain.h"

#include "engine/graphics/terrain/terrainmesh.h"
#include "engine/terrainwrapper/heightmap.h"
#include "engine/terrainwrapper/maskimage.h"
#include "tools/kzassets/bytes.h"
#include "tools/kzassets/terrainrecipe.h"
#include "tools/kzassets/texture.h"

namespace fs = std::filesystem;

namespace {

GreyPicture ReadSource(const fs::path& path, bool isHeightfield, CompiledAsset* asset) {
    GreyPicture picture;
    if (IsSameName(path.extension(), ".json")) {
        for (const f32 value : EvaluateTerrainRecipe(path, isHeightfield, asset))
            picture.mValues.push_back(static_cast<u16>(std::lround(value * 65535)));
        picture.mWidth = picture.mHeight = static_cast<u32>(std::lround(std::sqrt(picture.mValues.size())));
        return picture;
    }
    std::string error;
    picture = ReadGreyPicture(path, &error);
    if (!error.empty())
        asset->mErrors.push_back(path.string() + ": " + error);
    return picture;
}

} // namespace

void CompileHeightfield(const fs::path& path, CompiledAsset* asset) {
    const GreyPicture picture = ReadSource(path, true, asset);
    const u32 size = picture.mWidth;
    if (asset->mErrors.empty() && (picture.mHeight != size || !std::has_single_bit(size) ||
                                   size < TerrainMesh::cCells || size > Heightmap::cMaxSize))
        asset->mErrors.push_back(
            path.string() + ": a heightfield is a square whose side is a power of two from " +
            std::to_string(TerrainMesh::cCells) + " to " + std::to_string(Heightmap::cMaxSize));
    for (const u16 value : picture.mValues)
        Append(&asset->mBytes, value);
}

void CompileMask(const fs::path& path, CompiledAsset* asset) {
    const GreyPicture picture = ReadSource(path, false, asset);
    if (std::max(picture.mWidth, picture.mHeight) > MaskImage::cMaxSize)
        asset->mErrors.push_back(path.string() + ": a mask has at most " +
                                 std::to_string(MaskImage::cMaxSize) + " pixels on each side");
    for (const u32 word : {MaskImage::cMagic, 0u, picture.mWidth, picture.mHeight})
        Append(&asset->mBytes, word);
    for (const u16 value : picture.mValues)
        Append(&asset->mBytes, static_cast<u8>((value + 128) / 257));
}
