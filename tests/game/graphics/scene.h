#pragma once

// Runs the whole program to draw one scene of ground, boxes, spheres, models and lights, and returns the picture.
//     const Picture picture = DrawScene({.arguments = "-gfx_quality 0"});

#include "engine/core/kzgameobject3d.h"
#include "tests/game/graphics/picture.h"

#include <functional>
#include <string>
#include <vector>

class KZGameCamera;

struct SceneOptions {
    std::string arguments = ""; // the program's options
    u32 width = 320;
    u32 height = 180;
    u32 frames = 3;       // drawn before the picture is taken
    bool isEmpty = false; // leaves only the camera, the sun and the sky
    // Called in every Update until it returns true. Frames are counted from then on.
    std::function<bool(KZGameCamera* camera)> prepare = {};
    // Called in the Update of every counted frame.
    std::function<void(u32 frame)> update = {};
    // Called in the last End Frame job, which runs on the render thread.
    std::function<void()> finish = {};
};

// Works without a display.
Picture DrawScene(const SceneOptions& options);

// Does the same, and also passes the picture to ShowPicture.
Picture Draw(const std::string& name, const SceneOptions& options);

// Adds a ball to the scene. The update function may call this, and may delete the ball again.
KZGameObject3D* AddBall(const KZVector3& position);
