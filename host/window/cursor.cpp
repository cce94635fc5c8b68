#include "host/window/cursor.h"

#include <SDL2/SDL.h>

#include <utility>

namespace host::window {
namespace {

SDL_Cursor* Create(CursorShape shape) {
    switch (shape) {
        case CursorShape::Starting:
            return SDL_CreateSystemCursor(SDL_SYSTEM_CURSOR_WAITARROW);
        case CursorShape::Waiting:
            return SDL_CreateSystemCursor(SDL_SYSTEM_CURSOR_WAIT);
        default:
            return SDL_CreateSystemCursor(SDL_SYSTEM_CURSOR_ARROW);
    }
}

SDL_Cursor* Create(const CursorImage& image) {
    const i32 size = image.mSize;
    SDL_Surface* surface = SDL_CreateRGBSurfaceWithFormatFrom(const_cast<u8*>(image.mPixels.data()), size,
                                                              size, 32, size * 4, SDL_PIXELFORMAT_RGBA32);
    SDL_Cursor* cursor = surface ? SDL_CreateColorCursor(surface, size / 2, size / 2) : nullptr;
    SDL_FreeSurface(surface);
    return cursor;
}

} // namespace

void Cursor::SetLook(CursorShape shape, std::shared_ptr<const CursorImage> image) {
    if (!mWindow || (mCursor && mShape == shape && mImage == image))
        return;
    mShape = shape;
    mImage = std::move(image);
    SDL_Cursor* cursor = mImage ? Create(*mImage) : nullptr;
    if (!cursor)
        cursor = Create(shape);
    SDL_SetCursor(cursor);
    if (SDL_Cursor* before = std::exchange(mCursor, cursor))
        SDL_FreeCursor(before);
}

void Cursor::Show(bool isShown) {
    if (mWindow)
        SDL_ShowCursor(isShown ? SDL_ENABLE : SDL_DISABLE);
}

void Cursor::Capture(bool isCaptured) {
    if (!mWindow || mIsCaptured == isCaptured)
        return;
    mIsCaptured = isCaptured;
    // The cursor reappears where SDL believes it to be. Moving it before the capture ends keeps the move from
    // counting as motion.
    if (!isCaptured) {
        i32 width = 0, height = 0;
        SDL_GetWindowSize(mWindow, &width, &height);
        SDL_WarpMouseInWindow(mWindow, width / 2, height / 2);
    }
    SDL_SetRelativeMouseMode(isCaptured ? SDL_TRUE : SDL_FALSE);
}

void Cursor::ClipToWindow() {
    Unclip();
    if (!mWindow)
        return;
    SDL_SetWindowMouseGrab(mWindow, SDL_TRUE);
    mIsClipped = true;
}

void Cursor::ClipToRect(const Rect& rect) {
    Unclip();
    if (!mWindow)
        return;
    i32 windowX = 0, windowY = 0, x = 0, y = 0;
    SDL_GetWindowPosition(mWindow, &windowX, &windowY);
    SDL_GetGlobalMouseState(&x, &y);
    const SDL_Rect inWindow = {rect.mLeft - windowX, rect.mTop - windowY, rect.mRight - rect.mLeft,
                               rect.mBottom - rect.mTop};
    if (SDL_RectEmpty(&inWindow))
        return;
    // SDL keeps the cursor inside the rectangle, but does not move it there.
    const SDL_Point cursor = {x - windowX, y - windowY};
    if (!SDL_PointInRect(&cursor, &inWindow))
        SDL_WarpMouseInWindow(mWindow, inWindow.x + inWindow.w / 2, inWindow.y + inWindow.h / 2);
    SDL_SetWindowMouseRect(mWindow, &inWindow);
    mIsClipped = true;
}

void Cursor::MoveTo(i32 x, i32 y) {
    if (!mWindow || mIsCaptured)
        return;
    // On X11, SDL does not move a cursor that is confined to a rectangle.
    const SDL_Rect* confinement = SDL_GetWindowMouseRect(mWindow);
    const SDL_Rect rectangle = confinement ? *confinement : SDL_Rect{};
    SDL_SetWindowMouseRect(mWindow, nullptr);
    SDL_WarpMouseInWindow(mWindow, x, y);
    if (confinement)
        SDL_SetWindowMouseRect(mWindow, &rectangle);
}

void Cursor::Unclip() {
    if (!std::exchange(mIsClipped, false))
        return;
    SDL_SetWindowMouseGrab(mWindow, SDL_FALSE);
    SDL_SetWindowMouseRect(mWindow, nullptr);
}

} // namespace host::window
