#pragma once

// The video player over host/video. A thread decodes a little ahead of the clock, and the render thread shows the
// picture that is due. The clock starts when the film is first drawn. A film that cannot be played finishes at once.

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
