// Runs arbitrary text as the script of a movie. It must end soon, whatever it does, and harm only its own movie.

#include "tests/fuzzing.h"
#include "tests/host/movies/fixture.h"

#include <ctime>

using namespace host::movies;

namespace {

// Counts the processor time of this process, so that waiting for other programs does not use up
// the limit in Run.
f64 GetWorkTime() {
    return static_cast<f64>(std::clock()) / CLOCKS_PER_SEC;
}

class Scripts : public FuzzTarget {
    std::vector<std::string> MakeSeeds() override {
        std::vector<std::string> seeds = ReadCompiledAssets(".js", 3 << 10);
        // Besides real scripts, these reach built-in loops, text, frame handlers, tweens and JSON.
        // They use the names of the children in Run.
        seeds.insert(seeds.end(), {
                                      "[].forEach.call({length: 4294967295}, function () {});",
                                      "var s = 'ab'; while (s.length < 1e6) s += s; root.label.text = "
                                      "s.split('a').join('c').replace(/b+/g, '');",
                                      "root.clip.onFrame = function () { this.add({type: 'text', text: [3, "
                                      "1, 2].sort().reverse()}); };",
                                      "root.shape.draw([{rect: [0, 0, 9, 9], fill: '#FF0000'}]); "
                                      "root.shape.tween({x: 3}, 1, root.clear);",
                                      "JSON.stringify(JSON.parse('[{}]')); new Uint8Array(9).set([1, 2]); "
                                      "Object.keys(root).map(String);",
                                  });
        return seeds;
    }

    bool Run(std::string_view bytes) override {
        // Only the script is arbitrary. The document stays valid, so each input gets as far as the
        // interpreter.
        mFiles->texts["movie.gfx"] = R"({"stage": [200, 100], "script": "movie.js", "children": [
            {"name": "clip"}, {"name": "shape", "type": "shape"}, {"name": "label", "type": "text"},
            {"name": "input", "type": "input", "width": 50, "height": 20}]})";
        mFiles->texts["movie.js"] = bytes;
        // The log is new for each run, while the files and the loaded fonts are shared by all
        // runs.
        const Services services{mFiles, std::make_shared<TestLog>(), nullptr, nullptr, mFonts};
        const f64 begin = GetWorkTime();
        // Without a movie there is nothing to play, but the time that the attempt took is still
        // checked below.
        if (const std::unique_ptr<Movie> movie = Movie::Create(services, "movie.gfx")) {
            movie->HandleEvent({InputEvent::MouseMove, 10, 10});
            movie->HandleEvent({InputEvent::MouseDown, 10, 10});
            for (u32 frame = 0; frame < 3; ++frame)
                movie->Advance(1.0f / 60.0f);
        }
        // One run may hold many calls that each use up their second: the script itself, the
        // handlers of two mouse events and those of three frames. Hence the limit is far above one
        // second.
        Require(GetWorkTime() - begin < 40.0, "Each call of a script ends after about a second.");
        return true;
    }

    // Must stay before mFonts, whose initializer reads files through it: members are initialized
    // in the order of their declaration.
    const std::shared_ptr<TestFiles> mFiles = std::make_shared<TestFiles>();
    const std::shared_ptr<Fonts> mFonts = [this] {
        auto fonts = std::make_shared<Fonts>();
        TestLog log;
        fonts->AddFontsFrom(*mFiles, log, "UI/Engine/fonts.gfx");
        return fonts;
    }();
};

} // namespace

std::unique_ptr<FuzzTarget> CreateFuzzTarget() {
    return std::make_unique<Scripts>();
}
