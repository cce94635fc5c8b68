#include "engine/graphics/renderpasses/kzrenderpassvideoplayers.h"

#include "engine/videoplayer/kzvideoplayer.h"

void KZRenderPassVideoPlayers::AddVideoPlayer(KZVideoPlayer* player) {
    KZScopedLock lock(mLock);
    mPlayers.Update().push_back(player);
}

void KZRenderPassVideoPlayers::ResetBuckets() {
    KZRenderPass::ResetBuckets();
    mPlayers.Render().clear();
}

u32 KZRenderPassVideoPlayers::RenderBuckets(KZGraphicsDeviceContext* context) {
    if (gpVideoPlayer)
        gpVideoPlayer->SubmitForRender();
    for (const KZSafePtr<KZVideoPlayer>& player : mPlayers.Render())
        if (player)
            player->Render(context);
    return 0;
}
