/*
 * Checks how movies and their scripts work with the program: values that cross between them,
 * loading, frames and tweens, and above all that mistakes, endless loops and greedy scripts end in
 * a logged error. A test usually calls Play, invokes functions of the script, lets frames pass
 * with Advance, and compares values and the log. Many tests empty the log between steps, because
 * the next comparison is with its whole text. Expected line numbers count from the start of the
 * raw strings, so moving a line of a script changes them.
 */
#include "tests/host/movies/fixture.h"

#if defined(__SANITIZE_ADDRESS__)
extern "C" size_t __sanitizer_get_current_allocated_bytes();
#else
#include <malloc.h>
#endif

namespace host::movies {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Kind = Value::Kind;

TEST_F(MovieTest, ValuesKeepTheirKind) {
    Play("", R"(
        this.take = function () {};
        this.give = function (value) { return value; };
        this.send = function () {
            this.take(undefined, null, true, 7, -7.5, 3000000000, int(7), uint(7), num(7), num(7) + 1, 'é',
                      [1, 2], {a: 1}, this.give, this);
        };
    )");
    // Filled by the handler below, which runs inside the call of send, so both can be compared as
    // soon as Invoke returns.
    std::vector<Kind> kinds;
    f64 sum = 0;
    SetFunction(root, "take", [&](const FunctionHandler::Parameters& parameters) {
        for (const Value& argument : parameters.arguments) {
            kinds.push_back(argument.GetKind());
            // A getter gives 0 for a value of another kind, so adding all three counts each number
            // once, and true, strings and objects not at all.
            sum += argument.GetInt() + argument.GetUInt() + argument.GetNumber();
        }
        EXPECT_EQ(parameters.self, root);
        EXPECT_EQ(parameters.arguments[10].GetString(), "é");
        EXPECT_EQ(parameters.arguments[11].GetArraySize(), 2u);
    });
    EXPECT_TRUE(root.Invoke("send"));
    // Null arrives as Undefined. Plain whole numbers arrive as Int if they fit, so 3000000000 is a
    // Number. The results of int, uint and num keep the kind that was asked for, but arithmetic
    // drops it: num(7) is a Number, num(7) + 1 is the Int 8.
    EXPECT_THAT(kinds, ElementsAre(Kind::Undefined, Kind::Undefined, Kind::Boolean, Kind::Int, Kind::Number,
                                   Kind::Number, Kind::Int, Kind::UInt, Kind::Number, Kind::Int, Kind::String,
                                   Kind::Array, Kind::Object, Kind::Function, Kind::Display));
    EXPECT_EQ(sum, 7 - 7.5 + 3e9 + 7 + 7 + 7 + 8);

    // A script can return every value that the program passes to it. Invalid UTF-8 cannot name hidden members.
    const Value given[] = {Value(), true, -3, 2.5, "text", "", root, "\xFFobject"};
    for (const Value& value : given) {
        Value result;
        EXPECT_TRUE(movie->Invoke("root.give", {&value, 1}, &result));
        // The byte FF is no valid UTF-8 and comes back as a question mark. The other values return
        // equal to what was given, including the display object.
        EXPECT_EQ(result, value.GetString() == "\xFFobject" ? Value("?object") : value);
    }
}

TEST_F(MovieTest, ProgramBuildsAndReadsObjects) {
    Play(R"({"name": "Panel", "children": [{"name": "Title", "type": "text", "text": "Hello"}]})", R"(
        global.KZW = {Interface: {Call: function () {}}};
        this.sum = function (list) { return list.map(function (e) { return e.cost; }).join('+'); };
    )");
    const Value list = movie->CreateArray();
    EXPECT_TRUE(list.SetArraySize(2));
    for (u32 i = 0; i < 2; ++i) {
        const Value entry = movie->CreateObject();
        // The costs are 10.5 and 11.5. The script joins them with a plus sign as text, so the
        // result is a string and no sum.
        EXPECT_TRUE(entry.SetMember("cost", 10.5 + i));
        EXPECT_TRUE(list.SetElement(i, entry));
    }
    Value result;
    EXPECT_TRUE(root.Invoke("sum", {&list, 1}, &result));
    EXPECT_EQ(result, Value("10.5+11.5"));

    EXPECT_EQ(Get("root.Panel.Title.text"), Value("Hello"));
    // A path that breaks off in the middle gives Undefined and, as the check of the log below
    // shows, no error.
    EXPECT_TRUE(Get("root.Panel.Nothing.text").IsUndefined());
    EXPECT_TRUE(Get("root.Panel").IsShown());
    const Value name = "KZW.Interface";
    // Finds an object by its dotted name, and gives the same object as a variable lookup does, not
    // a copy.
    EXPECT_TRUE(movie->Invoke("flash.utils.getDefinitionByName", {&name, 1}, &result));
    EXPECT_EQ(result, Get("KZW.Interface"));
    // A missing function makes the call fail but logs nothing.
    EXPECT_FALSE(root.Invoke("Missing"));
    EXPECT_EQ(log->errors, "");

    // Values may outlive the movie.
    movie.reset();
    // Values that are left over read as Undefined, and changes and calls through them fail instead
    // of reaching the destroyed movie.
    EXPECT_TRUE(list.IsUndefined());
    EXPECT_FALSE(list.SetArraySize(1));
    EXPECT_FALSE(root.Invoke("sum"));
}

TEST_F(MovieTest, FailuresAreLoggedAndLeaveTheRestAlive) {
    files->texts["broken.gfx"] = "{\"children\": [,]}";
    files->texts["syntax.gfx"] = R"({"script": "syntax.js", "children": [{"type": "Buton"}, null,
        {"name": "mask"}, {"name": "good", "children": [{},
            {"type": "text", "siez": 12}]}]})";
    files->texts["syntax.js"] = "\nvar a = ;";
    // The last line of the script assigns an undeclared name and throws. What was set before it
    // remains, so the functions can still be called.
    Play(R"({"name": "one"}, {"name": "two"}, {"name": "three"})", R"(
        this.works = function () { return 'yes'; };
        this.loaded = [];
        ['missing.gfx', 'broken.gfx', 'syntax.gfx'].forEach(function (path, i) {
            this[['one', 'two', 'three'][i]].load(path, function (isLoaded) { this.loaded.push(isLoaded); }.bind(this));
        }, this);
        this.fail = function () {
            var nothing;
            return nothing.member;
        };
        this.misspell = function () { this.add({type: 'shape', colour: 1}); };
        this.frames = 0;
        this.onFrame = function () { ++this.frames; };
        undeclared = 1;
    )");
    // Checked before the first frame, since the script already runs while the movie is created.
    EXPECT_THAT(log->errors, HasSubstr("movie.js:14"));
    Advance();
    for (const char* expected :
         {"missing.gfx: no such movie", "broken.gfx", "syntax.gfx:1: TypeError: there is no type Buton",
          "syntax.gfx:2: TypeError: no child can be called mask",
          "syntax.gfx:3: text \"\" has no member siez\n", "syntax.js"})
        EXPECT_THAT(log->errors, HasSubstr(expected));
    // The callback comes for failed movies too. The third one counts as loaded, although its
    // script does not parse.
    EXPECT_EQ(Get("root.loaded.length"), Value(3));
    EXPECT_EQ(Get("root.loaded.2"), Value(true));
    EXPECT_EQ(Get("root.three.good").GetKind(), Kind::Display);

    log->errors.clear();
    Value result;
    EXPECT_FALSE(root.Invoke("fail", {}, &result));
    EXPECT_THAT(log->errors, HasSubstr("movie.js:9"));
    EXPECT_TRUE(root.Invoke("works", {}, &result));
    EXPECT_EQ(result, Value("yes"));
    // One frame has passed so far, and the handler was set although the script failed later.
    EXPECT_EQ(Get("root.frames"), Value(1));

    log->errors.clear();
    // The same failure as above, which is not logged again: the comparison below finds only the
    // text about the misspelt member. That mistake is no exception, so both calls succeed.
    EXPECT_FALSE(root.Invoke("fail"));
    EXPECT_TRUE(root.Invoke("misspell") && root.Invoke("misspell"));
    EXPECT_EQ(log->errors, "shape \"\" has no member colour\n    at [anon] (movie.js:11)\n")
        << "each is told once";
}

TEST_F(MovieTest, AMissingFontLeavesTheOthers) {
    files->texts["fonts.gfx"] =
        R"({"fonts": [{"file": "none.otf"}, {"file": "UI/Engine/Fonts/Inter-Regular.otf"}]})";
    // A new object without the fonts of the fixture, so Inter can only come from the list above.
    Fonts fonts;
    EXPECT_TRUE(fonts.AddFontsFrom(*files, *log, "fonts.gfx"));
    EXPECT_TRUE(fonts.FindFace("Inter", false, false));
    EXPECT_EQ(log->errors, "fonts.gfx:1: cannot read the font none.otf\n");
}

TEST_F(MovieTest, UsualMistakesAreLogged) {
    // Close is a function and title has a getter. A child may take the place of the second but not
    // of the first, as the last two cases show.
    files->texts["types.js"] = "define('Door', {Close: function () {}, get title() { return ''; }});";
    const std::pair<const char*, const char*> cases[] = {
        {R"("childern": [])", "a movie has no member childern\n"},
        {R"("children": [{"name": "a"}, {"name": "a"}])",
         "two children are called a, so scripts reach only the last one\n"},
        {R"("children": [{"type": "shape", "draw": [{"rect": [0, 0, 9, 9], "color": "#FF0000"}]}])",
         "a figure without fill and stroke does not show\n"},
        {R"("children": [{"type": "shape", "draw": [{"line": [0, 0, 9, 9], "fill": "#FF0000"}]}])",
         "a figure without fill and stroke does not show\n"},
        {R"("children": [{"draw": []}])", "clip \"\" has no member draw\n"},
        {R"("children": [{"mask": {"arc": [0, 0, 9, 0, 360]}}])", "a mask needs rect or polygon\n"},
        {R"("children": [{"type": "Door", "children": [{"name": "Close"}]}])",
         "TypeError: no child can be called Close: its parent has a member of that name\n"},
        {R"("children": [{"type": "Door", "children": [{"name": "title"}]}])", ""}, // does no harm
    };
    for (const auto& [members, expected] : cases) {
        // The mark must neither spoil the parsing nor shift the lines.
        const std::string byteOrderMark = "\xEF\xBB\xBF"; // as some editors write it
        files->texts["movie.gfx"] =
            byteOrderMark + "{\"libraries\": [\"types.js\"],\n" + std::string(members) + "}";
        // Whether a movie comes out does not matter here, only what is logged.
        movie = Movie::Create(services, "movie.gfx");
        EXPECT_EQ(std::exchange(log->errors, ""), *expected ? "movie.gfx:2: " + std::string(expected) : "");
    }
}

TEST_F(MovieTest, EndlessScriptsAreStopped) {
    // The loop in spin catches exceptions and starts again, so it ends only if the stop cannot be
    // caught. The function hoard asks for eight buffers of 100 MB and has to fail before it holds
    // 800 MB.
    Play(R"({"name": "hung"}, {"name": "fine"})", R"(
        this.spin = function () { for (;;) { try { for (;;); } catch (e) {} } };
        this.recurse = function () { this.recurse(); };
        this.hoard = function () { var all = []; while (all.length < 8) all.push(new ArrayBuffer(1e8)); };
        this.fine.frames = 0;
        this.fine.onFrame = function () { ++this.frames; };
        this.hung.onFrame = this.spin;
    )");
    EXPECT_FALSE(root.Invoke("spin"));
    EXPECT_FALSE(root.Invoke("recurse"));
    EXPECT_FALSE(root.Invoke("hoard"));
    EXPECT_NE(log->errors, "");
    // In this frame the handler of hung is stopped, which may log an error.
    Advance();
    log->errors.clear();
    Advance(3); // the hung handler is switched off
    EXPECT_EQ(log->errors, "");
    // One frame before and three after the log was emptied: the neighbour of the hung clip has
    // missed none.
    EXPECT_EQ(Get("root.fine.frames"), Value(4));
}

TEST_F(MovieTest, ChildMoviesComeAndGo) {
    files->texts["screen.gfx"] =
        R"({"script": "screen.js", "children": [{"name": "Title", "type": "text"}]})";
    files->texts["screen.js"] = R"(
        this.OnClose = function () {};
        this.Close = function () { this.tween({alpha: 0}, 0.1, function () { this.OnClose(); }.bind(this)); };
    )";
    Play("", R"(
        this.open = function () {
            this.screen = this.add({});
            this.screen.load('screen.gfx', this.onLoaded);
        };
        this.onLoaded = function () {};
        this.remove = function () { this.screen.remove(); };
    )");
    int loads = 0;
    // Set before open is called, because open passes on the function that it finds in onLoaded at
    // that moment.
    SetFunction(root, "onLoaded", [&](const auto&) { ++loads; });
    EXPECT_TRUE(root.Invoke("open"));
    // Even for a file that is at hand, the callback waits for the next frame.
    EXPECT_EQ(loads, 0);
    Advance();
    EXPECT_EQ(loads, 1);

    // The screen is taken off by the program, from inside a call of its own script, and then by nothing else.
    Value screen = Get("root.screen");
    int closes = 0;
    // The script looks up OnClose only when the tween ends, so this function replaces the empty
    // one. It removes the screen and collects garbage while the screen's own callback is still
    // running, and the object it was called on must remain usable until it returns.
    SetFunction(screen, "OnClose", [&](const FunctionHandler::Parameters& parameters) {
        ++closes;
        EXPECT_TRUE(root.Invoke("remove"));
        movie->CollectGarbage();
        EXPECT_FALSE(parameters.self.IsShown());
    });
    EXPECT_TRUE(screen.Invoke("Close"));
    // A second request during the fade must not lead to a second OnClose.
    EXPECT_TRUE(screen.Invoke("Close"));
    // Half a second, well beyond the fade of a tenth.
    Advance(30);
    EXPECT_EQ(closes, 1);
    // Lets go of the removed screen, which this value would otherwise still refer to.
    screen = Value();

    // A clip that is gone before its movie arrives gets none.
    EXPECT_TRUE(root.Invoke("open"));
    // Removed in the same frame in which the loading began, so the count of loads stays at 1.
    EXPECT_TRUE(root.Invoke("remove"));
    Advance();
    EXPECT_EQ(loads, 1);
    EXPECT_EQ(log->errors, "");
}

// Otherwise the garbage of several minutes would delay the frame in which the next movie is removed.
TEST_F(MovieTest, GarbageIsCollectedBeforeItIsMuch) {
    // The function lose moves the callback into an object that refers to itself. Counting
    // references cannot free such a cycle, only a collection can. The frame handler makes 50000
    // bytes of the same kind of garbage each time.
    Play("", R"(
        this.lose = function () {
            var cycle = {callback: this.callback};
            cycle.self = cycle;
            this.callback = null;
        };
        this.onFrame = function () {
            var cycle = {waste: new Uint8Array(50000)};
            cycle.self = cycle;
        };
    )");
    // Tells when the program's function is destroyed: the token is moved into it, so held expires
    // together with the function.
    auto token = std::make_shared<int>();
    const std::weak_ptr<int> held = token;
    SetFunction(root, "callback", [token = std::move(token)](const auto&) {});
    movie->CollectGarbage(); // The interpreter's own next collection is now far away.
    EXPECT_TRUE(root.Invoke("lose"));
    Advance(2);
    // About 100 KB of waste is not yet worth a collection.
    EXPECT_FALSE(held.expired());
    Advance(100);
    // After 102 frames there have been about 5 MB of waste, and a collection must have happened
    // without being asked for.
    EXPECT_TRUE(held.expired());
}

TEST_F(MovieTest, TimePassesInFramesAndTweens) {
    Play(R"({"name": "box"})", R"(
        this.frames = 0;
        this.onFrame = function () { ++this.frames; };
        this.done = '';
        this.move = function (x, name) {
            this.box.tween({x: x}, 0.5, function () { this.done += name; }.bind(this));
        };
        this.wait = function () { this.box.tween({}, 0.2, function () { this.done += 'wait '; }.bind(this)); };
    )");
    // Ten seconds at once, but the second argument limits them to 4 frames, so a long pause does
    // not call the handlers hundreds of times.
    movie->Advance(10.0f, 4);
    EXPECT_EQ(Get("root.frames"), Value(4));
    Advance(60);
    EXPECT_EQ(Get("root.frames"), Value(64));

    const Value first[] = {100, "first "};
    const Value second[] = {50, "second "};
    root.Invoke("move", first);
    root.Invoke("wait");
    // A tenth of a second, which is a fifth of the way in time. At a steady speed x would be 100 /
    // 5 = 20, so a larger value shows that the tween starts fast.
    Advance(6);
    EXPECT_GT(Get("root.box.x").GetNumber(), 20.0);
    // Takes over x from the first move, whose callback then never comes. The waiting tween changes
    // no member and goes on: it ends 0.2 seconds after its start, before the second move is done,
    // which gives the order below.
    root.Invoke("move", second);
    Advance(60);
    EXPECT_EQ(Get("root.box.x"), Value(50));
    EXPECT_EQ(Get("root.done"), Value("wait second "));

    root.Invoke("move", first);
    // The removal ends the tween as well, so its callback adds nothing.
    EXPECT_TRUE(movie->Invoke("root.box.remove"));
    Advance(60);
    EXPECT_EQ(Get("root.done"), Value("wait second "));
}

// Compares memory before and after some work. Without the address sanitizer it adds blocks from
// the heap and large blocks that are mapped on their own, which mallinfo2 reports separately.
size_t GetBytesInUse() {
#if defined(__SANITIZE_ADDRESS__)
    return __sanitizer_get_current_allocated_bytes();
#else
    return mallinfo2().uordblks + mallinfo2().hblkhd;
#endif
}

// Gives a tiny image for any name, so that screens can show images that only the game has.
class AnyImage : public ImageCreator {
public:
    std::shared_ptr<const Image> CreateImage(const std::string&) override {
        return std::make_shared<Image>(1, 1, std::make_shared<int>(0));
    }
};

// The command kzmovie draws every screen without the game. A script may stand in for it.
TEST_F(MovieTest, EveryScreenHasAPreview) {
    services.images = std::make_shared<AnyImage>();
    const auto preview = [&](const std::string& path, const std::string& script) {
        // Each screen gets a new movie. The fixture's root is not set here, so the function is
        // called by its path.
        movie = Movie::Create(services, "UI/Engine/kzui.gfx");
        const Value arguments[] = {path, script};
        EXPECT_TRUE(movie->Invoke("root.Preview", arguments));
        // The preview loads the screen as a child movie, which takes frames, and errors may come
        // up in any of them.
        Advance(3);
        EXPECT_EQ(std::exchange(log->errors, ""), "") << path;
    };
    u32 numScreens = 0;
    for (const auto& file : std::filesystem::directory_iterator(TEST_FOLDER "/../../../content/UI/Game")) {
        if (file.path().extension() == ".gfx") {
            preview("../Game/" + file.path().filename().string(), "");
            ++numScreens;
        }
    }
    // Without this the test would also pass if the folder were empty.
    EXPECT_GT(numScreens, 30u);

    // Exists only as text, so the loop over the folder above does not meet it.
    files->texts["UI/Game/Asks.gfx"] = R"({"script": "asks.js"})";
    files->texts["UI/Game/asks.js"] = R"(
        log(game.GetAllCampaigns());
        this.Show = function (text) { log(text); };
    )";
    // The replacement of the game's function must be in force before the script of the screen
    // runs, or early would not be logged. Show exists only after that script, so the second
    // statement has to run later.
    preview("../Game/Asks.gfx", "game.GetAllCampaigns = function () { return 'early'; }; this.Show('late');");
    EXPECT_THAT(log->lines, testing::ElementsAre("early", "late"));
}

// The interpreter's own functions loop without running any script.
TEST_F(MovieTest, EndlessWorkOfBuiltInFunctionsIsStopped) {
    // The pattern in match can split the letters in twice as many ways with each further letter.
    // In search the text grows to 1048576 letters, and each of more than 500000 positions matches
    // 500000 letters before it fails. In write the label gets 16777216 letters. The functions join
    // and fill start again forever.
    Play(R"({"name": "label", "type": "text"}, {"name": "shape", "type": "shape"})", R"(
        var root = this;
        this.loop = function () {
            try { Array.prototype.forEach.call({length: 4294967295}, function () {}); }
            finally { log('cleaned up ' + root.add({type: 'text', text: 'broken'}).text); }
        };
        this.join = function () { for (;;) try { [].join.call({length: 4294967295}); } catch (e) {} };
        this.match = function () { /(a|a)*b/.test('aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa'); };
        this.search = function () {
            var text = 'aaaa';
            while (text.length < 1e6) text += text;
            text.indexOf(text.substr(0, 5e5) + 'b');
        };
        this.write = function () {
            var text = 'long';
            while (text.length < 1e7) text += text;
            root.label.text = text;
        };
        this.fill = function () { for (;;) root.add({type: 'text', text: 'a text that takes some memory'}); };
    )");
    for (const char* function : {"loop", "join", "match", "search"}) {
        // None of these returns by itself in reasonable time, so false means that it was stopped.
        // The message must also say where, hence the line with "at".
        EXPECT_FALSE(root.Invoke(function)) << function;
        EXPECT_THAT(std::exchange(log->errors, ""), testing::HasSubstr("too long\n    at")) << function;
    }
    // The finally block of loop still gets time to run after the stop, and can even add a child.
    EXPECT_THAT(log->lines, testing::ElementsAre("cleaned up broken"));
    // These may run out of time or of memory, so any error will do.
    for (const char* function : {"write", "fill"}) {
        EXPECT_FALSE(root.Invoke(function)) << function;
        EXPECT_NE(std::exchange(log->errors, ""), "") << function;
    }
    // That is 300 MiB, in spite of the texts that fill has left on the stage.
    EXPECT_LT(GetBytesInUse(), size_t{300} << 20);
}

TEST_F(MovieTest, AScreenThatKeepsAllMemoryCanBeClosed) {
    // The handler asks for buffers of 1000 bytes until that fails, then of 500 and so on, so that
    // even small gaps are filled. Then it wraps its list in new arrays until it is stopped.
    Play(R"({"name": "greedy"})", R"(
        var root = this, greedy = this.greedy;
        greedy.onFrame = function () {
            this.all = this.all || [];
            for (var size = 1000; size > 1; size /= 2)
                try { for (;;) this.all.push(new ArrayBuffer(size)); } catch (e) {}
            for (;;) this.all = [this.all];
        };
        this.close = function () {
            greedy.remove();
            greedy = null;
            root.add({type: 'text', name: 'notice', text: 'closed'});
        };
        this.work = function () { var all = []; while (all.length < 50) all.push(new ArrayBuffer(1e6)); };
    )");
    Advance(3);
    EXPECT_NE(std::exchange(log->errors, ""), "");
    // Has to work although hardly any memory is left: it removes the clip, drops the script's last
    // variable for it and adds a text.
    EXPECT_TRUE(root.Invoke("close"));
    Advance();
    // Holds 50 MB at once, so it succeeds only if the memory of the closed clip has come back.
    EXPECT_TRUE(root.Invoke("work"));
    EXPECT_EQ(log->errors, "");
}

TEST_F(MovieTest, ClosedScreensLeaveNoMemoryBehind) {
    files->texts["screen.gfx"] =
        R"({"libraries": ["UI/Engine/Components.js"], "script": "screen.js", "children": [
        {"type": "Panel", "name": "panel", "width": 180, "height": 90, "title": "Title", "children": [
            {"type": "Button", "name": "ok", "width": 80, "label": "OK", "tooltip": "Closes"},
            {"type": "List", "name": "list", "width": 100, "height": 80}]}]})";
    // The function Close keeps self, and self keeps Close: a cycle that only a collection frees.
    // The function start also gives the focus to a button, which must not keep the screen alive
    // after it is closed.
    files->texts["screen.js"] = R"(
        var self = this; // refers to itself, as scripts do
        this.Close = function () { self.remove(); };
        this.GetItems = function () { return []; };
        this.start = function () { this.panel.list.items = this.GetItems(); setFocus(1, self.panel.ok); };
    )";
    Play("", R"(
        this.open = function () { this.add({}).load('screen.gfx', function () {}); };
    )");
    // The level after ten rounds, when whatever is set up only once should be in place. Later
    // growth is measured from here.
    size_t bytes = 0;
    for (int round = 0; round < 100; ++round) {
        for (int i = 0; i < 40; ++i)
            root.Invoke("open");
        Advance();
        const Value screens = Get("root.children");
        // Exactly the 40 new screens, so those of the earlier rounds have left the stage.
        ASSERT_EQ(screens.GetArraySize(), 40u);
        for (u32 i = 0; i < 40; ++i) {
            Value screen;
            screens.GetElement(i, &screen);
            // A function of the program in each screen, so the test also covers memory that
            // scripts hold through the program.
            SetFunction(screen, "GetItems", [this](const FunctionHandler::Parameters& parameters) {
                *parameters.result = movie->CreateArray();
            });
            EXPECT_TRUE(screen.Invoke("start"));
            // Half of the screens are closed from within their own script, the other half directly
            // by the program.
            if (i % 2)
                EXPECT_TRUE(screen.Invoke("Close"));
            else
                EXPECT_TRUE(screen.Invoke("remove"));
        }
        Advance(2);
        if (round == 9)
            bytes = GetBytesInUse();
    }
    // For each screen this allows less than a hundredth of its memory.
    EXPECT_LT(GetBytesInUse(), bytes + 64 * 1024);
    EXPECT_EQ(log->errors, "");
}

// Whatever a script does, it harms only itself.
TEST_F(MovieTest, ScriptsCannotHarmTheProgram) {
    // Each runs as the script of a new movie with the children a, b and label. Many change the
    // stage from a handler or getter that is called while the stage is at work on the same object.
    // Others build cycles or very deep trees, pass impossible sizes, or throw things that are no
    // errors.
    const char* const cScripts[] = {
        "Object.getPrototypeOf(root).x;",
        "Object.getOwnPropertyDescriptor(Object.getPrototypeOf(root.label), 'text').set.call(root, 'x');",
        "for (var i = 0; i < 100; ++i) Object.create(root.a).x = 1;",
        "root.a.add(root.b); root.b.add(root.a);",
        "var c = root; for (;;) c = c.add({});",
        "var c = root.a; for (var i = 0; i < 1000; ++i) { var d = root.add({}); d.add(c); c = d; }",
        "root.a.onFrame = function () { root.clear(); root.add({name: 'label', type: 'text'}); };",
        "Object.defineProperty(root.a, 'onPress', {get: function () { root.a.remove(); }}); "
        "root.a.interactive = true;",
        "root.a.onOut = root.a.onOver = function () { root.clear(); }; root.a.interactive = true;",
        "root.a.onFocus = function () { root.a.remove(); }; root.a.focusable = true; setFocus(1, root.a);",
        "root.a.interactive = true; root.add({type: 'input', x: 80, y: 80, width: 20, height: 20}).onTyping "
        "= function () { if (!this.typing) root.a.remove(); };",
        "root.a.onBlur = function () { root.b.add(root.a); root.a.add(root); }; setFocus(1, root.a); var c = "
        "root.add({}); c.remove(); c.add(root.a);",
        "root.a.onBlur = function () { setFocus(1, root.add({})); }; setFocus(1, root.a); root.clear();",
        "root.a.tween({x: 1}, 0.01, function () { root.clear(); }); root.a.tween({y: 1}, 0.01, root.clear);",
        "root.label.size = 1e9; root.label.text = 'big'; root.a.x = 0 / 0;",
        "root.label.width = -5; root.label.wrap = true; root.label.text = 'narrow <font "
        "size=\"-1\">x</font>';",
        "root.a.mask = {rect: [0, 0, -10, -10], radius: 50}; root.a.mask = {line: [1, 1]};",
        "root.a.add({type: 'shape', draw: [{rect: [0, 0, 1e9, 1e9], radius: 1e8, soft: 1e8, fill: 0, stroke: "
        "0}]});",
        "root.a.add({type: 'shape', draw: [{polygon: [1, 1], fill: 0}, {line: [2], stroke: 0}, {arc: [0, 0, "
        "0, 0, 0]}]});",
        "define('T', {create: function () { this.remove(); }}); root.add({type: 'T', children: [{}]}); "
        "define(1, 2);",
        "delete root.children; root.parent = 1; root = null; setFocus(1, {}); navigate(1, 2, 3, 4);",
        "root.remove(); root.add(root);",
        "throw null;",
        "throw {toString: function () { throw 1; }};",
        "root.a.load('movie.gfx'); root.b.load('../../../../etc/passwd');",
    };
    for (const char* script : cScripts) {
        SCOPED_TRACE(script);
        // A script that throws at once must still leave a movie, since Play insists on one.
        Play(R"({"name": "a", "width": 50, "height": 50}, {"name": "b"}, {"name": "label", "type": "text"})",
             script);
        for (int i = 0; i < 3; ++i) {
            // Hits a, which is 50 by 50. The next click hits the input that one of the scripts
            // adds at 80, 80, and the following round leaves it again, so handlers for pressing,
            // focus and typing get their turn.
            Click(10, 10);
            Click(90, 90);
            Advance(2);
            // Makes objects that are wrongly kept or freed show up at once, near the script that
            // is named in the trace.
            movie->CollectGarbage();
        }
        // What is logged does not matter. The root must still be a display object, even after a
        // script removed it or overwrote the variable.
        EXPECT_EQ(root.GetKind(), Kind::Display);
    }
}

// Damaged movies fail with a message, or play what is left of them.
TEST_F(MovieTest, DamagedMoviesDoNoHarm) {
    // Both texts are copied before the entries below take the place of the files on disk.
    const std::string document(files->OpenFile("UI/Engine/ComponentGallery.gfx")->GetText());
    const std::string script(files->OpenFile("UI/Engine/Components.js")->GetText());
    // An empty script for the gallery, so that only its document and the components are tested.
    files->texts["UI/Engine/ComponentGallery.js"] = "";
    // Five thousand open brackets must be refused, not followed down until the stack runs out.
    files->texts["deep.gfx"] = std::string(5000, '[');
    EXPECT_FALSE(Movie::Create(services, "deep.gfx"));
    // A fixed start, so each run makes the same damage and a failure can be repeated.
    u32 random = 1;
    // Overwrites three characters of a copy. The middle bits choose the place and the top eight
    // one of 12 characters that matter in JSON or markup, or are no valid UTF-8. The first step
    // gives 1015568748: its top bits are 60, and 60 % 12 = 0 puts a quotation mark. The text must
    // not be empty, because its size is a divisor.
    const auto damage = [&random](std::string text) {
        for (int i = 0; i < 3; ++i) {
            random = random * 1664525 + 1013904223;
            text[(random >> 8) % text.size()] = "\"{}[],:0-9\xFF<"[(random >> 24) % 12];
        }
        return text;
    };
    for (int i = 0; i < 150; ++i) {
        // Odd rounds damage the document and even rounds the script, so the other half is intact
        // and lets the damaged one get further.
        files->texts["UI/Engine/damaged.gfx"] = i % 2 ? damage(document) : document;
        files->texts["UI/Engine/Components.js"] = i % 2 ? script : damage(script);
        // Both outcomes are fine, a movie or none. The test fails only if one of these calls
        // crashes or does not return.
        if (const auto damaged = Movie::Create(services, "UI/Engine/damaged.gfx")) {
            damaged->HandleEvent({InputEvent::MouseMove, 300, 600});
            damaged->Advance(0.1f);
        }
    }
}

} // namespace
} // namespace host::movies
