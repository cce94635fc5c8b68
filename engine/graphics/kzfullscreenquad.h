#pragma once

// Two triangles that cover the whole target, for image-processing passes. The vertex layout is "PosUV", and
// the texture's top left corner maps to the target's. Use it on the render thread.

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
    // Draws the passes of a technique that the caller has already begun.
    void DrawPasses(KZGraphicsDeviceContext* context, KZEffect* effect, u32 passCount) const;

private:
    KZSimpleMesh mMesh;
};
