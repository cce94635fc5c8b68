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
    if (mInstances.mMatrices.empty() || !KZGrannyDrawable::Submit())
        return false;
    if (Instances& submitted = mSubmitted.Update(); submitted.mVersion != mInstances.mVersion)
        submitted = mInstances;
    return true;
}

void KZInstancedGrannyDrawable::Upload(KZGraphicsDeviceContext* context, const Instances& instances) {
    if (std::exchange(mUploadedVersion, instances.mVersion) == instances.mVersion)
        return;
    const auto byteCount = static_cast<u32>(instances.mMatrices.size() * sizeof(KZMatrix44));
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
    const Draw& draw = frame.mDraws[item->mUserValue];
    const Instances& instances = mSubmitted.Render();
    if (draw.mpGroup->IsSkinned()) { // no vertex layout has both bones and instances
        KZArray<KZMatrix44> bones;
        for (const KZMatrix44& world : instances.mMatrices) {
            bones.assign(draw.mMatrixCount, world);
            draw.mpGroup->Draw(context, item->GetEffect(), passCount, frame.mClock, bones);
        }
        return;
    }
    Upload(context, instances);
    context->SetVertexBuffer(mInstanceBuffer, 1);
    draw.mpGroup->Draw(context, item->GetEffect(), passCount, frame.mClock, {},
                       static_cast<u32>(instances.mMatrices.size()));
    context->SetVertexBuffer(nullptr, 1);
}
