#pragma once

// Everything that one movie is made of: its display tree, scripts, time, input and pictures.

#include "host/movies/atlas.h"
#include "host/movies/displayobject.h"
#include "host/movies/movie.h"
#include "host/movies/script.h"

#include <map>
#include <set>

namespace host::movies {

class InputObject;

class Stage {
public:
    explicit Stage(const Services& services);
    ~Stage();

    bool Load(const std::string& url);
    void SetViewport(u32 width, u32 height);
    void Advance(f32 seconds, u32 maxFrames);
    void HandleEvent(const InputEvent& event);

    Machine& GetMachine() { return *mMachine; }
    Fonts& GetFonts() { return *mServices.fonts; }
    Atlas& GetAtlas() { return mAtlas; }
    const std::shared_ptr<Display>& GetDisplay() const { return mDisplay; }
    Matrix GetViewMatrix() const; // from the stage to pixels
    DisplayObject* GetRoot() const { return mRoot; }
    Point GetMouse() const { return mMouse; } // on the stage

    // For display objects and the functions that scripts call.

    // What shows has changed, and perhaps also what lies under the mouse.
    void Changed(bool underMouse) {
        mHasChanged = true;
        mMouseIsStale |= underMouse;
    }
    void Enter(DisplayObject& object); // it is now on the stage
    void Leave(DisplayObject& object);
    void SetFrameHandler(DisplayObject& object, bool hasOne);

    bool Translate(const std::string& text, std::string& translated);
    std::shared_ptr<const Image> GetImage(const std::string& url);

    void RequestLoad(Value clip, const std::string& path, Value done);

    // Moves numbers of an object to new values; a later change of the same number takes over.
    struct Change {
        std::string name;
        f64 from;
        f64 to;
    };
    void StartTween(Value target, std::vector<Change> changes, f32 seconds, Value done);
    void StopTweens(const Value& target);

    void SetFocus(i32 player, DisplayObject* object);
    DisplayObject* GetFocus(i32 player) const;
    // Direction 0 to 3 is up, down, left, right; 4 presses what has the focus.
    bool Navigate(i32 player, u32 direction, bool isPressed, DisplayObject& container);

    // Before it leaves the stage: it and all in it hear that focus, typing and mouse are gone.
    void LetGo(DisplayObject& object);

    void SetTyping(InputObject* input);
    InputObject* GetTyping() const { return mTyping; }

private:
    struct PendingLoad {
        Value clip;
        std::string path;
        Value done;
    };
    struct Tween {
        Value target;
        std::vector<Change> changes;
        f32 elapsed;
        f32 seconds;
        Value done;
        bool isStopped = false;
    };

    enum class LoadResult { Missing, Damaged, Complete };

    LoadResult LoadInto(const Value& clip, const std::string& url);
    bool RunScript(const std::string& url, const Value& self);
    void FinishLoads();
    void AdvanceTweens(f32 seconds);
    void RunFrame();
    void Capture();
    void DropFrameHandler(const DisplayObject& object);

    // Calls a handler of the object, if it has one of that name.
    bool Send(DisplayObject& object, const char* handler, std::span<const Value> arguments = {},
              Value* result = nullptr);
    // Offers an event to the object and what it lies in, until one has a handler. Returns that one.
    DisplayObject* SendUp(DisplayObject* object, const char* handler, std::span<const Value> arguments = {});
    DisplayObject* FindUnderMouse() const;
    void UpdateHover();
    DisplayObject* Press(DisplayObject* object); // with the mouse; gives what took it
    void Select(i32 player, DisplayObject& object, bool isPressed);
    Value GetValue(const DisplayObject& object);
    DisplayObject* Find(const Value& value);

    Services mServices;
    std::string mUrl;
    f32 mWidth = 1280.0f; // as the movie declares it; the root clip has the real size
    f32 mHeight = 720.0f;
    bool mKeepsProportions = false;
    f32 mFrameRate = 60.0f;
    u32 mPixelWidth = 1280;
    u32 mPixelHeight = 720;

    std::vector<PendingLoad> mLoads;
    std::vector<std::shared_ptr<Tween>> mTweens;
    std::set<std::string> mLibraries; // already run
    std::map<std::string, std::weak_ptr<const Image>> mImages;
    f32 mFrameTime = 0.0f;
    bool mIsAdvancing = false;
    bool mHasLeftovers = false; // a movie was taken off: collect what it leaves
    bool mHasChanged = true;

    // Null, or on the stage.
    std::vector<DisplayObject*> mFrameHandlers;
    std::map<i32, DisplayObject*> mFocus;
    DisplayObject* mHovered = nullptr;
    DisplayObject* mPressed = nullptr;
    InputObject* mTyping = nullptr;
    Point mMouse;
    bool mHasMouse = false;
    bool mMouseIsStale = false;

    Atlas mAtlas;
    std::shared_ptr<Display> mDisplay = std::make_shared<Display>();
    DisplayObject* mRoot = nullptr;
    Value mRootValue;
    std::unique_ptr<Machine> mMachine; // last: its end destroys the display objects
};

// Defines what scripts find in the interpreter; see content/UI/README.md.
void DefineScriptFunctions(Stage& stage);

// Pushes a new display object, and adds those that a movie describes to a clip. Within Machine::Run.
DisplayObject& PushObject(Stage& stage, DisplayObject::Type type);
void AddDescribed(duk_context* context, duk_idx_t clip, duk_idx_t description);

} // namespace host::movies
