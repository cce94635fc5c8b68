#pragma once

// Plays a movie. The renderer's pass for video players shows it, which is there when the option wmvname is
// given.

#include "engine/utilities/kzsafeptr.h"

class KZGraphicsDeviceContext;

class KZVideoPlayer : public KZSafePtrType {
public:
    // Asked of the global player once a frame, on the render thread. One that plays hands itself to
    // KZGraphicsManager::SubmitVideoPlayer.
    virtual void SubmitForRender() = 0;
    // On the render thread, once for every time submitted: brings the texture up to date and draws it with
    // KZGraphicsManager::DrawFullScreenQuad.
    virtual void Render(KZGraphicsDeviceContext* context) = 0;
};
