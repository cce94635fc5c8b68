#pragma once

#include "engine/graphics/kzpostprocess.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"

// Post-processes the image of an earlier pass. With a parent, it draws over the parent's image. Otherwise it
// produces a new image, which is a plain copy if its step draws nothing.
class KZRenderPassPostProcess : public KZRenderPass {
public:
    KZRenderPassPostProcess(KZPass id, std::unique_ptr<KZPostProcess> postProcess, const KZRenderPass* source)
        : KZRenderPass(id), mPostProcess(std::move(postProcess)), mpSource(source) {}

    void CreateRenderTargets(KZRenderContext* renderContext) override;
    // Sets the pass that reads this one's image. While that pass would only copy the image to the whole back
    // buffer, this pass draws there directly.
    void SetReader(const KZRenderPassPostProcess* reader) { mpReader = reader; }

protected:
    void BeginRender(KZGraphicsDeviceContext* context) override;
    u32 RenderBuckets(KZGraphicsDeviceContext* context) override;

private:
    const std::unique_ptr<KZPostProcess> mPostProcess;
    const KZRenderPass* const mpSource;
    const KZRenderPassPostProcess* mpReader = nullptr;

    KZ_CLASS(KZRenderPassPostProcess, KZRenderPass)
};
