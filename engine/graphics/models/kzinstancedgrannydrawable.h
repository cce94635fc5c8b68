#pragma once

// Draws many copies of one model, with one draw call for each triangle group and pass. The copies differ only
// in their world matrices, stand in the rest pose and are never culled. They stay until they are cleared, and
// are uploaded again only after a change.

#include "engine/graphics/device/kzgraphicsbuffer.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/threads/kzframesides.h"

class KZInstancedGrannyDrawable : public KZGrannyDrawable {
public:
    KZInstancedGrannyDrawable() { mIsInstanced = true; }

    // Call these first, and then Submit once in the frame.
    void ClearInstances();
    void AddInstance(const KZMatrix44& worldMatrix);
    u32 GetInstanceCount() const { return static_cast<u32>(mInstances.mMatrices.size()); }

    void CreateModelInstance(bool /*force*/) override {}
    bool Submit() override;
    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

protected:
    void SubmitMesh(KZModelRenderMesh& mesh, const KZMatrix44& world, u32 segmentMask, f32 distance) override;

private:
    struct Instances {
        KZArray<KZMatrix44> mMatrices;
        u32 mVersion = 0;
    };
    struct Frame {
        Instances mInstances;
        KZArray<KZGrannyMeshRenderData*> mGroups;
        f32 mClock = 0.0f;
        KZModelLight mLight;
    };

    void Upload(KZGraphicsDeviceContext* context, const Instances& instances);

    Instances mInstances;
    KZFrameSides<Frame> mFrames;
    KZRef<KZGraphicsBuffer> mInstanceBuffer; // belongs to the render thread, and only grows
    u32 mUploadedVersion = 0;

    KZ_CLASS(KZInstancedGrannyDrawable, KZGrannyDrawable)
};
