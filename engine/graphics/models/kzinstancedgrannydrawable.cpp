/*
 * Draws one model at many places. ClearInstances and AddInstance edit mInstances, Submit copies it
 * with the light and the clock into the frame being updated, and SubmitMesh, called from the base
 * class's Submit, queues each group. Drawing later takes these values from the render frame:
 * BeginTechnique applies the light, and Render draws the group. The version number, raised with
 * each edit, spares copies and uploads when nothing has changed.
 */
#include "engine/graphics/models/kzinstancedgrannydrawable.h"

#include "engine/graphics/models/kzmodelrenderdata.h"

void KZInstancedGrannyDrawable::ClearInstances() {
    mInstances.mMatrices.clear();
    ++mInstances.mVersion;
}

void KZInstancedGrannyDrawable::AddInstance(const KZMatrix44& worldMatrix) {
    mInstances.mMatrices.push_back(worldMatrix);
    ++mInstances.mVersion;
}

bool KZInstancedGrannyDrawable::Submit() {
    Frame& frame = mFrames.Update();
    // Comes before the early return, so that no groups from the frame's last use remain, and
    // before the base Submit, which refills the list through SubmitMesh.
    frame.mGroups.clear();
    if (mInstances.mMatrices.empty() || !KZGrannyDrawable::Submit())
        return false;
    // Each frame has its own copy and version, so an edit reaches a frame when its turn comes.
    if (frame.mInstances.mVersion != mInstances.mVersion)
        frame.mInstances = mInstances;
    UpdateShaderConstants();
    frame.mLight = GetLight();
    frame.mClock = mClock;
    return true;
}

void KZInstancedGrannyDrawable::SubmitMesh(KZModelRenderMesh& mesh, const KZMatrix44& /*world*/,
                                           u32 /*segmentMask*/, f32 distance) {
    KZBucketRenderableInfo info;
    info.mDrawable = this;
    info.mEffect = mRenderData->mEffect;
    KZArray<KZGrannyMeshRenderData*>& groups = mFrames.Update().mGroups;
    for (KZGrannyMeshRenderData& group : mesh.mGroups) {
        // The position that the push below fills, by which BeginTechnique and Render find the
        // group again. Meshes with 2 and 3 groups get 0 to 1 and 2 to 4.
        info.mUserValue = static_cast<u32>(groups.size());
        groups.push_back(&group);
        group.Submit(info, IsGlass(), distance);
    }
}

u32 KZInstancedGrannyDrawable::BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/,
                                              KZBucketRenderable* item) {
    const Frame& frame = mFrames.Render();
    if (item->mUserValue < frame.mGroups.size())
        frame.mGroups[item->mUserValue]->ApplyLight(context, item->GetEffect(), frame.mLight);
    return item->GetEffect()->BeginTechnique(context, static_cast<i32>(item->mSortKey));
}

void KZInstancedGrannyDrawable::Upload(KZGraphicsDeviceContext* context, const Instances& instances) {
    // Groups of one frame share the instances, so only the first of them needs to upload.
    if (std::exchange(mUploadedVersion, instances.mVersion) == instances.mVersion)
        return;
    const auto byteCount = static_cast<u32>(instances.mMatrices.size() * sizeof(KZMatrix44));
    // The buffer only grows: after 100 instances, 40 fit into the same one.
    if (!mInstanceBuffer || mInstanceBuffer->GetByteSize() < byteCount) {
        mInstanceBuffer = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
        mInstanceBuffer->Initialize(KZGraphicsBufferKind::Vertex, byteCount, sizeof(KZMatrix44), nullptr,
                                    "GrannyInstanceVB");
    }
    mInstanceBuffer->Fill(context, instances.mMatrices.data(), byteCount);
}

void KZInstancedGrannyDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/,
                                       u32 passCount, KZBucketRenderable* item) {
    const Frame& frame = mFrames.Render();
    if (item->mUserValue >= frame.mGroups.size()) // a later Submit of the same frame found nothing to draw
        return;
    KZGrannyMeshRenderData& group = *frame.mGroups[item->mUserValue];
    KZEffect* effect = item->GetEffect();
    group.Bind(context, effect);
    if (group.IsSkinned()) { // no vertex layout has both bones and instances
        KZArray<KZMatrix44> bones;
        for (const KZMatrix44& world : frame.mInstances.mMatrices) {
            // All bones get the instance's matrix, so the instance appears in the rest pose, at
            // the cost of a separate draw.
            bones.assign(cMaxMeshBones, world);
            group.Draw(context, effect, passCount, frame.mClock, bones);
        }
        return;
    }
    Upload(context, frame.mInstances);
    context->SetVertexBuffer(mInstanceBuffer, 1);
    group.Draw(context, effect, passCount, frame.mClock, {},
               static_cast<u32>(frame.mInstances.mMatrices.size()));
    context->SetVertexBuffer(nullptr, 1);
}
