#pragma once

// The mouse cursor over the window: how it looks and where it may go. Main thread; what stays as it is costs
// next to nothing. Without a display nothing happens.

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

// A square picture, rows from the top, 4 bytes a pixel: red, green, blue, alpha. Its middle points.
struct CursorImage {
    i32 mSize = 0;
    std::vector<u8> mPixels;
};

enum class CursorShape { Arrow, Starting, Waiting };

class Cursor {
public:
    void SetWindow(SDL_Window* window) { mWindow = window; }

    // The image, if there is one, stands in place of the shape.
    void SetLook(CursorShape shape, std::shared_ptr<const CursorImage> image);
    void Show(bool isShown);

    // Keeps the cursor unseen in the middle of the window. Only its motion is heard.
    void Capture(bool isCaptured);
    bool IsCaptured() const { return mIsCaptured; } // from any thread

    // Keeps it within the window, or within a part of the window that is given as a place on the desktop.
    void ClipToWindow();
    void ClipToRect(const Rect& rect);
    void Unclip();
    // To a pixel of the window.
    void MoveTo(i32 x, i32 y);

private:
    SDL_Window* mWindow = nullptr;
    SDL_Cursor* mCursor = nullptr; // dies with SDL's video
    CursorShape mShape = CursorShape::Arrow;
    std::shared_ptr<const CursorImage> mImage;
    std::atomic<bool> mIsCaptured = false;
    bool mIsClipped = false;
};

} // namespace host::window
