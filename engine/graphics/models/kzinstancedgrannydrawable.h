#pragma once

// Draws many copies of one model, with one draw call for each triangle group and pass. The copies differ only
// in their world matrices, stand in the rest pose and are never culled. They stay until they are cleared, and
// are uploaded again only after a change.

#include "engine/graphics/models/kzgrannydrawable.h"

class KZInstancedGrannyDrawable : public KZGrannyDrawable {
public:
    KZInstancedGrannyDrawable() { mIsInstanced = true; }

    // Call these before the frame's Submit.
    void ClearInstances();
    void AddInstance(const KZMatrix44& worldMatrix);
    u32 GetInstanceCount() const { return static_cast<u32>(mInstances.mMatrices.size()); }

    void CreateModelInstance(bool /*force*/) override {}
    bool Submit() override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    struct Instances {
        KZArray<KZMatrix44> mMatrices;
        u32 mVersion = 0;
    };

    void Upload(KZGraphicsDeviceContext* context, const Instances& instances);

    Instances mInstances;
    KZFrameSides<Instances> mSubmitted;
    KZRef<KZGraphicsBuffer> mInstanceBuffer; // belongs to the render thread, and only grows
    u32 mUploadedVersion = 0;

    KZ_CLASS(KZInstancedGrannyDrawable, KZGrannyDrawable)
};
