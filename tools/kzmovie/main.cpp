// Draws a movie of the content folder into a PNG file, without the game and without a graphics device.

#include "host/movies/fonts.h"
#include "host/movies/movie.h"
#include "host/movies/softwarerenderer.h"
#include "tools/json/jsonsource.h"

#include <stb/stb_image.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <map>

namespace fs = std::filesystem;
using namespace host::movies;

namespace {

constexpr const char* cUsage = R"(Usage: kzmovie CONTENT MOVIE PNG [WIDTHxHEIGHT] [SCRIPT]

Loads MOVIE (such as UI/Game/HudPause.gfx) from the folder CONTENT as a scene of the root movie, lets a second
pass, and draws it. The file SCRIPT stands in for the game: it runs with `this` as the scene after the scene's own
script and before it opens. The exit code is 1 if the movie logs a warning or an error.
)";

constexpr const char* cRootFolder = "UI/Engine/";
constexpr u32 cGroundColor = 0xFF8398A5;

// Everything that a movie needs, from the sources of the content.
class Content : public FileOpener, public Translator, public ImageCreator, public Log {
public:
    explicit Content(fs::path folder) : mFolder(std::move(folder)) {
        std::error_code error;
        for (const fs::directory_entry& file : fs::recursive_directory_iterator(mFolder, error)) {
            if (file.path().string().ends_with(".stringtable.json"))
                ReadStringTable(file.path());
        }
    }

    std::optional<File> OpenFile(const std::string& url) override {
        std::ifstream stream(mFolder / url, std::ios::binary);
        if (!stream)
            return std::nullopt;
        const auto bytes = std::make_shared<std::vector<u8>>(std::istreambuf_iterator<char>(stream),
                                                             std::istreambuf_iterator<char>());
        return File{bytes->data(), bytes->size(), bytes};
    }

    bool Translate(const std::string& key, std::string& text) override {
        if (!key.starts_with('$'))
            return false;
        if (!mTexts.contains(key.substr(1)))
            LogMessage(LogWarning, "no string table has %s", key.c_str());
        text = mTexts[key.substr(1)];
        return true;
    }

    std::shared_ptr<const Image> CreateImage(const std::string& url) override {
        std::string name = url.substr(std::string_view("img://").size());
        std::ranges::replace(name, '\\', '/');
        const fs::path path = fs::exists(mFolder / name) ? mFolder / name : mFolder / (name + ".png");
        int width = 0;
        int height = 0;
        const std::unique_ptr<u8, void (*)(void*)> bytes(stbi_load(path.c_str(), &width, &height, nullptr, 4),
                                                         &stbi_image_free);
        if (!bytes)
            return nullptr;
        const auto* pixels = reinterpret_cast<const u32*>(bytes.get());
        return std::make_shared<Image>(u32(width), u32(height),
                                       std::vector<u32>(pixels, pixels + width * height));
    }

    void LogMessageVarg(u32 id, const char* format, va_list arguments) override {
        mHasProblems |= (id & (LogWarning | LogError)) != 0;
        std::vfprintf(stderr, format, arguments);
        std::fputc('\n', stderr);
    }

    bool HasProblems() const { return mHasProblems; }

private:
    void ReadStringTable(const fs::path& path) {
        JsonSource source;
        std::vector<std::string> errors;
        if (!source.Read(path, &errors) || !source.GetRoot().isObject() ||
            !source.GetRoot()["texts"].isObject())
            return LogMessage(LogError, "%s is no string table", path.c_str());
        const Json::Value& texts = source.GetRoot()["texts"];
        for (const std::string& key : texts.getMemberNames()) {
            const Json::Value& text = texts[key].isArray() ? texts[key][0] : texts[key];
            mTexts[key] = text.isString() ? text.asString() : "";
        }
    }

    fs::path mFolder;
    std::map<std::string, std::string> mTexts;
    bool mHasProblems = false;
};

} // namespace

int main(int count, char** arguments) {
    u32 width = 1280;
    u32 height = 720;
    int next = 4;
    if (next < count && std::sscanf(arguments[next], "%ux%u", &width, &height) == 2)
        ++next;
    if (count < 4 || count > next + 1 || std::min(width, height) == 0 || std::max(width, height) > 8192) {
        std::fputs(cUsage, stderr);
        return 2;
    }
    const auto content = std::make_shared<Content>(arguments[1]);
    const std::optional<File> script =
        next < count ? content->OpenFile(fs::absolute(arguments[next])) : File();
    if (!script) {
        std::fprintf(stderr, "%s cannot be read\n", arguments[next]);
        return 1;
    }

    const Services services{content, content, content, content, std::make_shared<Fonts>()};
    services.fonts->AddFontsFrom(*content, *content, std::string(cRootFolder) + "fonts.gfx");
    const std::unique_ptr<Movie> movie = Movie::Create(services, std::string(cRootFolder) + "kzui.gfx");
    if (!movie)
        return 1;
    movie->SetViewport(width, height);
    const Value preview[] = {fs::path(arguments[2]).lexically_relative(cRootFolder).string(),
                             std::string(script->GetText())};
    movie->Invoke("root.Preview", preview);
    for (int frame = 0; frame < 60; ++frame)
        movie->Advance(1.0f / 60.0f);

    if (!Render(*movie->GetDisplay()->GetNewest(), cGroundColor).WritePng(arguments[3])) {
        std::fprintf(stderr, "%s cannot be written\n", arguments[3]);
        return 1;
    }
    return content->HasProblems() ? 1 : 0;
}
