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
    if (mIsPlaying.exchange(false) && mNotifyHandle != cNoHandle) // the delay runs no handler under the lock
        KZPostDelayed<MessageType::VideoCompletion>(cNextUpdate, mNotifyHandle, mNotifyHandle, mVideoName);
}
