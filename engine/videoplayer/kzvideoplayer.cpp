#include "engine/videoplayer/kzvideoplayer.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/messages/kzpost.h"

void KZVideoPlayer::StartVideo(const KZString& name, bool loop, RuntimeHandle notifyHandle) {
    const std::lock_guard lock(mLock);
    Stop();
    mNotifyHandle = notifyHandle;
    mVideoName = name;
    mLoop = loop;
    Play();
}

void KZVideoPlayer::SubmitForRender() {
    if (mIsPlaying)
        gpGraphicsManager->SubmitVideoPlayer(this);
}

void KZVideoPlayer::Finish() {
    const std::lock_guard lock(mLock);
    // The message is delayed so that no handler runs while the lock is held.
    if (mIsPlaying.exchange(false) && mNotifyHandle != cNoHandle)
        KZPostDelayed<MessageType::VideoCompletion>(cNextUpdate, mNotifyHandle, mNotifyHandle, mVideoName);
}
