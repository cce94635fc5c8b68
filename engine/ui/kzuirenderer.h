#pragma once

// Draws a movie over the back buffer, with one draw for each batch. It is created in the Update job and used on the
// render thread. It touches the device only when it first draws.

#include "engine/graphics/device/kzgraphicsbuffer.h"
#include "engine/graphics/device/kztexture.h"
#include "host/movies/drawlist.h"

class KZEffect;

class KZUIRenderer {
public:
    explicit KZUIRenderer(std::shared_ptr<host::movies::Display> display) : mDisplay(std::move(display)) {}

    // Takes the movie's newest draw list for the next Render. Returns whether it hides everything behind it.
    bool TakeNewest();
    void Render(KZGraphicsDeviceContext* context, KZEffect* effect);
    // The next Render creates the objects again.
    void ReleaseDeviceObjects();

    KZ_MEMORY(UI);

private:
    // The device's copy of an image whose pixels belong to the movie player.
    struct Copy {
        std::weak_ptr<const host::movies::Image> mImage;
        KZRef<KZTexture> mTexture;
        KZArray<u32> mPixels;
        u32 mVersion = 0;
    };

    bool Upload(KZGraphicsDeviceContext* context, const host::movies::DrawList& list);
    KZRef<KZTexture> GetTexture(const std::shared_ptr<const host::movies::Image>& image);

    std::shared_ptr<host::movies::Display> mDisplay;
    std::shared_ptr<const host::movies::DrawList> mList;
    KZRef<KZGraphicsBuffer> mVertices;
    KZRef<KZGraphicsBuffer> mIndices;
    u64 mUploadedList = 0;
    KZArray<Copy> mCopies;
};
