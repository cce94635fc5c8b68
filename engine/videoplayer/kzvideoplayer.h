#pragma once

// Plays a video from the folder "media" over the whole window. The renderer's pass for video players draws
// it. That pass exists only if the option `wmvname` is given.

#include "engine/core/kzruntimehandle.h"
#include "engine/utilities/kzsafeptr.h"
#include "engine/utilities/kzstring.h"

#include <atomic>
#include <mutex>

class KZGraphicsDeviceContext;

class KZVideoPlayer : public KZSafePtrType {
public:
    // Stops the current video and plays "media/NAME.wmvbin". When it ends or is stopped, the handle receives
    // VideoCompletion with the name in the next Update. This is thread-safe.
    void StartVideo(const KZString& name, bool loop, RuntimeHandle notifyHandle);
    bool IsPlaying() const { return mIsPlaying; }

    // Called on the render thread once a frame. A player that is playing submits itself to the graphics manager.
    virtual void SubmitForRender();
    // Called on the render thread for each submission. It updates the texture and draws it.
    virtual void Render(KZGraphicsDeviceContext* context) = 0;
    virtual void Play() = 0;
    virtual void Stop() { Finish(); }
    virtual void Finish();

protected:
    std::recursive_mutex mLock; // the game starts and stops videos while the render thread draws
    std::atomic<bool> mIsPlaying = false;
    RuntimeHandle mNotifyHandle = cNoHandle;
    KZString mVideoName;
    bool mLoop = false;
};

inline KZVideoPlayer* gpVideoPlayer = nullptr;
