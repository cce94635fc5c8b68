#pragma once

#include "engine/graphics/kzpostprocess.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"

// Works on the picture that an earlier pass has left. With a parent it draws over the parent's picture; else
// it makes a new one, which is a plain copy when its step declines.
class KZRenderPassPostProcess : public KZRenderPass {
public:
    KZRenderPassPostProcess(KZPass id, std::unique_ptr<KZPostProcess> postProcess, const KZRenderPass* source)
        : KZRenderPass(id), mPostProcess(std::move(postProcess)), mpSource(source) {}

    void CreateRenderTargets(KZRenderContext* renderContext) override;
    // The pass that reads this one's picture. While it would only copy that to the whole back buffer, this pass draws
    // there itself.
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
