#pragma once

// All copies of one mesh that one thread submits in a frame. The first copy puts the batch into the render passes,
// and the others only append their matrices, so threads take no lock and textures are bound once for all of them.

#include "engine/graphics/models/kzgrannydrawablebase.h"
#include "engine/threads/kzframesides.h"

#include <span>

struct KZModelRenderMesh;

class KZModelBatch : public KZDrawable {
public:
    struct Copy {
        u32 mSegmentMask;
        f32 mClock;
        bool mIsGlass;
    };

    KZModelBatch(KZModelRenderMesh* mesh, KZEffect* effect) : mpMesh(mesh), mpEffect(effect) {}

    // Returns space for the copy's matrices, one for each bone of the mesh. The distance is used to sort
    // glass, and the drawable supplies the light.
    std::span<KZMatrix44> AddCopy(const Copy& copy, f32 distance, KZGrannyDrawableBase* drawable);

    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    // What one item of a render pass draws.
    struct Item {
        u32 mGroup;
        u32 mFirstCopy;
        // Glass is sorted and drawn one copy at a time. A solid item draws all later solid copies too.
        bool mIsGlass;
    };
    struct alignas(64) Frame {
        u32 mNumber = ~0u;
        bool mHasSolidCopies = false;
        KZArray<Copy> mCopies;
        KZArray<KZMatrix44> mMatrices; // never shrinks
        KZArray<Item> mItems;
        KZModelLight mLight;
    };

    void AddItems(Frame& frame, const Copy& copy, f32 distance);

    KZModelRenderMesh* const mpMesh;
    KZEffect* const mpEffect;
    KZFrameSides<Frame> mFrames;
};
