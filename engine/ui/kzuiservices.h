#pragma once

// The services that the engine gives the movie player: files, translations, a log and images. They serve only
// assets that are already loaded. Use them only in the Update job.

#include "engine/fileio/kzfilename.h"
#include "host/movies/services.h"

// The movie player separates folders with "/".
std::string ToUrl(const KZString& assetName);

class KZUIFileOpenerScaleform : public host::movies::FileOpener {
public:
    // Requests for "tga" and "dds" files are served by the "tgasf" asset of the same name.
    static KZFileName GetAssetName(const std::string& url);
    std::optional<host::movies::File> OpenFile(const std::string& url) override;
};

// A text that begins with "$" is a key of the string tables. An unknown key shows as an empty text.
class KZUITranslatorScaleform : public host::movies::Translator {
public:
    bool Translate(const std::string& key, std::string& text) override;
};

class KZUILogScaleform : public host::movies::Log {
public:
    void LogMessageVarg(u32 id, const char* format, va_list arguments) override;
};

// Creates images from URLs that consist of "img://" and the name of a texture asset. The image keeps its
// KZTexture alive.
class KZScaleformImageCreator : public host::movies::ImageCreator {
public:
    std::shared_ptr<const host::movies::Image> CreateImage(const std::string& url) override;
    // Gives the images of a texture asset its new texture.
    void OnAssetReloaded(const KZFileName& fileName);

private:
    struct CreatedImage {
        u32 mAssetId;
        std::weak_ptr<host::movies::Image> mImage;
    };

    KZArray<CreatedImage> mImages;
};
