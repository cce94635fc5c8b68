#pragma once

// Places the camera in a scene, and finds the pixels that show a position in the world.

#include "engine/graphics/kzgamecamera.h"
#include "tests/game/graphics/picture.h"

// Pairs of a name and the program's options.
constexpr std::pair<const char*, const char*> cRenderModes[] = {
    {"shading", "-shadows 2"},
    {"lighting", "-deferredlighting -gfx_quality 0"},
    {"forward", "-forwardshading -shadows 2"},
};

inline Picture::Color SeeThrough(const KZMatrix44& viewProjection, const Picture& picture,
                                 const KZVector3& place) {
    const KZVector3 screen = viewProjection.TransformCoord(place);
    return picture.GetColor(KZClamp(0.5f + screen.x / 2, 0.01f, 0.99f),
                            KZClamp(0.5f - screen.y / 2, 0.01f, 0.99f));
}

class View {
public:
    View(const KZVector3& eye, const KZVector3& target) {
        mPlacement.SetLookDirection((target - eye).GetNormalized(), KZVector3::cUnitZ);
        mPlacement.SetTranslation(eye);
    }

    // Call it from SceneOptions::prepare. The camera needs a few frames to adapt to the window.
    bool Prepare(KZGameCamera* camera) {
        camera->GetWorldPlacement().SetFromMatrix(mPlacement);
        mViewProjection = camera->GetViewProjectionMatrix();
        return ++mNumFrames > 2;
    }

    Picture::Color See(const Picture& picture, const KZVector3& place) const {
        return SeeThrough(mViewProjection, picture, place);
    }

private:
    KZMatrix44 mPlacement;
    KZMatrix44 mViewProjection;
    u32 mNumFrames = 0;
};
