// What a busy HUD costs each frame: 300 display objects, 50 of which the program changes through script, and
// the draw list. The baseline runs the same calls on a bare interpreter, with plain objects.

#include "bench/ratio.h"
#include "host/movies/fonts.h"
#include "host/movies/movie.h"

#include <duktape.h>

#include <cstring>
#include <fstream>
#include <map>
#include <sstream>

using namespace host::movies;

namespace {

// The same HUD script runs twice, once in a movie whose gauges are display objects and once on a
// bare Duktape heap whose gauges are empty objects. Only the function makeGauge differs, so the
// extra time is what the display objects and the advance of the movie cost. Compare sets up both
// sides, and each timed run then makes a number of SetCount calls in each of 100 frames.
constexpr int cFrames = 100;

// Gauges of six objects each; every call changes one of them.
constexpr const char cHud[] = R"(
    var gauges = [];
    this.SetCount = function (index, value) {
        gauges[index >> 1][index & 1 ? 'count' : 'bar'][index & 1 ? 'text' : 'scaleX'] =
            index & 1 ? value + ' / 500' : value / 500;
    };
    for (var i = 0; i < gaugeCount; ++i)
        gauges.push(makeGauge(this, i));
)";

// The container and its five children are the six objects. Ten gauges go in a row: gauge 23 stands
// in column 3 of row 2, at x 386 and y 128. The HUD script reaches two of the children by the
// names bar and count.
constexpr const char cMovieGauge[] = R"(
    global.makeGauge = function (hud, i) {
        return hud.add({x: i % 10 * 126 + 8, y: Math.floor(i / 10) * 60 + 8, children: [
            {type: 'shape', draw: [{rect: [0, 0, 118, 52], radius: 6, fill: '#10161CD9', stroke: '#FFFFFF1A'}]},
            {type: 'shape', x: 8, y: 40, draw: [{rect: [0, 0, 102, 4], fill: '#FFFFFF26'}]},
            {type: 'shape', name: 'bar', x: 8, y: 40, draw: [{rect: [0, 0, 102, 4], fill: '#2FB5A6'}]},
            {type: 'text', x: 8, y: 8, text: 'Power', size: 14},
            {type: 'text', name: 'count', x: 42, y: 8, width: 68, align: 'end', size: 14}
        ]});
    };
)";

class Files : public FileOpener {
public:
    std::optional<File> OpenFile(const std::string& url) override {
        // These bytes belong to the map, so no owner is passed along, and the text must not change
        // while the file is in use.
        if (const auto text = texts.find(url); text != texts.end())
            return File{reinterpret_cast<const u8*>(text->second.data()), text->second.size(), nullptr};
        std::ifstream stream("/usr/share/fonts/opentype/inter/" + url, std::ios::binary);
        auto bytes = std::make_shared<std::string>(std::istreambuf_iterator<char>(stream),
                                                   std::istreambuf_iterator<char>());
        // The shared string goes along as the owner, which keeps the font's bytes alive after this
        // returns. A file that cannot be opened gives zero bytes.
        return File{reinterpret_cast<const u8*>(bytes->data()), bytes->size(), bytes};
    }

    std::map<std::string, std::string> texts;
};

class Lines : public Log {
public:
    void LogMessageVarg(u32, const char* format, va_list arguments) override {
        std::vfprintf(stderr, format, arguments);
        std::fputc('\n', stderr);
    }
};

void Compare(int gauges, int calls, double goal) {
    const std::string count = "var gaugeCount = " + std::to_string(gauges) + ";";
    const auto files = std::make_shared<Files>();
    files->texts = {{"hud", R"({"libraries": ["gauge.js"], "script": "hud.js"})"},
                    {"gauge.js", cMovieGauge},
                    {"hud.js", count + cHud},
                    {"fonts", R"({"fonts": [{"file": "Inter-Regular.otf"}]})"}};
    Services services{files, std::make_shared<Lines>(), nullptr, nullptr, std::make_shared<Fonts>()};
    services.fonts->AddFontsFrom(*files, *services.log, "fonts");
    const std::unique_ptr<Movie> movie = Movie::Create(services, "hud");
    Value hud;
    if (!movie || !movie->GetVariable("root", &hud))
        std::abort();

    movie->HandleEvent({InputEvent::MouseMove, 640.0f, 360.0f});

    duk_context* bare = duk_create_heap_default();
    // Calling the script with hud as this lets it put SetCount there, just as it does on the root
    // of the movie. The last expression leaves hud on top of the stack, where runBare expects it.
    const std::string script =
        "var makeGauge = function () { return {bar: {}, count: {}}; }; var hud = {}; (function () {" + count +
        cHud + "}).call(hud); hud";
    duk_eval_string(bare, script.c_str());

    // Both runs count on with the same tick, so a gauge gets a new value in every frame and no
    // call repeats the text or scale of the frame before.
    int tick = 0;
    const auto runBare = [&] {
        for (int frame = 0; frame < cFrames; ++frame, ++tick) {
            for (int i = 0; i < calls; ++i) {
                // The function goes on top of hud, which is why hud is at -2 for the next line.
                // The call replaces function, this and arguments with one value, even on an error,
                // and the pop leaves hud on top again.
                duk_get_prop_string(bare, -1, "SetCount");
                duk_dup(bare, -2);
                duk_push_int(bare, i);
                duk_push_int(bare, (tick + i) % 500);
                duk_pcall_method(bare, 2);
                duk_pop(bare);
            }
        }
    };
    const auto runMovie = [&] {
        for (int frame = 0; frame < cFrames; ++frame, ++tick) {
            for (int i = 0; i < calls; ++i) {
                // An even i sets a bar and an odd one a text: call 4 with 250 scales the bar of
                // gauge 2 to 0.5, and call 5 with 250 writes "250 / 500" beside it.
                const Value arguments[] = {i, (tick + i) % 500};
                hud.Invoke("SetCount", arguments);
            }
            movie->Advance(1.0f / 60.0f);
        }
    };
    // One run ahead of the timing keeps first-time work out of it.
    runMovie();
    char name[96];
    std::snprintf(name, sizeof name, "movies: %d objects, %d changing, against bare script", gauges * 6,
                  calls);
    bench::Ratio(name, goal, runBare, runMovie, 50);
    duk_destroy_heap(bare);
}

} // namespace

int main() {
    // The arguments are gauges, calls per frame and goal. The last case has as many objects as the
    // second but half the calls, so the objects that stay the same weigh more against the script,
    // and its goal is higher.
    Compare(50, 50, 3.0);
    Compare(100, 100, 3.0);
    Compare(100, 50, 4.0);
}
