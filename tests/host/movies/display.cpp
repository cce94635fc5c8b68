/*
 * Runs small movies, described as JSON with a script, and checks what they draw and how they
 * answer input. Play or Movie::Create sets a movie up, Advance lets it take in changes and publish
 * a draw list, and the software renderer turns the newest list into pixels. Input comes in as
 * events or as calls of script functions, and script handlers write lines to the log, which the
 * tests compare in order. A test that changes members has to advance before it looks at the draw
 * list.
 */
#include "host/movies/softwarerenderer.h"
#include "host/movies/text.h"
#include "tests/host/movies/fixture.h"

#include <atomic>
#include <thread>

namespace host::movies {
namespace {

constexpr u32 cBlack = 0xFF000000;

class DisplayTest : public MovieTest {
protected:
    // Advances before rendering, so that changes made since the last call are in the picture.
    Picture Draw() {
        Advance();
        return Render(*movie->GetDisplay()->GetNewest(), cBlack);
    }

    // Drops the alpha. Red is in the lowest byte, so #FF0000 reads as 0x0000FF.
    static u32 At(const Picture& picture, u32 x, u32 y) {
        return picture.pixels[y * picture.width + x] & 0xFFFFFF;
    }
};

TEST_F(DisplayTest, ShapesLieOnWholePixelsWithinTheirMasks) {
    Play(R"(
        {"type": "shape", "draw": [{"rect": [10, 10, 50, 20], "fill": "#FF0000", "stroke": "#00FF00"}]},
        {"type": "shape", "x": 100, "y": 50, "rotation": 45, "draw": [{"rect": [-10, -10, 20, 20], "fill": "#0000FF"}]},
        {"name": "window", "x": 100, "mask": {"rect": [0, 0, 40, 20], "radius": 10}, "children": [
            {"type": "shape", "draw": [{"polygon": [-50, -50, 80, -50, 80, 80, -50, 80], "fill": 16777215}]}]}
    )",
         "");
    // The places below are in units of the stage. At a scale of 1.5 the rectangle's left edge lies
    // on pixel 15, while 9 falls on pixel 13, and the edge must be sharp at both scales.
    for (const f32 scale : {1.0f, 1.5f}) {
        movie->SetViewport(u32(200 * scale), u32(100 * scale));
        const Picture picture = Draw();
        const auto at = [&](f32 x, f32 y) { return At(picture, u32(x * scale), u32(y * scale)); };
        EXPECT_EQ(at(9, 20), 0u);
        EXPECT_EQ(at(10, 20), 0x00FF00u);
        EXPECT_EQ(at(12, 20), 0x0000FFu);
        EXPECT_EQ(at(100, 38), 0xFF0000u); // the corner of the turned square reaches 14 up
        // This would be inside the square if it were not turned. Once turned, 8 across plus 8 up
        // is more than its reach of 14.1.
        EXPECT_EQ(at(92, 42), 0u);
        // The mask shows x from 100 to 140 and y from 0 to 20 of the much larger polygon.
        EXPECT_EQ(at(120, 10), 0xFFFFFFu);
        EXPECT_EQ(at(101, 1), 0u); // the mask's round corner
        EXPECT_EQ(at(120, 21), 0u);
        EXPECT_EQ(at(141, 10), 0u);
    }
    // The figures and the round mask still share one batch.
    EXPECT_EQ(movie->GetDisplay()->GetNewest()->batches.size(), 1u);

    // A new draw list is published only after a change, and published lists never change.
    const auto before = movie->GetDisplay()->GetNewest();
    // The pointer in before keeps the old list alive, so its size can be compared after the next
    // list is out.
    const size_t vertices = before->vertices.size();
    Advance(5);
    EXPECT_EQ(movie->GetDisplay()->GetNewest(), before);
    EXPECT_TRUE(Get("root.window").SetMember("visible", false));
    Advance();
    EXPECT_LT(movie->GetDisplay()->GetNewest()->vertices.size(), vertices);
    EXPECT_EQ(before->vertices.size(), vertices);
}

// Only then does the program leave out what lies behind the movie.
TEST_F(DisplayTest, OnlyAnOpaqueRectangleFillsTheOutput) {
    // The first rectangle reaches from -5 to exactly 200. The others fail by one detail: the alpha
    // of the root, the alpha in the colour, a missing column, round corners, and a frame whose
    // bounds cover the output but whose middle is open.
    const struct {
        const char* figure;
        f32 alpha;
        bool fills;
    } cases[] = {
        {R"({"rect": [-5, 0, 205, 100], "fill": "#171A36"})", 1.0f, true},
        {R"({"rect": [0, 0, 200, 100], "fill": "#171A36"})", 0.99f, false},
        {R"({"rect": [0, 0, 200, 100], "fill": "#171A36FE"})", 1.0f, false},
        {R"({"rect": [0, 0, 199, 100], "fill": "#171A36"})", 1.0f, false},
        {R"({"rect": [0, 0, 200, 100], "fill": "#171A36", "radius": 6})", 1.0f, false},
        {R"({"line": [0, 0, 200, 0, 200, 100, 0, 100, 0, 0], "stroke": "#171A36", "strokeWidth": 8})", 1.0f,
         false},
    };
    for (const auto& test : cases) {
        const std::string shape = R"({"type": "shape", "draw": [)" + std::string(test.figure) + "]}";
        // The figures before it add triangles that do not come in pairs.
        Play(R"({"type": "shape", "draw": [{"polygon": [10, 10, 20, 10, 15, 20], "fill": "#FFFFFF"}]}, )" +
                 shape,
             "");
        root.SetMember("alpha", test.alpha);
        Advance();
        EXPECT_EQ(movie->GetDisplay()->GetNewest()->FillsOutput(), test.fills) << test.figure << test.alpha;
    }
}

// After any change, the picture must equal that of a movie painted from scratch.
TEST_F(DisplayTest, KeptPartsOfThePictureStayRight) {
    // The generator starts from a fixed seed, so a failing round can be repeated; its products
    // stay below 2^53 and are exact. The first of the clips is the root, which case 0 only gives
    // children. The list grows to 13 entries at most, and splice takes one of 1 to 12, never the
    // root. Clips removed by case 6 stay in it, so later changes also hit detached clips and case
    // 7 can hang them up again. Case 7 may also pick a clip as its own parent, and an exception is
    // then ignored.
    Play("", R"(
        var seed = 1, clips = [this];
        function random(below) {
            seed = (seed * 16807) % 2147483647;
            return Math.floor(seed / 4096) % below;
        }
        this.change = function () {
            var clip = clips[random(clips.length)];
            switch (clip === this ? 0 : random(8)) {
                case 0:
                    if (clips.length > 12)
                        clips.splice(1 + random(12), 1)[0].remove();
                    clips.push(clip.add({x: random(60), y: random(30), children: [
                        {type: 'shape', draw: [{rect: [0, 0, 30, 20], radius: random(9), fill: random(0xFFFFFF)}]},
                        {type: 'text', name: 'label', text: 'ab', size: 12}]}));
                    break;
                case 1: clip.x = random(60); break;
                case 2: clip.alpha = (1 + random(3)) / 3; break;
                case 3: clip.visible = random(4) > 0; break;
                case 4: if (clip.label) clip.label.text = 'text ' + random(100); break;
                case 5: clip.mask = random(4) === 0 ? {rect: [5, 5, 40, 30]} : null; break;
                case 6: clip.remove(); break;
                case 7: try { clips[random(clips.length)].add(clip); } catch (e) {}
            }
        };
    )");
    for (int round = 0; round < 100; ++round) {
        // Advancing after each change lets parts of the picture be kept and reused several times
        // before the comparison.
        for (int i = 0; i < 8; ++i) {
            EXPECT_TRUE(root.Invoke("change"));
            Advance();
        }
        const Picture kept = Draw();
        // Going to another size and back makes the movie paint everything anew at the size of the
        // kept picture.
        movie->SetViewport(100, 100);
        movie->SetViewport(200, 100);
        ASSERT_EQ(kept.pixels, Draw().pixels) << "round " << round;
    }
}

// Claims each key that starts with a dollar sign. One it does not know becomes an empty text and
// not the key itself.
class Words : public Translator {
public:
    bool Translate(const std::string& key, std::string& text) override {
        text = key == "$EXIT" ? "<b>Exit</b>" : "";
        return key.starts_with('$');
    }
};

TEST_F(DisplayTest, TextIsTranslatedMarkedUpAndBroken) {
    services.translator = std::make_shared<Words>();
    Play(R"({"type": "text", "name": "label", "size": 20})", "");
    const Value label = Get("root.label");
    // Reading textWidth right after the change needs no Advance.
    const auto measure = [&](const char* property, const std::string& text) {
        label.SetMember(property, text);
        return GetNumber("root.label.textWidth");
    };
    const f64 exit = measure("text", "<b>Exit</b>");
    EXPECT_GT(exit, 10.0);
    // The translation is read as markup too, so this is the width of a bold Exit.
    EXPECT_EQ(measure("text", "$EXIT"), exit);
    EXPECT_EQ(measure("text", "$MISSING"), 0.0);
    EXPECT_EQ(measure("text", "a &lt; b"), measure("plainText", "a < b"));
    // plainText neither reads tags nor translates: all 11 characters are shown here, and the key
    // itself in the next line.
    EXPECT_GT(measure("plainText", "<b>Exit</b>"), 2 * exit); // as players wrote it
    EXPECT_GT(measure("plainText", "$EXIT"), exit);
    // Digits are equally wide, so a changing number does not shift what stands beside it.
    EXPECT_EQ(measure("text", "1111"), measure("text", "8080"));
    // Invalid UTF-8, and characters that no font has, still show something.
    EXPECT_NE(measure("plainText", "א"),
              measure("plainText", "\U000F0000")); // only the first is in one of the fonts
    // A lead byte without its follower, a character cut short, and then a whole one of four bytes.
    EXPECT_GT(measure("plainText", "\xC3(\xE2\x82 \xF0\x9F\x98\x80"), 0.0);

    // Parts of a line may have colours, sizes and faces of their own.
    label.SetMember("text", "<font color='#FF0000' size='40'>I</font><font color=\"#00FF00\">I</font>");
    Advance();
    const std::vector<Vertex>& vertices = movie->GetDisplay()->GetNewest()->vertices;
    // Two letters with four corners each, so the second letter starts at vertex 4.
    ASSERT_EQ(vertices.size(), 8u);
    EXPECT_EQ(vertices[0].color, 0xFF0000FFu);
    EXPECT_EQ(vertices[4].color, 0xFF00FF00u);
    // Corners 0 and 2 lie across from each other, so their distance in y is the letter's height.
    // Size 40 is twice the label's 20, and 1.8 leaves room for rounding.
    EXPECT_GT(vertices[2].y - vertices[0].y, 1.8f * (vertices[6].y - vertices[4].y));

    label.SetMember("width", 80);
    EXPECT_LE(measure("text", "A long line that does not fit"), 80.5);
    // This is still the height of a single line, as wrap is off.
    const f64 line = GetNumber("root.label.textHeight");
    label.SetMember("wrap", true);
    EXPECT_LE(measure("text", "A long line that does not fit"), 80.5);
    EXPECT_GT(GetNumber("root.label.textHeight"), 3 * line);
    // A word that is wider than the line is broken inside.
    EXPECT_LE(measure("text", "Unbreakableunbreakableunbreakable"), 80.5);
    // A width of 0 sets no limit.
    label.SetMember("width", 0);
    EXPECT_GT(measure("text", "Unbreakableunbreakableunbreakable"), 80.5);
    label.SetMember("width", 80);
    label.SetMember("height", 2.5 * line); // room for two lines
    // Called only for the change of text; now the height is what counts.
    measure("text", "A long line that does not fit");
    EXPECT_GT(GetNumber("root.label.textHeight"), 2 * line);
    EXPECT_LT(GetNumber("root.label.textHeight"), 3 * line);
}

// Knows a single address and returns null for others, which the movie logs. The texture is an int
// of 7, by which the test recognises it in the draw list.
class Pictures : public ImageCreator {
public:
    std::shared_ptr<const Image> CreateImage(const std::string& url) override {
        if (url != "img://ui/icon.tga")
            return nullptr;
        return std::make_shared<Image>(4, 4, std::make_shared<int>(7));
    }
};

TEST_F(DisplayTest, ImagesComeFromTheProgramOrFromFiles) {
    // Both pixels are opaque red, with red in the lowest byte and alpha in the highest.
    const Picture red{2, 1, {0xFF0000FF, 0xFF0000FF}};
    const TemporaryFolder folder;
    ASSERT_TRUE(red.WritePng(folder / "red.png"));
    files->texts["red.png"] = ReadFile(folder / "red.png");
    services.images = std::make_shared<Pictures>();
    Play(R"({"type": "image", "source": "red.png", "width": 20, "height": 20},
            {"type": "image", "source": "img://ui/icon.tga", "x": 50, "color": "#FFFFFF80"},
            {"type": "image", "source": "img://ui/none.tga"})",
         "");
    EXPECT_EQ(At(Draw(), 10, 10), 0x0000FFu);
    const auto list = movie->GetDisplay()->GetNewest();
    // The image that could not be created adds no batch. The other two have different textures and
    // cannot share one.
    ASSERT_EQ(list->batches.size(), 2u);
    EXPECT_EQ(*static_cast<int*>(list->batches[1].image->GetTexture().get()), 7);
    // Vertex 4 opens the second image. #FFFFFF80 ends with its alpha, which the vertex holds in
    // its highest byte.
    EXPECT_EQ(list->vertices[4].color, 0x80FFFFFFu);
    // Without a width the image is as wide as its source, so its far corner is at 50 + 4 = 54.
    EXPECT_EQ(list->vertices[6].x, 54.0f);
    EXPECT_THAT(log->errors, testing::HasSubstr("img://ui/none.tga"));
}

TEST_F(DisplayTest, MouseReachesWhatIsOnTop) {
    // Logged lines start with b for below or r for row. The row is 80 wide, but its parent's mask
    // ends at 50. Its own onWheel is deleted, so that the wheel has to go up to the list.
    Play(R"(
        {"name": "below", "width": 100, "height": 100, "interactive": true},
        {"name": "list", "mask": {"rect": [0, 0, 50, 50]}, "width": 100, "height": 100, "interactive": true, "children": [
            {"name": "row", "x": 10, "y": 10, "width": 80, "height": 80, "interactive": true}]}
    )",
         R"(
        ['onOver', 'onMove', 'onOut', 'onPress', 'onDrag', 'onRelease', 'onWheel'].forEach(function (event) {
            [this.below, this.list.row].forEach(function (clip, i) {
                clip[event] = function (value) { log('br'[i] + event + (value === undefined ? '' : value)); };
            });
        }, this);
        this.list.onWheel = function (delta) { log('wheel' + delta); };
        delete this.list.row.onWheel;
        this.grow = function () { this.below.height = 100 + this.below.height; };
    )");
    // The row takes the press and keeps it. At (70, 70) the mask hides the row, so it hears onOut,
    // but still onDrag and then onRelease with false. The object below hears nothing until the
    // button is up. The wheel event carries a position of its own and first brings the mouse back
    // over the row.
    Send(InputEvent::MouseMove, 20, 20);
    Send(InputEvent::MouseDown, 20, 20);
    Send(InputEvent::MouseMove, 70, 70); // masked here
    Send(InputEvent::MouseUp, 70, 70);
    movie->HandleEvent({InputEvent::MouseWheel, 20, 20, 2.0f});
    EXPECT_THAT(log->lines,
                testing::ElementsAre("ronOver", "ronMove", "ronPress", "ronOut", "ronDrag", "ronReleasefalse",
                                     "bonOver", "bonOut", "ronOver", "wheel2"));
    // If an object disappears under the mouse, the one below it hears that the mouse is over it.
    log->lines.clear();
    EXPECT_TRUE(movie->Invoke("root.list.remove"));
    // No mouse event is sent here: advancing alone must find the new object under the mouse.
    Advance();
    EXPECT_THAT(log->lines, testing::ElementsAre("ronOut", "bonOver"));
    // While the mouse is hidden it is over nothing, even if something changes where it was.
    log->lines.clear();
    movie->HandleEvent({.type = InputEvent::MouseMove, .x = 20, .y = 20, .isMouseHidden = true});
    // The object doubles its height under the old position, yet no onOver may follow.
    EXPECT_TRUE(movie->Invoke("root.grow"));
    Advance();
    EXPECT_THAT(log->lines, testing::ElementsAre("bonOut"));
}

TEST_F(DisplayTest, EachPlayerHasAFocus) {
    // The buttons form two rows, b0 and b1 above b2 and b3. The function go sends a key down and
    // up and answers whether both were taken.
    Play("", R"(
        for (var i = 0; i < 4; ++i) {
            var button = this.add({name: 'b' + i, x: i % 2 * 100, y: i < 2 ? 0 : 50, width: 90, height: 40, focusable: true});
            button.onFocus = function (player) { log(player + 'on' + this); }.bind(i);
            button.onBlur = function (player) { log(player + 'off' + this); }.bind(i);
            button.onRelease = function () { log('pressed' + this); }.bind(i);
        }
        this.go = function (player, direction) {
            return navigate(player, direction, true, this) && navigate(player, direction, false, this);
        };
    )");
    // The numbers are the directions that navigate expects.
    enum { Up, Down, Left, Right, Select };
    const auto go = [&](i32 player, i32 direction) {
        const Value arguments[] = {player, direction};
        Value isTaken;
        root.Invoke("go", arguments, &isTaken);
        return isTaken.GetBool();
    };
    // Player 1 has no focus yet, so there is nothing to press. The first Down after this only
    // brings the focus to b0.
    EXPECT_FALSE(go(1, Select));
    EXPECT_TRUE(go(1, Down));
    EXPECT_TRUE(go(1, Right));
    EXPECT_TRUE(go(2, Down));
    EXPECT_TRUE(go(2, Down));
    // Nothing lies to the left of b2: the key is not taken and the focus stays.
    EXPECT_FALSE(go(2, Left));
    EXPECT_TRUE(go(1, Select));
    EXPECT_TRUE(go(2, Select));
    EXPECT_THAT(log->lines, testing::ElementsAre("1on0", "1off0", "1on1", "2on0", "2off0", "2on2", "pressed1",
                                                 "pressed2"));
    // A new parent does not change the focus. An object that is switched off ignores the press, but can lose the focus.
    log->lines.clear();
    const Value button = Get("root.b1");
    // b1 is already a child of the root and is added again while player 1 has it in focus.
    EXPECT_TRUE(root.Invoke("add", {&button, 1}));
    button.SetMember("focusable", false);
    // The press counts as taken, though the button logs nothing.
    EXPECT_TRUE(go(1, Select));
    EXPECT_TRUE(go(1, Down));
    EXPECT_THAT(log->lines, testing::ElementsAre("1off1", "1on3"));
    // An object far to the side does not count as above.
    Get("root.b0").SetMember("x", -200);
    // b1 stands right above b3 but can no longer get the focus, and b0 now ends at x = -110.
    EXPECT_FALSE(go(1, Up));
    log->lines.clear();
    EXPECT_TRUE(movie->Invoke("root.b3.remove"));
    EXPECT_THAT(log->lines, testing::ElementsAre("1off3"));
    // The removal took the focus away without passing it on to another object.
    EXPECT_FALSE(go(1, Select));
}

TEST_F(DisplayTest, PlayersType) {
    Play(R"({"type": "input", "name": "field", "width": 100, "height": 20, "maxLength": 6})", R"(
        this.field.onEnter = function () { log(this.text); };
        this.isTyping = isTyping;
        this.stop = stopTyping;
        this.enter = function (isDown) {
            setFocus(1, this.field);
            navigate(1, 4, isDown, this);
        };
    )");
    // Sends UTF-16 units one by one, so a character outside the basic plane arrives in two events.
    const auto type = [&](const std::u16string& text) {
        for (const char16_t unit : text)
            movie->HandleEvent({InputEvent::Character, 0, 0, 0, 0, unit});
    };
    const auto press = [&](u32 key) { movie->HandleEvent({InputEvent::KeyDown, 0, 0, 0, key}); };
    // No field is being typed into yet, so these letters go nowhere.
    type(u"lost");
    Click(50, 10);
    Value isTyping;
    EXPECT_TRUE(root.Invoke("isTyping", {}, &isTyping));
    EXPECT_TRUE(isTyping.GetBool());
    type(u"😀"); // in two halves
    EXPECT_EQ(Get("root.field.text"), Value("😀"));
    // One backspace takes the whole character and not just its second half.
    press(0x08);
    // The backspace inside this text comes as a character and is ignored; only the key deletes.
    type(u"<é\b€😀$");
    EXPECT_EQ(Get("root.field.text"), Value("<é€😀$"));
    // From <é€😀$ the keys step before the $, take out the emoji, go to the start and delete the <.
    // That leaves é€$, so only abc of the six letters typed next fits into the limit of 6.
    press(0x25); // left
    press(0x08); // backspace
    press(0x24); // home
    press(0x2E); // delete
    type(u"abcdef");
    press('\r');
    EXPECT_THAT(log->lines, testing::ElementsAre("abcé€$"));
    EXPECT_TRUE(root.Invoke("stop"));
    type(u"x");
    EXPECT_EQ(Get("root.field.text"), Value("abcé€$"));

    // The key press that selects the field is not typed into it.
    for (const Value isDown : {true, false}) {
        // The script selects the field first, and the same key press then arrives as an event. It
        // must not reach onEnter, so the log still has one line at the end.
        root.Invoke("enter", {&isDown, 1});
        movie->HandleEvent({isDown.GetBool() ? InputEvent::KeyDown : InputEvent::KeyUp, 0, 0, 0, '\r'});
    }
    // The character is ignored again, while the key removes the $, which shows that the field is
    // being typed into.
    type(u"\b");
    press(0x08);
    EXPECT_EQ(Get("root.field.text"), Value("abcé€"));
    EXPECT_EQ(log->lines.size(), 1u);
    // The picture is not compared; the field only has to be drawn while it is being typed into.
    Draw();
}

TEST_F(DisplayTest, AClickIntoALongTextMovesTheCaretThere) {
    Play(R"({"type": "input", "name": "field", "width": 100, "height": 20})", "");
    const auto type = [&](const std::string& text) {
        for (const char letter : text)
            movie->HandleEvent({.type = InputEvent::Character, .character = u32(letter)});
        // Draws so that the text has scrolled to the caret before the next click.
        Draw();
    };
    Click(50, 10);
    type(std::string(40, '0'));
    // Digits are equally wide, so this is how many letters fit into the field.
    const f64 numShown = 100.0 / (GetNumber("root.field.textWidth") / 40.0);
    for (const f32 x : {50.0f, 20.0f}) { // The first click does not move the text.
        Click(x, 10);
        type("x");
    }
    const std::string text = Get("root.field.text").GetString();
    // The field shows the last numShown letters. A click in the middle puts the first x at 40 -
    // numShown / 2, and the second x, inserted to its left, pushes it on by one. If 10 letters
    // were shown, the first would end up at 36 and the second, at a fifth of the width, at 32.
    EXPECT_NEAR(text.rfind('x'), 41.0 - numShown / 2.0, 1.0);
    EXPECT_NEAR(text.find('x'), 40.0 - numShown * 0.8, 1.5);
}

// Another thread draws while the movie advances and needs new letters.
TEST_F(DisplayTest, DrawingRunsBesideAdvancing) {
    Play(R"({"type": "text", "name": "label", "size": 12})", "");
    // The thread needs a hold of its own on the display, which has to outlive the movie.
    const std::shared_ptr<Display> display = movie->GetDisplay();
    std::atomic<bool> isDone = false;
    std::thread renderer([&] {
        u32 version = 0;
        const Image* page = nullptr;
        while (!isDone) {
            // Holding the list keeps its images alive while they are read, even if a newer list is
            // published meanwhile.
            const auto list = display->GetNewest();
            if (!list || list->batches.empty())
                continue;
            const Image* image = list->batches[0].image.get();
            // A version number belongs to one page, so another page starts from 0.
            version = image == page ? version : 0;
            page = image;
            image->GetChanges(version);
            EXPECT_LE(list->batches[0].indexCount, list->indices.size());
        }
    });
    // Each round brings a new character, from U+0021 to U+014C, so that letters are added while
    // the other thread reads.
    for (int i = 0; i < 300; ++i) {
        std::string text;
        AppendCharacter(text, char32_t(0x21 + i));
        Get("root.label").SetMember("plainText", text);
        Advance();
    }
    // The movie goes while the thread is still drawing. The thread must be joined before the
    // locals it refers to go out of scope.
    movie.reset();
    isDone = true;
    renderer.join();
}

TEST_F(DisplayTest, AStageThatKeepsItsProportionsGrows) {
    // The sector from 180 to 270 degrees is the lower left one: angles run clockwise from the top.
    // The script keeps its centre at the right edge of the stage, so the picture shows whether
    // onResize was called.
    files->texts["wide.gfx"] =
        R"({"stage": [200, 100], "keepProportions": true, "script": "wide.js", "children": [
        {"type": "shape", "name": "pie", "y": 50, "draw": [{"arc": [0, 0, 40, 180, 270], "fill": "#FFFFFF"}]}]})";
    files->texts["wide.js"] = "this.onResize = function () { this.pie.x = this.width; };";
    movie = Movie::Create(services, "wide.gfx");
    // Twice the height of the stage gives a scale of 2, so 600 pixels hold 300 units instead of
    // 200.
    movie->SetViewport(600, 200);
    const Picture picture = Draw();
    EXPECT_EQ(GetNumber("root.width"), 300.0);
    // The centre is at pixel (600, 100). This point is 25 units to its left and 25 below, about 35
    // away and thus within the radius of 40.
    EXPECT_EQ(At(picture, 550, 150), 0xFFFFFFu);
    // At 3 pixels to a unit across, the sector would begin at 480.
    EXPECT_EQ(At(picture, 510, 105), 0u); // A stretched sector would reach this far.
    EXPECT_EQ(At(picture, 550, 50), 0u);

    // The pixels are shown half as wide as they are high, and the picture is then as wide as the stage.
    movie->SetViewport(400, 100, 0.5f);
    // A unit is now 2 pixels across and 1 down, so (350, 75) is again 25 units to the left of the
    // centre and 25 below it.
    const Picture squeezed = Draw();
    EXPECT_EQ(GetNumber("root.width"), 200.0);
    EXPECT_EQ(At(squeezed, 350, 75), 0xFFFFFFu);
}

TEST_F(DisplayTest, TextsHoldImagesAndUnknownMembersAreLogged) {
    services.images = std::make_shared<Pictures>();
    Play(R"({"type": "text", "name": "bare", "text": "ab"},
            {"type": "text", "name": "pictured", "text": "a<img src='img://ui/icon.tga' height='30'>b", "colour": 0})",
         "");
    Advance();
    // The image is square, so a height of 30 also makes it 30 wide. The tolerance of 3 leaves room
    // for rounding and spacing.
    EXPECT_NEAR(GetNumber("root.pictured.textWidth") - GetNumber("root.bare.textWidth"), 30.0, 3.0);
    EXPECT_THAT(log->errors, testing::HasSubstr("colour"));
}

TEST_F(DisplayTest, ComponentsKeepTheirLimits) {
    files->texts["UI/Engine/limits.gfx"] =
        R"({"libraries": ["Components.js", "Widgets.js"], "script": "limits.js", "children": [
        {"type": "IconButton", "name": "price", "x": 300, "width": 28, "height": 80, "label": "400"},
        {"type": "List", "name": "list", "width": 200, "height": 80},
        {"type": "TextField", "name": "field", "y": 100, "width": 200, "maxLength": 2},
        {"type": "Button", "name": "button", "y": 200, "width": 200}]})";
    // Read as markup, the first label would be empty, so its width shows whether isPlain counts.
    // Both players get the button and only one leaves it again, so it must stay lit.
    files->texts["UI/Engine/limits.js"] = R"(
        this.list.items = ['<b></b>', 'b', 'c', 'd'].map(function (name) { return {label: name, isPlain: true}; });
        this.caption = this.list.rowOf(0).caption;
        setFocus(1, this.button);
        setFocus(2, this.button);
        setFocus(1, null);)";
    movie = Movie::Create(services, "UI/Engine/limits.gfx");
    movie->SetViewport(1280, 720);
    Advance();
    EXPECT_EQ(Get("root.button.isLit"), Value(true));
    EXPECT_NEAR(GetNumber("root.price.caption.size"), 12.0, 1.0) << "as large as it fits";
    EXPECT_GT(GetNumber("root.caption.textWidth"), 0.0);
    Click(196, 72); // the end of the scroll bar
    // There are four rows and the last two fill the list, so it scrolls no further than row 2.
    EXPECT_EQ(GetNumber("root.list.first"), 2.0);
    Click(50, 120);
    const auto type = [&](u32 letter) {
        movie->HandleEvent({.type = InputEvent::Character, .character = letter});
    };
    type(0x1F30A); // takes four bytes, but is one character
    EXPECT_EQ(Get("root.field.isFull"), Value(false));
    // The b takes the second and last place, and the c is refused.
    type('b');
    type('c');
    EXPECT_EQ(Get("root.field.text"), Value("\U0001F30Ab"));
    EXPECT_EQ(Get("root.field.isFull"), Value(true));
    EXPECT_EQ(log->errors, "");
}

TEST_F(DisplayTest, NothingReachesAScenePastItsDialog) {
    files->texts["UI/Game/Asks.gfx"] = R"({"script": "asks.js", "children": [
        {"type": "Button", "name": "Play", "x": 100, "y": 100, "width": 200},
        {"type": "Button", "name": "Delete", "x": 100, "y": 600, "width": 200},
        {"type": "Dialog", "name": "Question"}]})";
    files->texts["UI/Game/asks.js"] = R"(
        this.defaultFocus = this.Play;
        this.Play.onClick = function () { log('play'); };
        this.Delete.onClick = function () { this.parent.Question.show('Delete', 'Sure?', ['$YES', '$NO']); };
        this.Question.onChoose = function (index) {
            log('chose ' + index);
            this.visible = false;
        };
    )";
    movie = Movie::Create(services, "UI/Engine/kzui.gfx");
    movie->SetViewport(1280, 720);
    const Value scene[] = {"Asks", "../Game/Asks.gfx", "System", "Asks", 7, -1};
    EXPECT_TRUE(movie->Invoke("root.LoadMovie", scene));
    Advance(60);
    enum { Up, Down, Left, Right, Select };
    // Sends each key down and up again, as a player would press it.
    const auto press = [&](i32 player, std::initializer_list<i32> directions) {
        for (const i32 direction : directions) {
            for (const bool isDown : {true, false}) {
                const Value arguments[] = {player, "System", direction, isDown};
                movie->Invoke("root.SendNavigationToLayer", arguments);
            }
        }
    };
    // This click and player 2's Select log the two plays. Down then moves on to Delete, where
    // player 1 presses.
    Click(200, 120);
    press(2, {Select, Down}); // Both players steer one focus.
    press(1, {Select});       // opens the dialog
    Advance(60);
    // The Play button still lies under the mouse, but the dialog is in front and the click must
    // not reach it. Up and Down may not leave the dialog either, so Select confirms index 1, where
    // the focus already was.
    Click(200, 120);
    press(2, {Up, Down, Select});
    EXPECT_THAT(log->lines, testing::ElementsAre("play", "play", "chose 1"));

    log->lines.clear();
    press(1, {Down, Down, Select}); // The first key only brings the focus back.
    Advance(60);
    // Left goes from index 1 to 0. The second Left and both Ups find nothing there and must not
    // leave the dialog.
    press(1, {Up, Left, Left, Up, Select});
    EXPECT_THAT(log->lines, testing::ElementsAre("chose 0"));
}

// A script may set each member later, and in any order.
TEST_F(DisplayTest, ComponentsShowEachMemberAsSoonAsItIsSet) {
    const TemporaryFolder folder;
    // Without the extra parentheses the macro would split its argument at the commas between the
    // braces.
    ASSERT_TRUE((Picture{1, 1, {0xFF0000FF}}.WritePng(folder / "red.png")));
    files->texts["UI/Engine/red.png"] = ReadFile(folder / "red.png");
    movie = Movie::Create(services, "UI/Engine/kzui.gfx");
    movie->SetViewport(360, 180);
    // Puts a script together, compiles it with the script's own Function, runs it on an emptied
    // root and returns the pixels. A syntax error in a case fails here and names its members.
    const auto draw = [&](const std::string& base, const std::string& members, const std::string& change) {
        const Value code = "root.clear(); var base = " + base + ", members = " + members +
                           ", names = Object.keys(members), object;" + change;
        Value function;
        EXPECT_TRUE(movie->Invoke("Function", {&code, 1}, &function) && function.Call()) << members;
        return Draw().pixels;
    };
    const std::string describe = "root.add(Object.assign(base, members));";
    // mBase lacks its closing brace, which the loop adds. The value of a member must differ from
    // its default and show in the picture, or leaving it out would change nothing and the last
    // check would fail.
    const struct {
        const char* mBase;
        std::vector<std::string> mMembers;
    } cases[] = {
        {"{type: 'text', text: 'A text that needs two lines'",
         {"width: 800", "height: 600", "size: 80", "color: '#FF0000'", "bold: true", "wrap: true",
          "align: 'end'", "verticalAlign: 'end'"}},
        {"{type: 'text', text: 'A'", {"font: 'Fallback'", "size: 80"}},
        {"{type: 'image'",
         {"source: 'red.png'", "color: '#808080'", "width: 300", "height: 200", "x: 400", "y: 300",
          "scaleX: 0.5", "scaleY: 0.5", "rotation: 20", "alpha: 0.5"}},
        {"{type: 'Panel', width: 900, height: 300", {"title: 'Title'"}},
        {"{type: 'Button', width: 900", {"label: 'OK'", "isPrimary: true", "align: 'end'", "enabled: false"}},
        {"{type: 'CheckBox', width: 900", {"label: 'Sound'", "checked: true"}},
        {"{type: 'Slider', width: 900", {"value: 200", "minimum: 50", "maximum: 250", "step: 60"}},
        {"{type: 'Chooser', width: 900", {"selected: 2", "items: ['one', 'two', 'three']"}},
        {"{type: 'Tabs', width: 900", {"selected: 2", "items: ['one', 'two', 'three']"}},
        {"{type: 'IconButton', width: 300, height: 300",
         {"icon: 'red.png'", "label: '120'", "labelColor: '#FF0000'", "isSelected: true", "showsTick: true",
          "isDimmed: true"}},
        {"{type: 'IconGrid', width: 900",
         {"selected: 1", "items: [{label: 'a'}, {label: 'b'}, {label: 'c'}]", "columns: 2",
          "cellHeight: 200"}},
        {"{type: 'List', width: 900, height: 120",
         {"selected: 3", "items: [{label: 'a'}, {label: 'b'}, {label: 'c'}, {label: 'd'}]"}},
        {"{type: 'Table', width: 900",
         {"highlighted: 1", "rows: [['a', 'b'], ['c', 'd']]", "columns: [{title: 'A'}, {width: 300}]",
          "rowHeight: 90"}},
        {"{type: 'TextField', width: 900", {"text: 'abc'", "maxLength: 3"}},
        {"{type: 'TextField', width: 900", {"hint: 'Name'"}},
        {"{type: 'ScrollText', width: 300, height: 100",
         {"text: 'A long text that needs some lines'", "size: 40", "color: '#FF0000'"}},
        {"{type: 'ProgressBar', width: 900, height: 90", {"value: 0.5", "color: '#FF0000'"}},
        {"{type: 'Pin', children: [{type: 'Button', width: 300}]", {"place: 3"}},
        {"{type: 'Backdrop'", {"color: '#FF0000'", "colorEnd: '#00FF00'"}},
        {"{type: 'Prompts', width: 900", {"items: [['back', 'Back']]", "align: 'end'"}},
    };
    for (const auto& [start, members] : cases) {
        const std::string base = std::string(start) + "}";
        // Lists the members as script text without the given one. An empty string leaves out none.
        const auto join = [&members = members](const std::string& missing) {
            std::string text;
            for (const std::string& member : members)
                text += member == missing ? "" : member + ", ";
            return "{" + text + "}";
        };
        // The pictures are compared inside EXPECT_TRUE, so that a failure does not print all 64800
        // pixels.
        const std::vector<u32> expected = draw(base, join(""), describe);
        const std::string set = "names.forEach(function (name) { object[name] = members[name]; });";
        const std::string setAgain = "names.forEach(function (name) { object[name] = object[name]; });";
        // A Chooser, for one, gets its selected: 2 once before its items and once after them. If
        // it checked the number only on assignment, one of the two orders would lose it. Giving a
        // member the value it already has must change nothing either.
        for (const std::string& change : {set, "names.reverse(); " + set, set + setAgain})
            EXPECT_TRUE(draw(base, join(""), "object = root.add(base); " + change) == expected)
                << base << ", " << change;
        // Gives the comparisons above their meaning: a member without any effect would pass them
        // in every order.
        for (const std::string& member : members)
            EXPECT_TRUE(draw(base, join(member), describe) != expected)
                << base << " does not show " << member;
    }
}

// With KZ_PICTURES set to a folder, it saves pictures of all components there.
TEST_F(DisplayTest, ComponentsWork) {
    movie = Movie::Create(services, "UI/Engine/ComponentGallery.gfx");
    ASSERT_TRUE(movie);
    // This handle stays usable while the object is removed and added again further down.
    const Value play = Get("root.Loadout.Play");
    SetFunction(play, "onClick", [&](const auto&) { log->lines.push_back("play"); });
    Advance();
    Click(330, 610); // the button
    Click(200, 310); // a row of the list
    EXPECT_EQ(Get("root.Loadout.Missions.selected"), Value(4));
    Click(530, 352); // a check box
    EXPECT_EQ(Get("root.Settings.Vibration.checked"), Value(true));
    // The slider follows the mouse while the button is down. Only the music may change, and the
    // effects keep their 150 %.
    Send(InputEvent::MouseMove, 763, 184);
    Send(InputEvent::MouseDown, 763, 184);
    Send(InputEvent::MouseMove, 696, 184); // half way
    Send(InputEvent::MouseUp, 696, 184);
    EXPECT_EQ(Get("root.Settings.MusicValue.text"), Value("50 %"));
    EXPECT_EQ(Get("root.Settings.EffectsValue.text"), Value("150 %"));
    Click(700, 412); // the text field
    movie->HandleEvent({InputEvent::Character, 0, 0, 0, 0, U'é'});
    EXPECT_EQ(Get("root.Settings.Name.text"), Value("é"));
    EXPECT_THAT(log->lines, testing::ElementsAre("play"));

    // Keys press the object with the focus, wherever the mouse is.
    Send(InputEvent::MouseMove, 600, 184);
    // The mouse is at the height of the music slider while the focus is on the effects. If the key
    // press used the mouse's position, their value could jump.
    const Value focus[] = {1, Get("root.Settings.Effects")};
    movie->Invoke("setFocus", focus);
    for (const bool isDown : {true, false}) {
        // 4 is the direction for select, sent down and then up.
        const Value select[] = {1, 4, isDown, Get("root")};
        movie->Invoke("navigate", select);
    }
    EXPECT_EQ(Get("root.Settings.EffectsValue.text"), Value("150 %"));

    // A tooltip disappears with its owner, and waiting for one does not stop the owner's animation.
    const u32 children = Get("root.children").GetArraySize();
    // Moves the alpha to 0.5 while the mouse waits over the button, so the tween and the tooltip
    // run at the same time.
    const Value slide[] = {movie->CreateObject(), 1};
    slide[0].SetMember("alpha", 0.5);
    play.Invoke("tween", slide);
    Send(InputEvent::MouseMove, 330, 610);
    Advance(30);
    // The tooltip is a child of the root, so the count shows whether it is there.
    EXPECT_EQ(Get("root.children").GetArraySize(), children + 1);
    Send(InputEvent::MouseMove, 10, 10);
    Advance(60);
    EXPECT_EQ(GetNumber("root.Loadout.Play.alpha"), 0.5);
    Send(InputEvent::MouseMove, 330, 610);
    Advance(30);
    EXPECT_TRUE(play.Invoke("remove"));
    Advance(2);
    EXPECT_EQ(Get("root.children").GetArraySize(), children);
    // Puts the button back and makes it opaque again, as the pictures below show it.
    EXPECT_TRUE(Get("root.Loadout").Invoke("add", {&play, 1}));
    play.SetMember("alpha", 1);

    // Hovers over the button again, so that its tooltip is drawn as well.
    Send(InputEvent::MouseMove, 330, 610);
    for (const u32 height : {720, 1080}) {
        // Multiplies before it divides: 720 * 16 / 9 is 1280, while 16 / 9 alone would be 1.
        movie->SetViewport(height * 16 / 9, height);
        Advance(60);
        const auto list = movie->GetDisplay()->GetNewest();
        // Shapes and texts of the whole gallery must fit into one batch at both sizes.
        EXPECT_EQ(list->batches.size(), 1u);
        if (const char* folder = std::getenv("KZ_PICTURES")) {
            // The inner parentheses make a string first, as a char pointer and a literal cannot be
            // added.
            EXPECT_TRUE(Render(*list, 0xFFC6C0A0)
                            .WritePng(folder + ("/components_" + std::to_string(height) + ".png")));
        }
    }
    EXPECT_EQ(log->errors, "");
}

} // namespace
} // namespace host::movies
