#pragma once

// Controls the appearance and confinement of the mouse cursor over the window. Use it on the main thread.
// Setting an unchanged value is cheap. Without a display, it does nothing.

#include "host/types.h"

#include <atomic>
#include <memory>
#include <vector>

struct SDL_Cursor;
struct SDL_Window;

namespace host::window {

struct Rect {
    i32 mLeft = 0, mTop = 0, mRight = 0, mBottom = 0;
};

// A square RGBA image with the top row first. The hot spot is at its centre. Large windows show it larger.
struct CursorImage {
    i32 mSize = 0;
    std::vector<u8> mPixels;
};

enum class CursorShape { Arrow, Starting, Waiting };

class Cursor {
public:
    void SetWindow(SDL_Window* window) { mWindow = window; }

    // If an image is given, it replaces the shape.
    void SetLook(CursorShape shape, std::shared_ptr<const CursorImage> image);
    void Show(bool isShown);

    // Hides the cursor and keeps it in the middle of the window, so that only its motion is reported.
    void Capture(bool isCaptured);
    bool IsCaptured() const { return mIsCaptured; } // thread-safe

    // These confine the cursor to the window, or to a part of it that is given in desktop coordinates.
    void ClipToWindow();
    void ClipToRect(const Rect& rect);
    void Unclip();
    // Moves the cursor to a pixel of the window.
    void MoveTo(i32 x, i32 y);

private:
    SDL_Window* mWindow = nullptr;
    SDL_Cursor* mCursor = nullptr; // freed when SDL's video subsystem shuts down
    CursorShape mShape = CursorShape::Arrow;
    std::shared_ptr<const CursorImage> mImage;
    i32 mImageSize = 0; // as shown
    std::atomic<bool> mIsCaptured = false;
    bool mIsClipped = false;
};

} // namespace host::window
