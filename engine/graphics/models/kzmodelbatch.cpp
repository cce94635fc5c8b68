#include "engine/graphics/models/kzmodelbatch.h"

#include "engine/graphics/models/kzmodelrenderdata.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"
#include "engine/threads/kzframeclock.h"

std::span<KZMatrix44> KZModelBatch::AddCopy(const Copy& copy, f32 distance, KZGrannyDrawableBase* drawable) {
    Frame& frame = mFrames.Update();
    if (const u32 number = gFrameCounter.load(std::memory_order_relaxed); frame.mNumber != number) {
        frame.mNumber = number;
        frame.mHasSolidCopies = false;
        frame.mCopies.clear();
        frame.mItems.clear();
        drawable->UpdateShaderConstants();
        frame.mLight = drawable->GetLight();
    }
    if (copy.mIsGlass || !std::exchange(frame.mHasSolidCopies, true))
        AddItems(frame, copy, distance);

    const std::size_t count = mpMesh->mBones.size(), first = frame.mCopies.size() * count;
    frame.mCopies.push_back(copy);
    if (frame.mMatrices.size() < first + count)
        frame.mMatrices.resize(first + count);
    return {&frame.mMatrices[first], count};
}

void KZModelBatch::AddItems(Frame& frame, const Copy& copy, f32 distance) {
    KZBucketRenderableInfo info;
    info.mDrawable = this;
    info.mEffect = mpEffect;
    for (u32 group = 0; group < mpMesh->mGroups.size(); ++group) {
        info.mUserValue = static_cast<u32>(frame.mItems.size());
        frame.mItems.push_back({group, static_cast<u32>(frame.mCopies.size()), copy.mIsGlass});
        mpMesh->mGroups[group].Submit(info, copy.mIsGlass, distance);
    }
}

u32 KZModelBatch::BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/,
                                 KZBucketRenderable* item) {
    const Frame& frame = mFrames.Render();
    mpMesh->mGroups[frame.mItems[item->mUserValue].mGroup].ApplyLight(context, mpEffect, frame.mLight);
    return mpEffect->BeginTechnique(context, static_cast<i32>(item->mSortKey));
}

void KZModelBatch::Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                          KZBucketRenderable* renderable) {
    constexpr u32 cFirstShadowBit = 16;
    const u32 bit = renderable->mSegment + (pass->GetId() == KZPass::ObjectShadows ? cFirstShadowBit : 0);
    const Frame& frame = mFrames.Render();
    const Item& item = frame.mItems[renderable->mUserValue];
    KZGrannyMeshRenderData& group = mpMesh->mGroups[item.mGroup];
    group.Bind(context, mpEffect);
    const std::size_t count = mpMesh->mBones.size();
    for (std::size_t i = item.mFirstCopy; i < (item.mIsGlass ? item.mFirstCopy + 1 : frame.mCopies.size());
         ++i) {
        const Copy& copy = frame.mCopies[i];
        if (copy.mIsGlass == item.mIsGlass && (copy.mSegmentMask >> bit & 1))
            group.Draw(context, mpEffect, passCount, copy.mClock, {&frame.mMatrices[i * count], count});
    }
}
