/*
 * Answers the movie player's requests from the engine's loaded assets, string tables and log. A
 * file or image request turns its URL into an asset name, takes the loaded asset, and releases it
 * again before returning. Whatever is handed out must therefore keep its own data alive: files
 * carry a copy of their bytes, and images share a reference to their texture. The image creator
 * also remembers its images weakly, so a reloaded asset can reach those still in use.
 */
#include "engine/ui/kzuiservices.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/kzgamemanager.h"
#include "engine/graphics/kzgraphicsassets.h"
#include "engine/utilities/debug/kzlog.h"

namespace {

// The result points at the texture itself but owns the KZRef, so the reference is dropped with the
// last copy. KZUIRenderer::GetTexture relies on that when it casts the pointer back to KZTexture.
std::shared_ptr<void> Share(KZTexture* texture) {
    const auto reference = std::make_shared<KZRef<KZTexture>>(texture);
    return std::shared_ptr<void>(reference, texture);
}

} // namespace

std::string ToUrl(const KZString& assetName) {
    std::string url(assetName.GetView());
    std::ranges::replace(url, '\\', '/');
    return url;
}

// Gives "icons/a.tgasf" for both "icons/a.tga" and "icons/a.dds". Names with other extensions keep
// them.
KZFileName KZUIFileOpenerScaleform::GetAssetName(const std::string& url) {
    KZFileName name = url.c_str();
    name.CollapseRelativePath();
    if (name.EndsWith(".tga", true)) {
        name += "sf";
    } else if (name.EndsWith(".dds", true)) {
        name.RemoveExtension();
        name += ".tgasf";
    }
    return name;
}

std::optional<host::movies::File> KZUIFileOpenerScaleform::OpenFile(const std::string& url) {
    KZBinaryDataAsset* asset = nullptr;
    if (!gpAssetManager->GetLoadedAsset(GetAssetName(url), &asset, false)) {
        KZLogPrintf(KZLogCategory::UI, KZLogLevel::Error,
                    "ERROR: Unable to find the requested UI file! ( %s )", url.c_str());
        return std::nullopt;
    }
    // Copy the bytes, because fonts stay open and reloading the asset frees its data.
    const auto bytes =
        std::make_shared<KZArray<u8>>(asset->GetData(), asset->GetData() + asset->GetStreamSize());
    gpAssetManager->ReleaseAsset(asset->GetRadId());
    // The third member owns the bytes that the first two only describe.
    return host::movies::File{bytes->data(), bytes->size(), bytes};
}

bool KZUITranslatorScaleform::Translate(const std::string& key, std::string& text) {
    if (!key.starts_with('$'))
        return false;
    KZString found;
    // The "$" is not part of the key, so "$Play" looks up "Play". The result is true even for an
    // unknown key, which leaves the text empty.
    text = gpGameManager->GetString(key.c_str() + 1, &found) ? found.GetView() : "";
    return true;
}

void KZUILogScaleform::LogMessageVarg(u32 id, const char* format, va_list arguments) {
    static constexpr const char* cChannels[] = {"Unknown", "General", "Debug",  "Render",     "Script",
                                                "Parse",   "Action",  "Memory", "Performance"};
    static constexpr KZLogLevel cLevels[] = {KZLogLevel::Info,  KZLogLevel::Warning, KZLogLevel::Warning,
                                             KZLogLevel::Error, KZLogLevel::Error,   KZLogLevel::Verbose};
    // Drops messages that are empty or a single character, such as a lone line break.
    if (std::strlen(format) < 2)
        return;
    KZString text;
    text.FormatList(format, arguments);
    if (text.EndsWith("\n"))
        text.Erase(text.GetLength() - 1, 1);
    char ascii[4096];
    text.CopyToAscii(ascii, sizeof ascii);
    // Bits 12 to 15 of the id hold the channel and bits 16 to 19 the level. An id of 0x33000 gives
    // 3 for both, which is "Render" and an error. Numbers beyond the tables fall back to "Unknown"
    // and a warning.
    const u32 channel = id >> 12 & 0xF;
    const u32 level = id >> 16 & 0xF;
    KZLogPrintf(KZLogCategory::UI, level < std::size(cLevels) ? cLevels[level] : KZLogLevel::Warning,
                "[SF-%s]%s", cChannels[channel < std::size(cChannels) ? channel : 0], ascii);
}

std::shared_ptr<const host::movies::Image> KZScaleformImageCreator::CreateImage(const std::string& url) {
    const KZFileName fileName = url.substr(std::strlen("img://")).c_str();
    KZRef<KZTexture> texture = KZTexture::sInvalidTexture;
    KZTextureAsset* asset = nullptr;
    if (gpAssetManager->GetLoadedAsset(fileName, &asset, false)) {
        // The KZRef takes hold of the texture before the asset is released.
        texture = asset->GetTexture();
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    } else {
        KZLogPrintf(KZLogCategory::UI, KZLogLevel::Warning, "The image %s is not loaded.", url.c_str());
    }
    u32 width = 0;
    u32 height = 0;
    if (!texture || !texture->GetDimensions(&width, &height))
        return nullptr;
    const auto image = std::make_shared<host::movies::Image>(width, height, Share(texture));
    // Clears out entries whose images are gone, so the list does not keep growing as images come
    // and go.
    std::erase_if(mImages, [](const CreatedImage& created) { return created.mImage.expired(); });
    mImages.push_back({gpAssetManager->FindAssetId(fileName), image});
    return image;
}

// Several images may come from one asset, so the loop goes on after a match. Each match takes the
// asset and releases it again. If the asset has no texture, the image keeps its old one.
void KZScaleformImageCreator::OnAssetReloaded(const KZFileName& fileName) {
    const u32 id = gpAssetManager->FindAssetId(fileName);
    KZTextureAsset* asset = nullptr;
    for (const CreatedImage& created : mImages) {
        const std::shared_ptr<host::movies::Image> image =
            created.mAssetId == id ? created.mImage.lock() : nullptr;
        if (!image || !gpAssetManager->GetLoadedAsset(fileName, &asset, false))
            continue;
        if (KZTexture* texture = asset->GetTexture())
            image->SetTexture(Share(texture));
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    }
}
