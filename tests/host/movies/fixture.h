/*
 * Gives tests a movie that is made of strings. Play puts a document and its script into TestFiles,
 * creates the movie from them and looks up its root; the helpers below it work on that movie.
 * TestFiles prefers such strings to the content folder, and TestLog sorts messages into errors and
 * other lines. Tests then call scripts, pass frames and compare what Get and the log show.
 */
#pragma once

#include "host/movies/fonts.h"
#include "host/movies/movie.h"
#include "tests/files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <map>

namespace host::movies {

// Serves the texts that a test gives, and the files of the content folder.
class TestFiles : public FileOpener {
public:
    std::optional<File> OpenFile(const std::string& url) override {
        const std::filesystem::path path = TEST_FOLDER "/../../../content/" + url;
        const auto text = texts.find(url);
        if (text == texts.end() && !std::filesystem::exists(path))
            return std::nullopt;
        // A copy on the heap, handed over together with the pointer into it, so a later change of
        // texts does not alter a file that is already open.
        const auto bytes = std::make_shared<std::string>(text != texts.end() ? text->second : ReadFile(path));
        return File{reinterpret_cast<const u8*>(bytes->data()), bytes->size(), bytes};
    }

    std::map<std::string, std::string> texts;
};

class TestLog : public Log {
public:
    void LogMessageVarg(u32 id, const char* format, va_list arguments) override {
        char line[2048];
        std::vsnprintf(line, sizeof line, format, arguments);
        // Messages whose id has any of these bits go to errors, the rest to lines.
        if (id & 0xF0000)
            errors += std::string(line) + "\n";
        else
            lines.push_back(line);
    }

    std::string errors;
    std::vector<std::string> lines; // what scripts log
};

class Function : public FunctionHandler {
public:
    using Code = std::function<void(const Parameters&)>;
    explicit Function(Code code) : mCode(std::move(code)) {}
    void Call(const Parameters& parameters) override { mCode(parameters); }

private:
    Code mCode;
};

class MovieTest : public testing::Test {
protected:
    MovieTest() {
        services.files = files;
        services.log = log;
        services.fonts = std::make_shared<Fonts>();
        services.fonts->AddFontsFrom(*files, *log, "UI/Engine/fonts.gfx");
    }

    // Starts a movie with these display objects and this script.
    void Play(const std::string& children, const std::string& script) {
        // The children are pasted between the brackets, so they come as a bare list: an empty
        // string gives a movie without children.
        files->texts["movie.gfx"] =
            R"({"stage": [200, 100], "script": "movie.js", "children": [)" + children + "]}";
        files->texts["movie.js"] = script;
        movie = Movie::Create(services, "movie.gfx");
        ASSERT_TRUE(movie);
        ASSERT_TRUE(movie->GetVariable("root", &root));
        // As large as the stage, so the points passed to Send are points of the stage.
        movie->SetViewport(200, 100);
    }

    // Passes time in steps of a sixtieth of a second: 30 frames are half a second.
    void Advance(int frames = 1) {
        for (int i = 0; i < frames; ++i)
            movie->Advance(1.0f / 60.0f);
    }

    Value Get(const char* path) {
        Value value;
        movie->GetVariable(path, &value);
        return value;
    }

    // Scripts return whole numbers as Int, and others as Number.
    f64 GetNumber(const char* path) { return Get(path).GetNumber() + Get(path).GetInt(); }

    void SetFunction(const Value& owner, const char* name, Function::Code code) {
        EXPECT_TRUE(
            owner.SetMember(name, movie->CreateFunction(std::make_shared<Function>(std::move(code)))));
    }

    void Send(InputEvent::Type type, f32 x, f32 y) { movie->HandleEvent({type, x, y}); }

    void Click(f32 x, f32 y) {
        Send(InputEvent::MouseMove, x, y);
        Send(InputEvent::MouseDown, x, y);
        Send(InputEvent::MouseUp, x, y);
    }

    std::shared_ptr<TestFiles> files = std::make_shared<TestFiles>();
    std::shared_ptr<TestLog> log = std::make_shared<TestLog>();
    Services services;
    // Declared after services, so it is destroyed before them.
    std::unique_ptr<Movie> movie;
    Value root;
};

} // namespace host::movies
