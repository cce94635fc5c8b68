#pragma once

// The video player that uses host/video. A thread decodes slightly ahead of the clock, and the render thread
// shows the frame that is due. The clock starts when the video is first drawn. A video that cannot be played
// finishes at once.

#include "engine/graphics/device/kztexture.h"
#include "engine/videoplayer/kzvideoplayer.h"

#include <memory>

class KZVideoPlayerDirectShow : public KZVideoPlayer {
public:
    KZVideoPlayerDirectShow();
    ~KZVideoPlayerDirectShow() override;

    void Render(KZGraphicsDeviceContext* context) override;
    void Play() override;
    void Finish() override;

    KZ_MEMORY(KZVideoPlayer);

private:
    class Playback;

    std::unique_ptr<Playback> mPlayback;
};
