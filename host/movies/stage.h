#pragma once

// The whole state of one movie: its display tree, scripts, time, input and images.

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
    void SetViewport(u32 width, u32 height, f32 pixelShape);
    void Advance(f32 seconds, u32 maxFrames);
    void HandleEvent(const InputEvent& event);

    Machine& GetMachine() { return *mMachine; }
    Fonts& GetFonts() { return *mServices.fonts; }
    Atlas& GetAtlas() { return mAtlas; }
    const std::shared_ptr<Display>& GetDisplay() const { return mDisplay; }
    Matrix GetViewMatrix() const; // from the stage to pixels
    DisplayObject* GetRoot() const { return mRoot; }
    Point GetMouse() const { return mMouse; } // in stage coordinates

    // The rest is for display objects and for the functions that scripts call.

    // Notes a visible change. `underMouse` says that the object under the mouse may have changed too.
    void Changed(bool underMouse) {
        mHasChanged = true;
        mMouseIsStale |= underMouse;
    }
    void Enter(DisplayObject& object); // called when the object has been added to the stage
    void Leave(DisplayObject& object);
    void SetFrameHandler(DisplayObject& object, bool hasOne);

    bool Translate(const std::string& text, std::string& translated);
    std::shared_ptr<const Image> GetImage(const std::string& url);

    void RequestLoad(Value clip, const std::string& path, Value done);

    // A tween animates an object's numeric members to new values. A later change of the same member replaces
    // an earlier one.
    struct Change {
        std::string name;
        f64 from;
        f64 to;
    };
    void StartTween(Value target, std::vector<Change> changes, f32 seconds, Value done);
    void StopTweens(const Value& target);

    void SetFocus(i32 player, DisplayObject* object);
    DisplayObject* GetFocus(i32 player) const;
    // Directions 0 to 3 are up, down, left and right. Direction 4 presses the focused object.
    bool Navigate(i32 player, u32 direction, bool isPressed, DisplayObject& container);

    // Call this before an object leaves the stage. It tells the object and its descendants that they have
    // lost the focus, text entry and the mouse.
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
    // Bubbles an event up from the object through its ancestors until one has a handler, and returns that
    // one.
    DisplayObject* SendUp(DisplayObject* object, const char* handler, std::span<const Value> arguments = {});
    DisplayObject* FindUnderMouse() const;
    void UpdateHover();
    DisplayObject* Press(DisplayObject* object); // returns the object that took the mouse press
    void Select(i32 player, DisplayObject& object, bool isPressed);
    Value GetValue(const DisplayObject& object);
    DisplayObject* Find(const Value& value);

    Services mServices;
    std::string mUrl;
    f32 mWidth = 1280.0f; // as the movie declares it; the root clip has the real size
    f32 mHeight = 720.0f;
    bool mKeepsProportions = false;
    f32 mFrameRate = 60.0f;
    f32 mPixelShape = 1.0f; // the width of a pixel divided by its height
    u32 mPixelWidth = 1280;
    u32 mPixelHeight = 720;

    std::vector<PendingLoad> mLoads;
    std::vector<std::shared_ptr<Tween>> mTweens;
    std::set<std::string> mLibraries; // the libraries that have already been run
    std::map<std::string, std::weak_ptr<const Image>> mImages;
    f32 mFrameTime = 0.0f;
    bool mIsAdvancing = false;
    bool mHasLeftovers = false; // a movie was removed, so garbage should be collected
    bool mHasChanged = true;

    // These pointers are either null or refer to objects on the stage.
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
    std::unique_ptr<Machine> mMachine; // declared last, because destroying it destroys the display objects
};

// Defines the scripts' environment in the interpreter. content/UI/README.md describes it.
void DefineScriptFunctions(Stage& stage);

// PushObject pushes a new display object. AddDescribed adds the objects that a movie describes to a clip.
// Call both inside Machine::Run.
DisplayObject& PushObject(Stage& stage, DisplayObject::Type type);
void AddDescribed(duk_context* context, duk_idx_t clip, duk_idx_t description);

} // namespace host::movies
