#pragma once

// Plays a movie: a tree of display objects, described in JSON, that scripts move and the program talks to.
//
// One movie holds all screens: its script loads further movies into clips. A movie belongs to one thread
// (only GetDisplay's result may be used by another). Scripts cannot harm the program: one that fails or never
// ends is broken off and the log says where, while everything else goes on.
//
// content/UI/README.md tells how movies and their scripts are written.

#include "host/movies/geometry.h"
#include "host/movies/services.h"
#include "host/movies/value.h"

namespace host::movies {

class Stage;

// Positions are pixels of the viewport.
struct InputEvent {
    enum Type : u8 {
        MouseMove = 1,
        MouseDown = 2,
        MouseUp = 3,
        MouseWheel = 4,
        KeyDown = 5,
        KeyUp = 6,
        Character = 29
    };

    Type type;
    f32 x = 0.0f;
    f32 y = 0.0f;
    f32 wheelDelta = 0.0f;
    u32 keyCode = 0;            // a virtual-key code
    u32 character = 0;          // a UTF-16 unit, which may be half of a surrogate pair
    bool isMouseHidden = false; // then the mouse has no place, and is over nothing
};

class Movie {
public:
    // Logs the reason and returns null if the file is missing or damaged. A failing script leaves the movie
    // usable.
    static std::unique_ptr<Movie> Create(const Services& services, const std::string& url);
    ~Movie();

    // The stage is stretched to fill the viewport. If the movie keeps its proportions, the stage grows wider
    // or taller instead, and the root clip receives onResize. The last argument is the width of a shown pixel divided by
    // its height.
    void SetViewport(u32 width, u32 height, f32 pixelShape = 1.0f);

    // Finishes the loads that scripts asked for earlier, lets time pass, and publishes a new draw list if
    // anything looks different. Scripts see whole frames, at most `maxFrames` in one call.
    void Advance(f32 seconds, u32 maxFrames = 4);
    void HandleEvent(const InputEvent& event);
    std::shared_ptr<Display> GetDisplay() const;

    // Names may be paths: "root" is the movie's own clip, "root.Panel.Title" something in it.
    bool GetVariable(const char* path, Value* result) const;
    bool Invoke(const char* path, std::span<const Value> arguments = {}, Value* result = nullptr) const;

    Value CreateObject();
    Value CreateArray();
    Value CreateFunction(std::shared_ptr<FunctionHandler> handler);

    Point TranslateToScreen(Point stagePoint) const;

    // Frees the objects that scripts can no longer reach now, rather than in a later frame.
    void CollectGarbage();

private:
    explicit Movie(std::unique_ptr<Stage> stage);

    std::unique_ptr<Stage> mStage;
};

} // namespace host::movies
