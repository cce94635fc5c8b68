/*
 * Renders a small test scene through the running engine and hands the finished frame back as a
 * Picture. DrawScene builds a command line and runs KZMain with a SceneGame, which puts SceneMode
 * in the place of the menu. SceneMode waits for loading, builds the scene once, counts updates
 * while calling the hooks in SceneOptions, then reads the back buffer and asks the game to quit.
 * ShapeDrawable queues the meshes for the render passes, using the palette textures that Activate
 * stores in file-wide pointers. AddBall draws on the same shared state, so it needs a scene that
 * has already been built.
 */
#include "tests/game/graphics/scene.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/app/kzmain.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/kzvisualcomponent.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/graphics/primitives/kzprimitives.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"
#include "game/gameclasses.h"
#include "game/graphics/skyboxdrawable.h"
#include "game/ui/gameui.h"
#include "game/vorlune.h"
#include "host/models/models.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <sstream>

namespace {

// The field order and packing are a contract: LoadModel lets Granny write straight into this
// struct as position, normal, tangent, binormal and texture coordinates, and MakeShape passes its
// size as the stride. Change a field and both must follow.
struct Vertex {
    f32 position[3];
    f32 normal[3];
    f32 tangent[3];
    f32 binormal[3];
    f32 uv[2];
};

// The bounds are in the mesh's own space; ShapeDrawable::Submit moves and scales them into the
// world for culling.
struct Shape {
    KZSimpleMesh mesh;
    KZSphere bounds;
};

// A colour of the palette as texture coordinates: its row and column.
struct PaletteColor {
    u32 row, column;
};
constexpr PaletteColor cSand = {0, 0}, cSandDark = {0, 1}, cStone = {0, 2}, cMetal = {0, 5}, cTeam = {1, 0},
                       cDrifter = {1, 3}, cCore = {2, 0};

// Aims at the middle of a cell in a grid of 8 columns and 3 rows, so filtering does not pull in
// neighbouring colours. cMetal, row 0 and column 5, gives u = 5.5 / 8 = 0.6875 and v = 0.5 / 3,
// about 0.167.
std::array<f32, 2> GetUV(PaletteColor color) {
    return {(static_cast<f32>(color.column) + 0.5f) / 8, (static_cast<f32>(color.row) + 0.5f) / 3};
}

// Reads three floats starting at x, which relies on x, y and z lying next to each other in
// KZVector3.
void Store(const KZVector3& vector, f32 (&out)[3]) {
    std::copy_n(&vector.x, 3, out);
}

Vertex MakeVertex(const KZVector3& position, const KZVector3& normal, std::array<f32, 2> uv) {
    Vertex vertex;
    // Crossing with Z would give a zero vector for a normal along Z, and that cannot be
    // normalized, so steep normals are crossed with Y instead. For the normal (0, 0, 1) the
    // tangent becomes (-1, 0, 0) and the binormal (0, -1, 0).
    const KZVector3 tangent =
        normal.Cross(std::abs(normal.z) > 0.9f ? KZVector3::cUnitY : KZVector3::cUnitZ).GetNormalized();
    Store(position, vertex.position);
    Store(normal, vertex.normal);
    Store(tangent, vertex.tangent);
    // Needs no normalizing, because the normal is expected to have unit length and the tangent is
    // perpendicular to it.
    Store(normal.Cross(tangent), vertex.binormal);
    std::ranges::copy(uv, vertex.uv);
    return vertex;
}

std::unique_ptr<Shape> MakeShape(const std::vector<Vertex>& vertices, const std::vector<u16>& indices) {
    auto shape = std::make_unique<Shape>();
    for (const Vertex& vertex : vertices)
        shape->bounds.AddPoint({vertex.position[0], vertex.position[1], vertex.position[2]});
    shape->mesh.Initialize(static_cast<u32>(indices.size()), indices.data(),
                           static_cast<u32>(vertices.size()), sizeof(Vertex), vertices.data());
    return shape;
}

std::unique_ptr<Shape> MakeBox(const KZVector3& halfExtents, PaletteColor color) {
    const KZPrimitive box = KZPrimitives::CreateBox(halfExtents);
    std::vector<Vertex> vertices;
    for (std::size_t i = 0; i < box.mVertices.size(); ++i) {
        // Rounds down to the first of the face's four vertices: i = 6 gives 4, so vertices 4 to 7
        // share one flat normal taken from vertices 4, 5 and 6. This relies on CreateBox listing
        // its vertices face by face.
        const KZVector3* face = &box.mVertices[i / 4 * 4];
        vertices.push_back(MakeVertex(
            box.mVertices[i], (face[1] - face[0]).Cross(face[2] - face[0]).GetNormalized(), GetUV(color)));
    }
    return MakeShape(vertices, {box.mIndices.begin(), box.mIndices.end()});
}

std::unique_ptr<Shape> MakeSphere(f32 radius, PaletteColor color) {
    const KZPrimitive sphere = KZPrimitives::CreateSphere(1000);
    std::vector<Vertex> vertices;
    // The unscaled vertex doubles as the normal, which holds for a unit sphere centred on the
    // origin; only the position takes the radius.
    for (const KZVector3& vertex : sphere.mVertices)
        vertices.push_back(MakeVertex(vertex * radius, vertex, GetUV(color)));
    return MakeShape(vertices, {sphere.mIndices.begin(), sphere.mIndices.end()});
}

// Loads the model in its rest pose.
std::unique_ptr<Shape> LoadModel(const std::string& name) {
    // The path is relative to the working directory, so the program has to start two levels below
    // the folder that holds compiledassets.
    std::ifstream file("../../compiledassets/win32/" + name + ".glbbin", std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    using namespace host::models;
    GrannyFile* model = GrannyReadEntireFileFromMemory(bytes.size(), bytes.data());
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
    for (const GrannyMesh* mesh : model->info.models[0]->meshes) {
        // The model's meshes are merged into one, so their indices are shifted by the vertices
        // already gathered: index 5 of a mesh that starts at vertex 300 becomes 305. As indices
        // are 16 bits wide, a model may have at most 65536 vertices in all.
        const std::size_t first = vertices.size();
        vertices.resize(first + GrannyGetMeshVertexCount(mesh));
        GrannyCopyMeshVertices(mesh, &GrannyPNGBT33332VertexType, vertices.data() + first);
        // The indices are read as 16-bit values, so the model files must store them in that width.
        const auto* source = static_cast<const u16*>(GrannyGetMeshIndices(mesh));
        for (u32 i = 0; i < GrannyGetMeshIndexCount(mesh); ++i)
            indices.push_back(static_cast<u16>(first + source[i]));
    }
    // Vertices and indices have been copied into the vectors by now, so the shape keeps nothing
    // that points into the file.
    GrannyFreeFile(model);
    return MakeShape(vertices, indices);
}

KZSafePtr<KZTextureAsset> sPalette;
KZSafePtr<KZTextureAsset> sSurface;
// Set by MakeScene and left null in an empty scene. The shape itself belongs to
// SceneMode::mShapes.
const Shape* sBall = nullptr;

// Draws a shape as models are drawn.
class ShapeDrawable : public KZPositionedDrawable {
public:
    // Not owned. Submit reads it without a check, so it must be set before the drawable is first
    // submitted, as Place does.
    const Shape* mShape = nullptr;

    bool Submit() override {
        KZEffect* effect = gpGraphicsManager->GetEffect(KZStandardEffect::Models);
        if (!KZDrawable::Submit() || !effect)
            return false;
        // The radius is scaled by x alone, so the sphere fits only under uniform scaling. A ball
        // of radius 14 at scale 2 is tested with radius 28.
        const KZSphere bounds = {GetPlacement().mMatrix.TransformPoint(mShape->bounds.mCenter),
                                 GetPlacement().mScale.x * mShape->bounds.mRadius};
        KZBucketRenderableInfo info;
        // An empty mask means no screen segment sees the sphere, and the shape then enters no pass
        // at all, the shadow pass included.
        info.mSegmentMask = gpGraphicsManager->GetScreenSegmentVisibilityMask(bounds, true);
        if (info.mSegmentMask == 0)
            return false;
        mParameters.Clear(); // the effect changes with the render mode
        mParameters.Set<KZShaderParameterMatrix>(effect, "gWorldMatrix", GetWorldMatrix());
        const auto setTexture = [&](const char* name, KZTextureAsset* asset) {
            if (auto* texture = mParameters.GetOrAddParameter<KZShaderParameterTexture>(effect, name))
                texture->SetTexture(asset->GetTexture());
        };
        setTexture("gSamplerDiffuse", sPalette);
        setTexture("gSamplerNormalRoughness", sSurface);
        info.mDrawable = this;
        info.mEffect = effect;
        // The item points at the member bundle, so the parameters are still there when the queued
        // item is drawn after Submit has returned.
        info.mItemParameters = &mParameters;
        const auto submit = [&](KZPass pass, const char* technique) {
            // The sort key carries the technique's index, which BeginTechnique later casts back. A
            // result of ~0u marks a technique the effect lacks, and that pass is skipped.
            info.mSortKey = static_cast<u32>(effect->FindTechnique(technique, false));
            if (info.mSortKey != ~0u)
                gpGraphicsManager->AddBucketRenderable(pass, info);
        };
        submit(KZPass::ObjectShadows, "ObjectShadows_Rigid");
        submit(KZPass::DepthNormal, "DepthNormal_Rigid_NormalMapped");
        // The shadow and depth passes are the same in every mode; the solid pass needs the
        // technique that matches how the current mode does its lighting.
        switch (gpGraphicsManager->GetRenderMode()) {
            case KZRenderMode::DeferredLighting:
                submit(KZPass::SolidGeometry, "LightPrepassFinal_Rigid_NormalMappedGlowSimple");
                break;
            case KZRenderMode::DeferredShading:
                submit(KZPass::SolidGeometry, "GBuffer_Rigid_NormalMappedGlowSimple");
                break;
            case KZRenderMode::ForwardShading:
                submit(KZPass::SolidGeometry, gpGraphicsManager->AreShadowsEnabled()
                                                  ? "ForwardRender_Rigid_NormalMappedGlowSimple_false_true"
                                                  : "ForwardRender_Rigid_NormalMappedGlowSimple_false_false");
                break;
        }
        return true;
    }

    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass*, KZBucketRenderable* item) override {
        return item->GetEffect()->BeginTechnique(context, static_cast<i32>(item->mSortKey));
    }

    void Render(KZGraphicsDeviceContext* context, KZRenderPass*, u32 passCount,
                KZBucketRenderable* item) override {
        // One bind serves all the passes, since only the effect state changes between draws.
        mShape->mesh.Bind(context);
        for (u32 i = 0; i < passCount; ++i) {
            item->GetEffect()->BeginPass(context, i);
            mShape->mesh.Draw(context);
            item->GetEffect()->EndPass(context);
        }
    }

private:
    KZShaderParameterBundle mParameters;
};

// The turn is in radians about the vertical axis through the shape's own origin, since the
// translation is set separately. The shape is borrowed and must outlive the object.
KZGameObject3D* Place(const Shape* shape, const KZVector3& position, f32 turn = 0) {
    auto* object = KZCreate<KZGameObject3D>();
    KZMatrix44 matrix;
    matrix.SetRotationAboutAxis(KZVector3::cUnitZ, turn);
    matrix.SetTranslation(position);
    object->GetWorldPlacement().SetFromMatrix(matrix);
    auto* drawable = KZCreate<ShapeDrawable>();
    drawable->mShape = shape;
    object->AddComponent<KZSimpleVisualComponent>()->SetModel(drawable);
    return object;
}

class SceneMode : public KZApplicationMode {
public:
    explicit SceneMode(const SceneOptions& options, Picture* picture)
        : mOptions(options), mPicture(*picture) {}

    void Activate() override {
        KZApplicationMode::Activate();
        // The order matters: entries 1 and 2 become the palette textures below, and MakeScene
        // takes entry 3 as the sky.
        mAssets = {AddRequiredAsset("Gameplay/settings.global"), AddRequiredAsset("palette.png"),
                   AddRequiredAsset("palette_surface.png"), AddRequiredAsset("Textures/sky_day.png")};
        sPalette = KZCheckedCast<KZTextureAsset>(mAssets[1]);
        sSurface = KZCheckedCast<KZTextureAsset>(mAssets[2]);
    }

    void Update(f32 deltaTime) override {
        KZApplicationMode::Update(deltaTime);
        // A filled picture also serves as the done flag: from then on neither the hooks nor the
        // game objects are updated.
        if (!IsLoaded() || !gpGraphicsManager->IsLoaded() || !mPicture.pixels.empty())
            return;
        // A null camera means the scene has not been built yet, so this block builds it once,
        // after the game's UI has loaded.
        if (!mCamera) {
            if (!gpGameUI || !gpGameUI->IsLoaded())
                return;
            gpGameUI->OpenShellBackground(false); // The menus' backdrop would cover the scene.
            MakeScene();
        }
        // While mFrame is 0, prepare is asked again on each update until it returns true. Objects
        // keep updating meanwhile, but counting and the update hook wait; afterwards prepare is
        // not called again.
        if (mFrame > 0 || !mOptions.prepare || mOptions.prepare(mCamera)) {
            if (mOptions.update)
                mOptions.update(mFrame);
            ++mFrame;
        }
        gpObjectManager->UpdateGameObjects(deltaTime);
    }

    // When this runs, the last picture has been drawn, and no other job is running.
    void EndFrame() override {
        // With frames = 1 the picture is taken once mFrame reaches 3, after the update hook has
        // run with 0, 1 and 2.
        if (mFrame < mOptions.frames + 2 || !mPicture.pixels.empty())
            return;
        mPicture = ReadBackBuffer();
        if (mOptions.finish)
            mOptions.finish();
        gpGameManager->RequestQuit();
    }

    void Shutdown() override {
        // Objects go first, because their drawables hold plain pointers to the shapes cleared
        // next.
        gpObjectManager->DeleteAllGameObjects();
        mShapes.clear();
        for (KZAsset* asset : mAssets)
            gpAssetManager->ReleaseAsset(asset->GetRadId());
    }

private:
    // Takes ownership and returns a pointer that stays valid as the vector grows, since the shapes
    // live on the heap and only their owners move.
    const Shape* Keep(std::unique_ptr<Shape> shape) {
        mShapes.push_back(std::move(shape));
        return mShapes.back().get();
    }

    static void AddLight(const KZVector3& position, const KZColor& color, f32 radius, f32 intensity) {
        auto* light = KZCreate<KZPointLightObject>();
        light->SetPosition(position);
        light->mColor = color;
        light->mRadius = radius;
        light->mIntensity = intensity;
    }

    void MakeScene() {
        mCamera = KZCreate<KZGameCamera>();
        const KZVector3 eye(-60, -420, 330);
        KZMatrix44 view;
        // Looks from the eye towards (10, 20, 10), along (70, 440, -320) before normalizing, so
        // the camera faces down onto the scene with Z up.
        view.SetLookDirection((KZVector3(10, 20, 10) - eye).GetNormalized(), KZVector3::cUnitZ);
        view.SetTranslation(eye);
        mCamera->GetWorldPlacement().SetFromMatrix(view);
        gpGraphicsManager->RequestScreenSegmentCamera(0, mCamera);

        auto* sun = KZCreate<KZDirectionalLightObject>();
        KZDirectionalLightSettings settings;
        settings.mColor = {1.0f, 0.93f, 0.82f, 1.0f};
        settings.mIntensity = 1.2f;
        settings.mDirection = {42, 0, -50};
        sun->ApplySettings(settings);
        gpLightManager->mSun = sun;
        // These bounds take in the strips and models but not the whole ground slab, which reaches
        // 4000 units each way.
        gpLightManager->SetSceneBounds({-900, -900, -40}, {900, 900, 160});
        KZAmbientLightSettings& ambient = gpLightManager->mAmbientLightSettings;
        ambient.mSkyColor = {0.62f, 0.75f, 0.88f, 1};
        ambient.mHorizonColor = {0.80f, 0.76f, 0.70f, 1};
        ambient.mGroundColor = {0.55f, 0.47f, 0.38f, 1};
        ambient.mSkyColorIntensity = ambient.mHorizonColorIntensity = ambient.mGroundColorIntensity = 0.36f;
        gpLightManager->mGBufferFogSettings.mFogEnabled = true;
        gpLightManager->mGBufferFogSettings.mColor = {0.85f, 0.80f, 0.72f, 1};
        gpLightManager->mGBufferFogSettings.mDensity = 0.0006f;

        auto* sky = KZCreate<SkyBoxDrawable>();
        sky->SetTexture(static_cast<KZTextureAsset*>(mAssets[3])->GetTexture());
        gpGraphicsManager->SetSkyTexture(static_cast<KZTextureAsset*>(mAssets[3])->GetTexture());
        KZCreate<KZGameObject3D>()->AddComponent<KZDrawableVisualComponent>()->SetDrawable(sky);
        // An empty scene still has its camera, lights, fog and sky; prepare and update can add
        // objects to it.
        if (mOptions.isEmpty)
            return;
        // Sizes are half extents, so a centre at -10 puts the ground's top at height 0.
        Place(Keep(MakeBox({4000, 4000, 10}, cSand)), {0, 0, -10});
        Place(Keep(MakeBox({900, 30, 2}, cStone)), {0, 60, 0});
        // The lift of 0.1 keeps the tops of the crossing strips at 2 and 2.1, so they do not
        // flicker where they overlap.
        Place(Keep(MakeBox({30, 900, 2}, cStone)), {-90, 0, 0.1f});
        const Shape* pad = Keep(MakeBox({28, 28, 4}, cMetal));
        const char* models[] = {"Towers/gun",     "Towers/laser",    "Towers/cannon",  "Towers/tesla",
                                "Towers/missile", "Towers/temporal", "Towers/inferno", "Towers/meteor"};
        for (u32 i = 0; i < std::size(models); ++i) {
            // Two rows of four: i = 5 lands at x = -20 + 75 = 55 and y = 125. The pad's top is at
            // height 4, which is why the model is raised by 4.
            const KZVector3 position(-20 + 75.0f * (i % 4), i < 4 ? 0 : 125, 0);
            Place(pad, position);
            Place(Keep(LoadModel(models[i])), position + KZVector3(0, 0, 4), 0.4f * i);
        }
        const Shape* drifter = Keep(LoadModel("Mobs/drifter"));
        // The row runs from x = -150 to 186 and sways at most 9 units about y = 60, which keeps
        // the origins on the strip, whose top is at height 2.
        for (u32 i = 0; i < 9; ++i)
            Place(drifter, {-150.0f + 42 * i, 60 + 9 * std::sin(2.0f * i), 2}, -1.57f);
        Place(Keep(MakeSphere(24, cStone)), {-190, 130, 18});
        sBall = Keep(MakeSphere(14, cTeam));
        Place(sBall, {-150, -60, 14});
        Place(Keep(MakeBox({20, 20, 30}, cSandDark)), {-200, -20, 30}, 0.5f);
        Place(Keep(MakeBox({12, 12, 12}, cDrifter)), {-40, -110, 12}, 0.3f);
        Place(Keep(MakeSphere(8, cCore)), {60, -90, 8});
        AddLight({60, -90, 14}, {0.61f, 0.91f, 1, 1}, 110, 3);
        // Lights alternate between y = 28 and y = 92, just outside the strip's edges at 30 and 90,
        // and change colour every two. i = 5 gives x = -140, y = 92 and the orange colour.
        for (u32 i = 0; i < 24; ++i)
            AddLight({-240.0f + 20 * i, 28 + 64.0f * (i % 2), 8},
                     i % 4 < 2 ? KZColor{1, 0.64f, 0.24f, 1} : KZColor{0.18f, 0.71f, 0.65f, 1}, 45, 2);
    }

    // Options and picture are references to what DrawScene holds, and both outlive the KZMain call
    // that runs this mode.
    const SceneOptions& mOptions;
    Picture& mPicture;
    KZSafePtr<KZGameCamera> mCamera;
    std::vector<std::unique_ptr<Shape>> mShapes;
    std::vector<KZAsset*> mAssets; // each with a reference
    u32 mFrame = 0;
};

// Replaces the menu mode alone; other modes still come from Vorlune.
class SceneGame : public Vorlune {
public:
    SceneGame(const SceneOptions& options, Picture* picture) : mOptions(options), mPicture(picture) {}

    KZApplicationMode* CreateMode(KZApplicationModeId id) override {
        return id == KZApplicationModeId::Menu ? new SceneMode(mOptions, mPicture) : Vorlune::CreateMode(id);
    }

private:
    const SceneOptions& mOptions;
    Picture* mPicture;
};

} // namespace

// Shares the ball mesh made by MakeScene, so call it from the prepare or update hook of a scene
// that is not empty.
KZGameObject3D* AddBall(const KZVector3& position) {
    return Place(sBall, position);
}

Picture DrawScene(const SceneOptions& options) {
    InstallGameFactories();
    Picture picture;
    SceneGame game(options, &picture);
    // The line is split at whitespace, so options.arguments may hold several arguments but none
    // containing a space. The first word takes the place of the program name.
    std::istringstream words("scene -skiplauncher -nosound -windowsize " + std::to_string(options.width) +
                             " " + std::to_string(options.height) + " -debugdx " + options.arguments);
    const std::vector<std::string> arguments{std::istream_iterator<std::string>(words), {}};
    // These point into the strings of arguments, which must stay alive and unchanged until KZMain
    // returns.
    std::vector<const char*> pointers;
    for (const std::string& argument : arguments)
        pointers.push_back(argument.c_str());
    KZMain(&game, static_cast<int>(pointers.size()), pointers.data());
    return picture;
}

Picture Draw(const std::string& name, const SceneOptions& options) {
    const Picture picture = DrawScene(options);
    ShowPicture(name, picture);
    return picture;
}
