#pragma once

// The game's renderer at work in the whole program: one scene of ground, boxes, spheres, models and lights,
// drawn with the options given and handed back as a picture.
//     const Picture picture = DrawScene("-gfx_quality 0");

#include "engine/core/kzgameobject3d.h"
#include "tests/game/graphics/picture.h"

#include <functional>
#include <string>
#include <vector>

class KZGameCamera;

struct SceneOptions {
    std::string arguments = ""; // of the program
    u32 width = 320;
    u32 height = 180;
    u32 frames = 3;       // drawn before the picture is taken
    bool isEmpty = false; // only the camera, the sun and the sky
    // In every Update until it returns true. The frames count from then on.
    std::function<bool(KZGameCamera* camera)> prepare = {};
    // In the Update of every frame, from the first that is drawn on.
    std::function<void(u32 frame)> update = {};
    // In the last End Frame job, which stands on the render thread.
    std::function<void()> finish = {};
};

// Without a display nobody sees it.
Picture DrawScene(const SceneOptions& options);

// The same, and passes the picture to ShowPicture.
Picture Draw(const std::string& name, const SceneOptions& options);

// One more thing in the scene, for the update function to make and to delete.
KZGameObject3D* AddBall(const KZVector3& position);
