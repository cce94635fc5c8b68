#pragma once

// Two triangles over the whole target, for everything that works on pictures: vertices "PosUV", the texture's
// upper left corner at the target's. On the render thread.

#include "engine/graphics/effectsframework/kzeffect.h"
#include "engine/graphics/kzsimplemesh.h"

class KZFullScreenQuad {
public:
    void Initialize();
    void Release() { mMesh.Release(); }

    // Begins the technique, draws with each of its passes and ends it.
    void Draw(KZGraphicsDeviceContext* context, KZEffect* effect, i32 technique) const;
    void Draw(KZGraphicsDeviceContext* context, KZEffect* effect, const char* technique) const {
        Draw(context, effect, effect->FindTechnique(technique, true));
    }
    // Within a technique that the caller has begun.
    void DrawPasses(KZGraphicsDeviceContext* context, KZEffect* effect, u32 passCount) const;

private:
    KZSimpleMesh mMesh;
};
