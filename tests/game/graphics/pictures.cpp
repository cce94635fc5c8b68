/*
 * Draws a fixed scene with the real renderer and checks colours at chosen places, or uses the
 * running program to test parts of the renderer directly. Draw and DrawScene take a description
 * with the command line, the size and the number of frames, and callbacks: update is given the
 * frame's number, prepare is repeated until it returns true, and finish can still use the
 * managers. Objects that update makes for later frames are kept in variables outside it, so that
 * finish can delete them. The colour checks are coarse comparisons with wide margins, so they hold
 * in several render modes.
 */
#include "engine/graphics/kzenginesettings.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/effectsframework/kzeffectvalues.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/kzvisualcomponent.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/graphics/primitives/kzdrawablelinelist.h"
#include "engine/graphics/primitives/kzquaddrawable.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"
#include "engine/messages/kzpost.h"
#include "engine/videoplayer/kzvideoplayer.h"
#include "tests/game/graphics/scene.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <thread>

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_ONLY_PNG
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb/stb_image.h>
#pragma GCC diagnostic pop
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

int GetBrightness(const Picture::Color& color) {
    return color.r + color.g + color.b;
}

// Places in the scene, as fractions of the picture.
struct Place {
    f32 x, y;
};
// Being fractions, these hold for pictures of different sizes as long as the view stays the same.
// GetColor averages 3 by 3 pixels, so a place needs some distance from edges.
constexpr Place cSand = {0.9f, 0.9f}, cRoad = {0.385f, 0.9f}, cTealSphere = {0.281f, 0.63f},
                cBoxShadow = {0.156f, 0.71f}, cBoxTop = {0.2f, 0.5f}, cBoxSide = {0.19f, 0.6f},
                cCoreLight = {0.594f, 0.7f};

TEST(Pictures, ShowTheSceneInEveryModeAndQuality) {
    // The flags say what each mode is expected to show: at quality 0 neither shadows nor the light
    // at cCoreLight, and in forward shading shadows alone.
    const struct {
        const char* name;
        const char* arguments;
        bool hasShadows;
        bool hasLights;
    } cases[] = {
        {"shading_0", "-gfx_quality 0", false, false},
        {"shading_4", "", true, true},
        {"single_lights", "-noinstancing", true, true},
        {"lighting_0", "-deferredlighting -gfx_quality 0", false, false},
        {"lighting_4", "-deferredlighting", true, true},
        {"forward_0", "-forwardshading -gfx_quality 0", false, false},
        {"forward_4", "-forwardshading", true, false},
        {"simple", "-simplerenderer -gfx_quality 0", false, false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        const Picture picture = Draw(test.name, {.arguments = test.arguments});
        // Stops here if nothing was drawn, because GetColor reads the pixels without checking its
        // range.
        ASSERT_EQ(picture.width, 320u);
        const auto see = [&](Place place) { return picture.GetColor(place.x, place.y); };
        const Picture::Color sand = see(cSand);
        EXPECT_GT(sand.r, 170);
        EXPECT_LT(sand.g, 245);
        EXPECT_GT(sand.r, sand.b + 20);
        EXPECT_GT(GetBrightness(sand), GetBrightness(see(cRoad)) + 100);
        EXPECT_GT(see(cTealSphere).g, see(cTealSphere).r + 30);
        EXPECT_GT(GetBrightness(see(cBoxTop)), GetBrightness(see(cBoxSide)) + 50);
        // Comparing truth values demands the shadow where it belongs and its absence elsewhere;
        // the next line does the same for the blue light.
        EXPECT_EQ(GetBrightness(see(cBoxShadow)) < GetBrightness(sand) - 120, test.hasShadows);
        EXPECT_EQ(see(cCoreLight).b > sand.b + 20, test.hasLights);
    }
}

// Returns the initial of the colour channel that clearly exceeds the others, or '-'.
char GetMainColor(const Picture::Color& color) {
    // With (200, 100, 90), red exceeds 100 + 60 and the result is 'r'. With (200, 150, 0) it does
    // not exceed 210, so the result is '-', as for any grey.
    constexpr int cClear = 60;
    return color.r > std::max(color.g, color.b) + cClear   ? 'r'
           : color.g > std::max(color.r, color.b) + cClear ? 'g'
           : color.b > std::max(color.r, color.g) + cClear ? 'b'
                                                           : '-';
}

TEST(Effects, AllTechniquesLinkAndEvenOnePixelCanBeDrawn) {
    for (const char* mode : {"-deferredshading", "-deferredlighting", "-forwardshading"}) {
        SCOPED_TRACE(mode);
        DrawScene(
            {.arguments = mode + std::string(" -shadows 1 -ssao 1"), .width = 1, .height = 1, .finish = [] {
                 EXPECT_TRUE(gpGraphicsManager->LinkShaders());
             }});
    }
}

TEST(Pictures, ShowLinesAndQuadsWhereTheyBelong) {
    constexpr KZColor cRed = {1, 0, 0, 1}, cGreen = {0, 1, 0, 1}, cBlue = {0, 0, 1, 1};
    constexpr KZVector3 cBehindBox = {-215, 20, 30}, cOnSand = {170, -170, 30};
    std::vector<KZSafePtr<KZDrawable>> drawables;
    // Sizes are in world units or in screen units from -1 to 1. A world quad stands upright along
    // X, 24 units wide and high; a screen quad covers a twentieth of the picture's width and a
    // tenth of its height.
    const auto addQuad = [&](const KZVector3& center, const KZColor& color, KZQuadSpace space, KZPass pass,
                             bool depthTest, KZQuadBlendMode mode = KZQuadBlendMode::Opaque) {
        const bool isInWorld = space == KZQuadSpace::World;
        const KZVector3 right = isInWorld ? KZVector3(12, 0, 0) : KZVector3(0.05f, 0, 0);
        const KZVector3 up = isInWorld ? KZVector3(0, 0, 12) : KZVector3(0, 0.1f, 0);
        auto* quad = KZCreate<KZQuadDrawable>();
        quad->SetCorners(center - right - up, center - right + up, center + right + up, center + right - up);
        quad->SetColor(color);
        quad->SetSpace(space);
        quad->SetRenderPass(pass);
        quad->SetDepthTest(depthTest);
        quad->SetBlendMode(mode);
        drawables.push_back(quad);
    };
    const auto update = [&](u32 frame) {
        if (frame == 1) { // the sky texture has been set by now
            addQuad({-0.9f, 0.8f, 0}, cRed, KZQuadSpace::Screen, KZPass::UserInterface, false);
            // With an alpha of 0, blending has to leave the picture as it was, hence the '-' in
            // the table.
            addQuad({-0.7f, 0.8f, 0}, {0, 0, 1, 0}, KZQuadSpace::Screen, KZPass::UserInterface, false,
                    KZQuadBlendMode::AlphaBlended);
            addQuad(cOnSand, cGreen, KZQuadSpace::World, KZPass::TranslucentGeometry, true);
            // Has the same depth test as the quad on the sand, but the box stands in front, so
            // nothing green may show at cBoxTop.
            addQuad(cBehindBox, cGreen, KZQuadSpace::World, KZPass::TranslucentGeometry, true);
            auto* line = KZCreate<KZDrawableLineList>();
            line->SetPoints({{40, -170, 5, 1}, {140, -170, 5, 1}});
            line->SetTexture(gpGraphicsManager->GetSkyTexture());
            line->mWidth = 30;
            drawables.push_back(line);
        }
        for (KZDrawable* drawable : drawables)
            drawable->Submit();
        KZDebugPrimitiveDrawable* screen = gpGraphicsManager->GetDebugScreenDrawable();
        screen->BeginQuads(cScreenSpace, cFillSolid);
        // Centred at (-0.5, 0.8), which the table below looks for at (0.25, 0.1): x becomes (x +
        // 1) / 2 and y, which points up, becomes (1 - y) / 2.
        screen->AddRect({-0.55f, 0.9f}, {-0.45f, 0.7f}, cBlue);
        screen->EndQuads();
        gpGraphicsManager->GetDebugDrawable()->AddSphere({300, 200, 20}, 20, cRed, cFillSolid);
        gpGraphicsManager->GetDebugDrawable()->AddSphere(cBehindBox, 8, cRed, cFillSolid);
    };
    const auto finish = [&] {
        for (KZDrawable* drawable : drawables)
            gpObjectManager->DeleteObject(drawable);
    };
    const Picture picture =
        Draw("primitives", {.arguments = "-gfx_quality 0", .update = update, .finish = finish});
    const struct {
        const char* name;
        Place place;
        char color;
    } cases[] = {
        {"quad on the screen", {0.05f, 0.1f}, 'r'}, {"transparent quad", {0.15f, 0.1f}, '-'},
        {"debug quad", {0.25f, 0.1f}, 'b'},         {"quad in the world", {0.816f, 0.733f}, 'g'},
        {"debug sphere", {0.742f, 0.267f}, 'r'},    {"quad and sphere behind the box", cBoxTop, '-'},
    };
    for (const auto& test : cases)
        EXPECT_EQ(GetMainColor(picture.GetColor(test.place.x, test.place.y)), test.color) << test.name;
    EXPECT_GT(picture.GetColor(0.64f, 0.81f).b, 200) << "line";
}

TEST(Pictures, AreTheSameAfterAChangeOfTheRenderMode) {
    const struct {
        const char* name;
        const char* arguments;
        KZRenderMode mode;
    } modes[] = {
        {"to_lighting", "-shadows 1 -deferredlighting", KZRenderMode::DeferredLighting},
        {"to_shading", "-shadows 1 -deferredshading", KZRenderMode::DeferredShading},
        {"to_forward", "-shadows 1 -forwardshading", KZRenderMode::ForwardShading},
    };
    for (u32 i = 0; i < std::size(modes); ++i) {
        SCOPED_TRACE(modes[i].name);
        const Picture expected = DrawScene({.arguments = modes[i].arguments});
        // Start in the next mode, and switch by way of the third.
        const auto update = [&](u32 frame) {
            // For i = 0, the program starts in mode 1, frame 2 asks for mode (0 + 1 + 1) % 3 = 2
            // and frame 4 for (0 + 2 + 1) % 3 = 0. So it ends in mode i, with a few frames left to
            // settle.
            if (frame == 2 || frame == 4)
                gpGraphicsManager->RequestRenderMode(modes[(i + frame / 2 + 1) % std::size(modes)].mode);
        };
        const Picture picture =
            Draw(modes[i].name,
                 {.arguments = modes[(i + 1) % std::size(modes)].arguments, .frames = 8, .update = update});
        ASSERT_EQ(picture.pixels.size(), expected.pixels.size());
        u32 numDifferent = 0;
        // Counts colour channels and not pixels. Differences of up to 2 steps are tolerated.
        for (std::size_t j = 0; j < picture.pixels.size(); ++j)
            numDifferent += std::abs(picture.pixels[j] - expected.pixels[j]) > 2;
        EXPECT_EQ(numDifferent, 0u);
    }
}

// Makes the translucent pass a first-person one, whose objects move with the camera.
class FirstPersonSwitch : public KZDrawable {
public:
    // Registers itself for EndFrame, so it has an effect without being submitted.
    FirstPersonSwitch() { gpGraphicsManager->RegisterEndFrameDrawable(this); }
    void EndFrame() override {
        const KZRenderContext* context = gpGraphicsManager->GetScreenSegment(0)->mpRenderContext;
        context->GetPass(KZPass::TranslucentGeometry)->mIsFirstPerson = true;
    }
};

TEST(Pictures, ShowFarFogAndCloudsAndWhatTheEyeCarries) {
    KZSafePtr<KZDrawable> carried;
    KZSafePtr<KZDrawable> toggle;
    const auto update = [&](u32 frame) {
        if (frame == 0) {
            KZFogSettings& fog = gpLightManager->mFogSettings;
            fog.mFogEnabled = true;
            fog.mColor = {0, 0, 1, 1};
            fog.mNearDistance = 0.99f;
            fog.mFarDistance = 0.994f;

            constexpr u32 cBrightAndDark[] = {0xFFFFFFFF, 0xFF000000}; // from west to east
            KZCloudShadows& clouds = gpLightManager->mCloudShadows;
            clouds.mTexture = KZRef<KZTexture>::Adopt(new KZTexture(KZTextureType::Flat));
            clouds.mTexture->Create2D(2, 1, KZTextureFormat::RGBA8, 0, 1, "clouds", cBrightAndDark);
            clouds.mMultiplier = {1 / 800.0f, 0};
            clouds.mOffset = {0.5f, 0};

            toggle = KZCreate<FirstPersonSwitch>();
            auto* quad = KZCreate<KZQuadDrawable>();
            // Coordinates from the eye: 18 to 22 to the right, 50 ahead and 8 to 12 up. That is
            // why the quad is looked for right of the middle and above it, at (0.71, 0.31),
            // wherever the camera stands.
            quad->SetCorners({18, 50, 8}, {18, 50, 12}, {22, 50, 12}, {22, 50, 8});
            quad->SetColor({0, 1, 0, 1});
            quad->SetSpace(KZQuadSpace::World);
            quad->SetRenderPass(KZPass::TranslucentGeometry);
            quad->SetDepthTest(false);
            carried = quad;
        }
        carried->Submit();
    };
    const auto finish = [&] {
        gpObjectManager->DeleteObject(carried);
        gpObjectManager->DeleteObject(toggle);
    };
    const Picture picture = Draw("atmosphere", {.frames = 4, .update = update, .finish = finish});
    EXPECT_EQ(GetMainColor(picture.GetColor(0.71f, 0.31f)), 'g') << "carried by the eye";
    EXPECT_EQ(GetMainColor(picture.GetColor(0.1f, 0.05f)), 'b') << "fog";
    // Compares ground in the west, under the white texel, with sand in the east, under the black
    // one.
    EXPECT_GT(GetBrightness(picture.GetColor(0.05f, 0.9f)),
              GetBrightness(picture.GetColor(cSand.x, cSand.y)) + 100)
        << "clouds";
}

TEST(Pictures, GoOnThroughResizesAndMissingTextures) {
    const Picture picture =
        Draw("resized", {.arguments = "-shadows 1", .frames = 8, .update = [](u32 frame) {
                             // The settings are shared by the whole program, so frame 5 has to
                             // turn on again what frame 3 turns off before the shadow is checked.
                             KZShadowsSettings& shadows =
                                 gGlobalSettings.load()->GetEngineSettings()->mShadowsSettings;
                             switch (frame) {
                                 case 1:
                                     gpGameManager->PostWindowResized(201, 113);
                                     gpGraphicsManager->SetSkyTexture(nullptr);
                                     break;
                                 case 3: // minimised
                                     gpGameManager->PostWindowResized(0, 0);
                                     shadows.mShadowsEnabled = false;
                                     break;
                                 case 5:
                                     // Frames 5 to 7 are left for drawing at the new size. The sky
                                     // texture that frame 1 set to null is not put back.
                                     gpGameManager->PostWindowResized(400, 225);
                                     shadows.mShadowsEnabled = true;
                                     break;
                             }
                         }});
    ASSERT_EQ(picture.width, 400u);
    ASSERT_EQ(picture.height, 225u);
    const int sand = GetBrightness(picture.GetColor(cSand.x, cSand.y));
    EXPECT_GT(sand, 400);
    EXPECT_LT(GetBrightness(picture.GetColor(cBoxShadow.x, cBoxShadow.y)), sand - 120);
}

TEST(Pictures, ShowTwoCamerasSideBySideOrInEachOther) {
    const struct {
        const char* name;
        const char* arguments;
        bool isInset;
        bool changesMode;
    } cases[] = {
        {"split", "-shadows 1", false, true},
        {"inset", "-shadows 1", true, true},
        {"simple_split", "-simplerenderer", false, false},
        {"simple_inset", "-simplerenderer", true, false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        // The second camera looks at the sky.
        const auto update = [&](u32 frame) {
            if (frame == 2 && test.changesMode)
                gpGraphicsManager->RequestRenderMode(KZRenderMode::DeferredLighting);
            if (frame != 0)
                return;
            auto* camera = KZCreate<KZGameCamera>();
            KZMatrix44 view;
            view.SetLookDirection(KZVector3(0, 0.6f, 0.8f), KZVector3::cUnitZ);
            view.SetTranslation({0, 0, 500});
            camera->GetWorldPlacement().SetFromMatrix(view);
            gpGraphicsManager->RequestScreenSegmentCount(2);
            gpGraphicsManager->RequestScreenSegmentCamera(1, camera);
            if (test.isInset) {
                gpGraphicsManager->RequestRenderContext(
                    1, {.mIsFullScreen = false, .mWidth = 100, .mHeight = 60});
                // Viewports are left, top, width and height: the inset spans 0.7 to 0.95 across
                // and 0.1 to 0.35 down, so (0.8, 0.2) lies inside it. The same point also falls in
                // the right half of a split picture.
                gpGraphicsManager->RequestScreenSegmentViewport(1, {0.7f, 0.1f, 0.25f, 0.25f});
            } else {
                gpGraphicsManager->RequestScreenSegmentViewport(0, {0, 0, 0.5f, 1});
                gpGraphicsManager->RequestScreenSegmentViewport(1, {0.5f, 0, 0.5f, 1});
            }
        };
        const Picture picture = Draw(test.name, {.arguments = test.arguments, .frames = 5, .update = update});
        const Picture::Color sky = picture.GetColor(0.8f, 0.2f);
        // The first camera's sand lies at 0.9 of its own width, which is 0.45 of the picture when
        // it has just the left half.
        const Picture::Color sand = picture.GetColor(test.isInset ? 0.9f : 0.45f, 0.9f);
        EXPECT_GT(sky.b, sky.r);
        EXPECT_GT(sand.r, sand.b + 20);
    }
}

// A file that cannot be read gives an empty picture with a width of 0, which the checks of the
// size reject.
Picture ReadPicture(const fs::path& file) {
    Picture picture;
    int width, height, channels;
    // Four channels are requested whatever the file holds, to match the layout of Picture;
    // channels receives the number in the file. The pixels are copied before stb's buffer is
    // freed.
    if (stbi_uc* pixels = stbi_load(file.c_str(), &width, &height, &channels, 4)) {
        picture = {static_cast<u32>(width), static_cast<u32>(height), {pixels, pixels + width * height * 4}};
        stbi_image_free(pixels);
    }
    return picture;
}

TEST(Pictures, AreWrittenToFilesInAnySize) {
    // The process number keeps test runs at the same time out of each other's folders.
    const fs::path folder = fs::temp_directory_path() / ("pictures" + std::to_string(getpid()));
    fs::create_directories(folder);
    const auto finish = [&] { gpGraphicsManager->TakeScreenshot((folder / "shot").c_str()); };
    DrawScene({.arguments = "-gfx_quality 0", .finish = finish});
    const auto isPhotograph = [](const fs::path& file) { return file.extension() == ".jpg"; };
    EXPECT_EQ(std::ranges::count_if(fs::directory_iterator(folder), isPhotograph), 1);

    // The image consists of four tiles. The whole is also saved in the size of one tile.
    DrawScene({.arguments = "-gfx_quality 0 -hires 4100 1000", .finish = finish});
    const Picture whole = ReadPicture(folder / "shot0001/screenshot.png");
    // Two tiles across and two down: half of 4100 by 1000 is 2050 by 500, and 2112 and 512 are the
    // next multiples of 64.
    ASSERT_EQ(whole.width, 2112u);
    ASSERT_EQ(whole.height, 512u);
    constexpr u32 cGrid = 16; // the number of compared places on each side of a tile
    u32 numDifferent = 0;     // a few places at edges may differ
    for (u32 i = 0; i < 4; ++i) {
        // File names give the column and then the row, so i = 2 is 0_1.png, the lower left tile.
        const Picture quarter =
            ReadPicture(folder / KZFormat("shot0001/%u_%u.png", i % 2, i / 2).GetUtf8Ptr());
        ASSERT_EQ(quarter.width, whole.width);
        for (u32 j = 0; j < cGrid * cGrid; ++j) {
            // Takes the middle of a grid cell: j = 17 is column 1 and row 1, so both are 1.5 / 16
            // = 0.094. In tile 3, that place is (0.094 + 1) / 2 = 0.547 of the whole.
            const f32 x = (static_cast<f32>(j % cGrid) + 0.5f) / cGrid;
            const f32 y = (static_cast<f32>(j / cGrid) + 0.5f) / cGrid;
            const Picture::Color color =
                whole.GetColor((x + static_cast<f32>(i % 2)) / 2, (y + static_cast<f32>(i / 2)) / 2);
            numDifferent += std::abs(GetBrightness(quarter.GetColor(x, y)) - GetBrightness(color)) > 15;
        }
    }
    EXPECT_LT(numDifferent, 50u);
    fs::remove_all(folder);
}

TEST(Pictures, NarrowBothProjectionsToTheTileOfALargeOne) {
    const auto compare = [](f32 aspectRatio) {
        const KZScreenSegment& screen = *gpGraphicsManager->GetScreenSegment(0);
        KZGameCamera* camera = screen.GetCamera();
        camera->SetAspectRatio(aspectRatio);
        KZScreenSegment segment(0);
        segment.ShowTile(screen, {0, 1, 1, 1}, aspectRatio); // the upper right quarter
        const KZSegmentFrameValues& values = segment.GetValues();
        const std::pair<KZMatrix44, KZMatrix44> projections[] = {
            {camera->GetProjection(), values.mProjection},
            {camera->GetFirstPersonProjection(), values.mFirstPerson.mProjection},
        };
        for (const auto& [whole, tile] : projections) {
            // Undoes the whole projection and applies that of the tile. Vectors multiply from the
            // left, so the inverse comes first.
            const KZMatrix44 wholeToTile = XMMatrixInverse(whole) * tile;
            // The quarter's upper left corner is the middle of the whole picture's top edge, (0,
            // 1), and has to become the corner (-1, 1) of the tile. Depth must stay at 0.5.
            const KZVector3 topLeft = wholeToTile.TransformCoord({0, 1, 0.5f});
            const KZVector3 bottomRight = wholeToTile.TransformCoord({1, 0, 0.5f});
            EXPECT_LT((topLeft - KZVector3(-1, 1, 0.5f)).Length(), 0.01f);
            EXPECT_LT((bottomRight - KZVector3(1, -1, 0.5f)).Length(), 0.01f);
        }
    };
    const auto finish = [&] {
        compare(2);
        compare(0.3f); // also limits the vertical angle
    };
    DrawScene({.arguments = "-gfx_quality 0", .finish = finish});
}

// At the lower qualities, the shadow map is warped towards the view. What it leaves out has no shadows.
TEST(Pictures, ShowShadowsHoweverLowTheSunIsAndTheViewIsTurned) {
    const auto finish = [] {
        KZGameCamera* camera = gpGraphicsManager->GetScreenSegmentCamera(0);
        for (const f32 fromZenith : {5.0f, 50.0f, 72.0f, 80.0f}) {
            KZDirectionalLightSettings sun;
            sun.mDirection = {fromZenith, 0, -50};
            gpLightManager->mSun->ApplySettings(sun);
            // With 4 heights of the sun and 5 points on the ground, the 24 turns make 480 checks.
            // The eye circles the origin and looks at it.
            for (f32 turn = 0; turn < 360; turn += 15) {
                const f32 angle = turn * cDegreesToRadians;
                const KZVector3 eye(500 * std::cos(angle), 500 * std::sin(angle), 520);
                KZMatrix44 view;
                view.SetLookDirection((-eye).GetNormalized(), KZVector3::cUnitZ);
                view.SetTranslation(eye);
                camera->GetWorldPlacement().SetFromMatrix(view);
                KZMatrix44 shadow, warp;
                KZFrustum volume;
                f32 extent;
                gpLightManager->GetShadowMatrix(&shadow, camera, &volume, &extent);
                gpLightManager->GetWarpedShadowMatrix(&warp, camera);
                for (const KZVector3& ground :
                     {KZVector3(), {150, 0, 0}, {-150, 0, 0}, {0, 150, 0}, {0, -150, 0}}) {
                    const KZVector4 place = (shadow * warp).Transform({ground, 1});
                    // Inside the map, x and y lie between -w and w. Comparing before the division
                    // by w also rejects places behind the projection, where w is negative.
                    EXPECT_LT(std::max(std::abs(place.x), std::abs(place.y)), place.w)
                        << fromZenith << " " << turn;
                }
            }
        }
    };
    DrawScene({.arguments = "-gfx_quality 1", .finish = finish});
}

struct FilmListener : KZMessageTarget {
    void HandleMessage(KZMessage* message) override {
        if (const KZString* name = KZRead<MessageType::VideoCompletion>(message))
            mCompleted.emplace_back(name->GetView());
    }
    std::vector<std::string> mCompleted;
};

TEST(Pictures, ShowFilmsUprightOnceOrInALoop) {
    // One second of red over blue, with 120 pictures and a much wider shape than the window's.
    const std::string name = "wide" + std::to_string(getpid());
    // The link to the running binary gives its folder, and the film is put into the media folder
    // next to it under a name unique to this process.
    const fs::path film = fs::read_symlink("/proc/self/exe").parent_path() / "media" / (name + ".wmvbin");
    fs::create_directories(film.parent_path());
    fs::create_symlink(TEST_FOLDER "/../../host/video/wide.webm", film);
    for (const bool loop : {true, false}) {
        FilmListener* listener = nullptr;
        u32 frame = 0;
        // Watch for longer than the film lasts. On a busy machine, the decoder may finish late.
        const auto watch = [&](KZGameCamera*) {
            if (!listener) {
                EXPECT_FALSE(gpVideoPlayer->IsPlaying())
                    << "This mode begins after the program's first film.";
                listener = KZCreate<FilmListener>();
                gpVideoPlayer->StartVideo(name.c_str(), loop, listener->GetHandle());
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(40));
            ++frame;
            // Every call waits 40 ms, so 40 calls last 1.6 s, longer than the film's one second.
            // Without a loop, the completion is awaited for up to 1500 calls, about a minute.
            if (frame < 40 || (!loop && listener->mCompleted.empty() && frame < 1500))
                return false;
            // A looping film must not report an end, and the other one has to report it exactly
            // once, under its own name.
            EXPECT_EQ(listener->mCompleted, std::vector<std::string>(loop ? 0 : 1, name));
            gpObjectManager->AddToDeleteList(listener);
            return true;
        };
        // One round gives -wmvname a made-up name, the other the test film, and in both nothing
        // may be playing when watch is first called.
        const std::string arguments =
            loop ? "-gfx_quality 0 -wmvname missing" : "-simplerenderer -wmvname " + name;
        const Picture picture =
            Draw(loop ? "film" : "after_film", {.arguments = arguments, .prepare = watch});
        const Picture::Color top = picture.GetColor(0.5f, 0.35f), bottom = picture.GetColor(0.5f, 0.65f);
        // Red above blue proves that the film is upright. After a single showing the condition has
        // to be false, as the film must have left the screen.
        EXPECT_EQ(top.r > 200 && top.b < 50 && bottom.b > 200 && bottom.r < 50, loop);
        const Picture::Color bar = picture.GetColor(0.5f, 0.1f);
        // The film is wider than the window, so its loop leaves a black bar at the top.
        EXPECT_TRUE(!loop || bar.r + bar.g + bar.b == 0);
    }
    fs::remove(film);
}

// A pass with a custom order. It draws every second item.
class HalfPass : public KZRenderPass {
public:
    using KZRenderPass::KZRenderPass;

protected:
    void AddBucketRenderableCustom(KZBucketRenderable* item) override { mItems.push_back(item); }
    u32 RenderCustom(KZGraphicsDeviceContext* context) override {
        u32 count = 0;
        for (std::size_t i = 0; i < mItems.size(); i += 2)
            count += RenderItem(context, mItems[i]);
        return count;
    }

private:
    std::vector<KZBucketRenderable*> mItems;
};

// Records a dot for each technique that is begun, and a letter for each item that is drawn.
class NotingDrawable : public KZDrawable {
public:
    std::string mNotes;
    char mRefused = 0; // the item that begins no technique

    u32 BeginTechnique(KZGraphicsDeviceContext*, KZRenderPass*, KZBucketRenderable* item) override {
        mNotes += '.';
        // A result of 0 makes the pass leave the item out. With mRefused at 0 every item is
        // accepted, as the names are letters.
        return item->mUserValue != static_cast<u32>(mRefused);
    }
    void Render(KZGraphicsDeviceContext*, KZRenderPass*, u32, KZBucketRenderable* item) override {
        mNotes += static_cast<char>(item->mUserValue);
    }
};

TEST(RenderPass, DrawsInTheOrderOfItsSortMode) {
    // Dots mark where a technique begins. B and C share the key 1, A and D the key 2, so
    // neighbours with the same key share a dot. By value, ascending order gives B and C (1), D
    // (2), A (3). When D is refused, sorting by bucket drops A with it, whereas ascending order
    // lets A begin a technique of its own.
    const struct {
        KZSortMode mode;
        const char* notes;
        char refused = 0;
    } cases[] = {
        {KZSortMode::ByBucket, ".DA.BC"},    {KZSortMode::Ascending, ".BC.DA"},
        {KZSortMode::Descending, ".AD.CB"},  {KZSortMode::Custom, ".A.C"},
        {KZSortMode::ByBucket, "..BC", 'D'}, {KZSortMode::Ascending, ".BC..A", 'D'},
    };
    const auto finish = [&] {
        auto* drawable = KZCreate<NotingDrawable>();
        for (const auto& test : cases) {
            HalfPass pass(KZPass::TranslucentGeometry);
            pass.mSortMode = test.mode;
            pass.mRendersToBackBuffer = true;
            const struct {
                char name;
                u32 key;
                f32 value;
            } things[] = {{'A', 2, 3}, {'B', 1, 1}, {'C', 1, 1}, {'D', 2, 2}};
            for (const auto& thing : things) {
                KZBucketRenderableInfo info;
                info.mDrawable = drawable;
                info.mSortKey = thing.key;
                info.mSortValues[0] = thing.value;
                info.mUserValue = static_cast<u32>(thing.name);
                pass.AddBucketRenderable(info, 0);
            }
            // Items go into one buffer while the other is rendered. Flipping the index makes this
            // pass render what has just been added, and the second flip restores the program's own
            // state.
            gRenderBufferIndex ^= 1;
            drawable->mNotes.clear();
            drawable->mRefused = test.refused;
            const u32 count =
                pass.Render(gpGraphicsManager->GetImmediateContext(), gpGraphicsManager->GetScreenSegment(0));
            gRenderBufferIndex ^= 1;
            EXPECT_EQ(drawable->mNotes, test.notes);
            EXPECT_EQ(count, std::ranges::count_if(drawable->mNotes, [](char note) { return note != '.'; }));
        }
        gpObjectManager->DeleteObject(drawable);
    };
    DrawScene({.arguments = "-gfx_quality 0", .finish = finish});
}

// The renderer loads these effects but leaves their use to others.
TEST(Pictures, CanShowTexturedQuadsAndDistortion) {
    Picture picture;
    const auto finish = [&] {
        KZGraphicsDeviceContext* context = gpGraphicsManager->GetImmediateContext();
        // Without a set of its own, the context draws to the back buffer, which ReadBackBuffer
        // reads below. The black clear makes places that no quad covers come out as 0.
        context->SetRenderTargetSet(nullptr);
        context->Clear(cClearColor, {0, 0, 0, 1}, 1, 0);
        // Values are set for the effect before the quad is drawn with it. The lambda returns
        // nothing, as ASSERT_TRUE requires.
        const auto draw = [&](KZStandardEffect standard, const char* technique, const KZViewport& viewport,
                              const auto& setValues) {
            KZEffect* effect = gpGraphicsManager->GetEffect(standard);
            ASSERT_TRUE(effect) << technique;
            const KZEffectValues values(context, effect);
            values.Set("gSamplerBase", gpGraphicsManager->GetSkyTexture());
            setValues(values);
            context->SetViewport(&viewport);
            gpGraphicsManager->GetFullScreenQuad().Draw(context, effect, technique);
        };
        draw(KZStandardEffect::PostProcessDrawTexturedQuad, "RenderTexturedQuad", {},
             [](const KZEffectValues& values) {
                 // Left, top, width and height: the lower left quarter. The red colour leaves only
                 // the texture's red channel.
                 values.Set("gQuadRect", KZVector4(0, 0.5f, 0.5f, 0.5f));
                 values.Set("gQuadColor", KZVector4(1, 0, 0, 1));
             });
        // The viewport places this one in the lower right quarter, and a scale of 0 leaves the
        // texture unbent.
        draw(KZStandardEffect::PostProcessDistortion, "RenderDistortion", {0.5f, 0.5f, 0.5f, 0.5f},
             [](const KZEffectValues& values) { values.Set("gDistortionScale", 0.0f); });
        context->Reset();
        picture = ReadBackBuffer();
    };
    DrawScene({.arguments = "-gfx_quality 0", .finish = finish});
    ASSERT_FALSE(picture.pixels.empty());
    EXPECT_EQ(GetBrightness(picture.GetColor(0.25f, 0.25f)), 0);
    const Picture::Color red = picture.GetColor(0.25f, 0.75f);
    EXPECT_GT(red.r, 50);
    EXPECT_EQ(red.g + red.b, 0);
    const Picture::Color sky = picture.GetColor(0.75f, 0.75f);
    // Both places are the middle of their quarter and show the same point of the sky texture, once
    // filtered and once plain, so their red has to agree.
    EXPECT_NEAR(sky.r, red.r, 3);
    EXPECT_GT(sky.b, 50);
}

// This is mainly for the thread sanitizer.
TEST(Pictures, ThingsComeAndGo) {
    std::vector<KZSafePtr<KZGameObject3D>> balls;
    std::vector<KZSafePtr<KZPointLightObject>> lights;
    const Picture picture =
        Draw("coming",
             {.arguments = "-shadows 1", .width = 96, .height = 54, .frames = 100, .update = [&](u32 frame) {
                  // Moves from -150 in frame 0 to 147 in frame 99, with each ball placed 3 units
                  // beyond the last.
                  const KZVector3 position(static_cast<f32>(frame) * 3 - 150, -60, 14);
                  balls.push_back(AddBall(position));
                  lights.push_back(KZCreate<KZPointLightObject>());
                  lights.back()->SetPosition(position);
                  lights.back()->mRadius = 50;
                  // From frame 5 on, one ball and one light go for each that comes, so about five
                  // of each exist: frame 5 deletes those of frame 0.
                  if (frame >= 5) {
                      gpObjectManager->AddToDeleteList(balls[frame - 5]);
                      gpObjectManager->AddToDeleteList(lights[frame - 5]);
                  }
              }});
    EXPECT_EQ(picture.width, 96u);
}

} // namespace
