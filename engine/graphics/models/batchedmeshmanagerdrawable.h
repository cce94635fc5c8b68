#pragma once

// Two classes for drawing copies of a model from merged buffers. The class registry can create them, but nothing
// fills them and they never reach a render pass: KZInstancedGrannyDrawable does their work.

#include "engine/graphics/kzmeshbase.h"
#include "engine/graphics/models/kzgrannydrawablebase.h"

class BatchedMesh : public KZMeshBase {
    KZ_CLASS(BatchedMesh, KZMeshBase)
};

class BatchedMeshManagerDrawable : public KZGrannyDrawableBase {
public:
    bool Submit() override { return false; }
    u32 BeginTechnique(KZGraphicsDeviceContext*, KZRenderPass*, KZBucketRenderable*) override { return 1; }

    KZ_CLASS(BatchedMeshManagerDrawable, KZGrannyDrawableBase)
};
