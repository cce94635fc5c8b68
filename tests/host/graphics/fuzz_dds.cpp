// Reads arbitrary bytes as a texture file. An accepted file must contain all the pixels that the device will read.

#include "host/graphics/dds.h"
#include "tests/fuzzing.h"

namespace {

class Textures : public FuzzTarget {
    // A texture asset consists of a zero byte and a DDS file.
    std::vector<std::string> MakeSeeds() override {
        std::vector<std::string> seeds;
        for (const char* suffix : {".png", ".tga"}) {
            for (const std::string& asset : ReadCompiledAssets(suffix, 24 << 10)) {
                if (asset[0] == 0)
                    seeds.push_back(asset.substr(1));
            }
        }
        return seeds;
    }

    bool Run(std::string_view bytes) override {
        const auto image = host::graphics::ReadDds({reinterpret_cast<const u8*>(bytes.data()), bytes.size()});
        if (!image)
            return false;
        u64 layerSize = 0;
        for (u32 mip = 0; mip < image->description.mips; ++mip)
            layerSize += image->description.GetSurfaceBytes(mip);
        Require(image->data.size() == layerSize * image->description.layers, "The pixels fill the texture.");
        return true;
    }
};

} // namespace

std::unique_ptr<FuzzTarget> CreateFuzzTarget() {
    return std::make_unique<Textures>();
}
