/*
 * Draws terrain, water, skies and markers, then tests the colours at chosen world points or the
 * difference between two pictures. Draw gets the game's arguments and up to three functions:
 * prepare builds the scene and returns false until it can be drawn, update changes the scene in a
 * frame, and finish lets go of assets. These functions share the test's local variables by
 * reference. After Draw has returned, View::See looks up the pixel of a world point, so it needs
 * the same View that prepared the camera.
 */
#include "engine/assets/kzdataassets.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzenginesettings.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/kzvisualcomponent.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/graphics/terrain/waterdrawable.h"
#include "engine/math/kzrays.h"
#include "engine/terrainwrapper/biomedescription.h"
#include "engine/terrainwrapper/terrainobject.h"
#include "engine/threads/kzjobqueue.h"
#include "game/graphics/beamdrawable.h"
#include "game/graphics/lightningeffect.h"
#include "game/graphics/reticleobject.h"
#include "game/graphics/skyboxdrawable.h"
#include "game/graphics/skyplanedrawable.h"
#include "tests/game/graphics/models/comparing.h"
#include "tests/game/graphics/scene.h"
#include "tests/game/graphics/view.h"

#include <gtest/gtest.h>

namespace {

// Creates a drawable. An object of the scene owns and submits it.
template <class Drawable>
Drawable* Show() {
    auto* drawable = KZCreate<Drawable>();
    KZCreate<KZGameObject3D>()->AddComponent<KZDrawableVisualComponent>()->SetDrawable(drawable);
    return drawable;
}

// Loads a terrain and adds water.
class Landscape {
public:
    // The pointer is kept, not the text, so the name must outlive the object, as a string literal
    // does.
    explicit Landscape(const char* biome = "Terrain/landfall.biome") : mBiome(biome) {}

    // Meant to be called until it returns true. The first call creates the terrain and the water
    // and requests the normal map. Later calls skip that, because mTerrain is set, and only look
    // whether both have loaded.
    bool Prepare() {
        if (!mTerrain) {
            mTerrain = KZCreate<TerrainObject>();
            mTerrain->SetBiomeFileName(mBiome);
            mWater = Show<WaterDrawable>();
            // The flat ground lies at -3, so the water shows only where the ground dips below -14.
            mWater->SetWaterHeight(-14);
            mWater->SetSurfaceColor({0.2f, 0.6f, 0.7f, 1});
            mNormalMap.Request("Textures/water_normal0.png");
            gpLightManager->SetSceneBounds({-2000, -2000, -60}, {2000, 2000, 400});
        }
        // Done in every call, not just the first, so that the water ends up with the texture that
        // the asset holds in the call that returns true.
        mWater->SetNormalMapA(mNormalMap->GetTexture());
        mWater->SetNormalMapB(mNormalMap->GetTexture());
        return mTerrain->IsReady() && mNormalMap->IsLoaded();
    }
    // Gives up the texture only. mTerrain stays set, so another Prepare would build nothing, and
    // each drawing needs a Landscape of its own.
    void Finish() { mNormalMap.Release(); }

    TerrainObject* mTerrain = nullptr;
    WaterDrawable* mWater = nullptr;

private:
    const char* mBiome;
    KZAssetReference<KZTextureAsset> mNormalMap;
};

TEST(Landscapes, ShowGroundWaterAndSkyInEveryMode) {
    for (const auto& [name, arguments] : cRenderModes) {
        SCOPED_TRACE(name);
        Landscape landscape;
        View view({700, -1350, 420}, {650, 100, 40});
        KZVector3 cliff;
        // Runs inside Draw and leaves the hit point in cliff for the checks after it. A failed
        // ASSERT_TRUE ends only this function, not the test.
        const auto update = [&](u32) {
            // Find the first steep place north of the flat area.
            KZRayPickResult ray;
            // The ray starts at a height of 90 and flies level, so it meets the terrain where a
            // slope has risen to 90. That is why the height at the hit must be close to 90.
            ray.mOrigin = {300, 600, 90};
            ray.mDirection = KZVector3::cUnitY;
            ASSERT_TRUE(landscape.mTerrain->HitTest(ray));
            cliff = ray.mHitPoint;
            EXPECT_NEAR(landscape.mTerrain->GetHeightAtWorldXY(cliff), 90, 4);
            EXPECT_NEAR(landscape.mTerrain->GetHeightAtWorldXY({}), -3, 0.1);
        };
        const Picture picture = Draw(
            std::string("landscape_") + name,
            {.arguments = arguments,
             .width = 640,
             .height = 360,
             .frames = 2,
             .isEmpty = true,
             .prepare = [&](KZGameCamera* camera) { return view.Prepare(camera) && landscape.Prepare(); },
             .update = update,
             .finish = [&] { landscape.Finish(); }});

        // The heights must match the surfaces, or See would pick a pixel beside the intended spot:
        // -3 is the flat ground and -14 the water level set in Prepare.
        const Picture::Color flat = view.See(picture, {500, -400, -3}),
                             pool = view.See(picture, {1290, -300, -14});
        EXPECT_GT(flat.r, 140);
        EXPECT_GT(flat.r, flat.b + 5);
        EXPECT_GT(pool.b, pool.r + 15);
        EXPECT_LT(view.See(picture, cliff).g, flat.g - 20);
        const Picture::Color horizon = picture.GetColor(0.5f, 0.1f); // the clear colour is blue
        EXPECT_GT(horizon.r, 215);
        EXPECT_GT(horizon.r, horizon.b + 10);
    }
}

// Each texture is red at its top and blue at its bottom. Its relief slopes down to the top on the left, and to the bottom
// on the right. The sun stands in the north.
TEST(Landscapes, ShowTexturesAndTheirReliefAsTheyWereDrawn) {
    constexpr u8 cColors[] = {255, 60, 60, 255, 255, 60, 60, 255, 60, 60, 255, 255, 60, 60, 255, 255};
    constexpr u8 cRelief[] = {128, 220, 220, 255, 128, 36, 220, 255, 128, 220, 220, 255, 128, 36, 220, 255};
    constexpr f32 cTileSize = 512;
    View view({256, 0, 1000}, {256, 256, 0});
    KZAssetReference<KZSerializedDataAsset> asset;
    TerrainObject* terrain = nullptr;
    const auto prepare = [&](KZGameCamera* camera) {
        asset.Request("Terrain/landfall.biome");
        if (!asset->IsLoaded())
            return false;
        if (!terrain) {
            auto* biome = dynamic_cast<BiomeDescription*>(asset->GetObject());
            // Every channel gets the same two textures and the same tile size, so the result does
            // not depend on which channels the biome uses at a spot. This comes before the terrain
            // is created from the biome.
            for (u32 i = 0; i < BiomeDescription::cMaxChannels; ++i) {
                const BiomeDescription::ChannelAssets& channel = biome->mChannelAssets[i];
                channel.mDiffuse->GetTexture()->Create2D(2, 2, KZTextureFormat::RGBA8, 0, 1, "", cColors);
                channel.mNormal->GetTexture()->Create2D(2, 2, KZTextureFormat::RGBA8, 0, 1, "", cRelief);
                biome->mTerrainChannels[i].mTileSize = cTileSize;
            }
            terrain = KZCreate<TerrainObject>();
            terrain->SetBiome(biome);
            KZDirectionalLightSettings sun;
            sun.mDirection = {40, 0, 0};
            gpLightManager->mSun->ApplySettings(sun);
        }
        return view.Prepare(camera);
    };
    const Picture picture =
        Draw("relief",
             {.arguments = "-gfx_quality 0 -terrain 1", .isEmpty = true, .prepare = prepare, .finish = [&] {
                  // The biome was taken from this asset by pointer, so the reference is held until
                  // the drawing is over.
                  asset.Release();
              }});
    // Turns a place within the tile into world units: x = 0.25 and y = 0.75 give (128, 384, -3),
    // the middle of the upper left texel.
    const auto see = [&](f32 x, f32 y) { return view.See(picture, {x * cTileSize, y * cTileSize, -3}); };
    const Picture::Color top = see(0.25f, 0.75f), bottom = see(0.25f, 0.25f);
    EXPECT_GT(top.r, top.b + 40);
    EXPECT_GT(bottom.b, bottom.r + 40);
    // Both points have the same colour in the texture, so only the relief can tell them apart. The
    // left one slopes down to the north, faces the sun and must be brighter.
    EXPECT_GT(top.r, see(0.75f, 0.75f).r + 40);
}

// When the sky, the sun and the camera turn together, the picture of a smooth sea stays the same.
TEST(Landscapes, ShowATurnedSkyInWaterAndFogToo) {
    const auto draw = [](f32 degrees) {
        const f32 turn = degrees * cDegreesToRadians;
        // The camera's target circles the origin: 0 degrees give (0, 300, 0), and 110 degrees give
        // about (-282, -103, 0).
        View view({0, 0, 60}, {-300 * std::sin(turn), 300 * std::cos(turn), 0});
        KZRef<KZTexture> smooth, colors;
        const auto prepare = [&](KZGameCamera* camera) {
            // The texture doubles as the mark that the scene has been built, so repeated calls
            // create nothing twice.
            if (!smooth) {
                constexpr u8 cSmooth[] = {128, 128, 255, 255};
                constexpr u8 cColors[] = {255, 90, 90,  255, 90,  255, 90, 255,
                                          90,  90, 255, 255, 255, 255, 90, 255};
                smooth = KZRef<KZTexture>::Adopt(gpGraphicsDevice->CreateTexture(KZTextureType::Flat));
                smooth->Create2D(1, 1, KZTextureFormat::RGBA8, 0, 1, "Smooth", cSmooth);
                colors = KZRef<KZTexture>::Adopt(gpGraphicsDevice->CreateTexture(KZTextureType::Flat));
                colors->Create2D(4, 1, KZTextureFormat::RGBA8, 0, 1, "Colors", cColors);
                auto* water = Show<WaterDrawable>();
                water->SetNormalMapA(smooth);
                water->SetNormalMapB(smooth);
                auto* sky = Show<SkyBoxDrawable>();
                sky->mRotationAngles.z = degrees;
                sky->SetTexture(colors);
                // The rotation is read after the angle has been set, so that the texture given to
                // the manager turns with the sky box.
                gpGraphicsManager->SetSkyTexture(colors, sky->GetRotation());
                KZDirectionalLightSettings sun;
                // The sun turns by the same angle as the sky and the camera. If one of them stayed
                // behind, the two pictures would differ.
                sun.mDirection = {42, 0, -50 + degrees};
                gpLightManager->mSun->ApplySettings(sun);
            }
            return view.Prepare(camera);
        };
        return Draw(KZFormat("sea_%g", static_cast<f64>(degrees)).GetUtf8Ptr(),
                    {.arguments = "-gfx_quality 0", .isEmpty = true, .prepare = prepare, .finish = [&] {
                         // Drops both textures while Draw is still running. Their destructors
                         // would do so only after it has returned.
                         smooth = colors = nullptr;
                     }});
    };
    // C++ does not fix which of the two drawings runs first, so neither may rely on the other.
    EXPECT_LT(Difference(draw(0), draw(110)).GetCount(), 100u);
}

TEST(Landscapes, ShowTheRockOfShadedCliffsAtTheLowestQuality) {
    // Returns how much neighbouring pixels differ.
    const auto getDetail = [](const std::string& quality) {
        Landscape landscape;
        View view({-300, 850, 300}, {-300, 1120, 60});
        const auto prepare = [&](KZGameCamera* camera) {
            return view.Prepare(camera) && landscape.Prepare();
        };
        const Picture picture = Draw("cliff_" + quality, {.arguments = "-gfx_quality 0 -terrain " + quality,
                                                          .isEmpty = true,
                                                          .prepare = prepare,
                                                          .finish = [&] { landscape.Finish(); }});
        f32 sum = 0;
        // A pixel has four bytes, so i stays on the red channel and i - 4 is the pixel before.
        // Starting at 4 keeps that index from wrapping below 0. The step from the end of one row
        // to the start of the next is counted too.
        for (size_t i = 4; i < picture.pixels.size(); i += 4)
            sum += static_cast<f32>(std::abs(picture.pixels[i] - picture.pixels[i - 4]));
        return sum;
    };
    // Only the terrain setting differs between the two. The lowest one must keep more than 80 % of
    // the detail of the next.
    EXPECT_GT(getDetail("0"), 0.8f * getDetail("1"));
}

// The terrain that throws the shadows is coarser than the one that is seen, and must not stand out from it.
TEST(Landscapes, ThrowNoShadowsOnCliffsThatFaceTheSun) {
    // The argument is the only thing that differs between the two pictures, so a shadow on a
    // sunlit cliff shows up as changed pixels.
    const auto draw = [](const std::string& shadows) {
        Landscape landscape("Terrain/saltgate.biome");
        View view({900, 0, 400}, {900, 700, 100});
        const auto prepare = [&](KZGameCamera* camera) {
            KZDirectionalLightSettings sun;
            sun.mDirection = {38, 0, 140};
            gpLightManager->mSun->ApplySettings(sun);
            // The landscape is asked only once the view is ready, so its loading may start some
            // calls later.
            return view.Prepare(camera) && landscape.Prepare();
        };
        return Draw("sunlit_" + shadows, {.arguments = "-gfx_quality 0 -shadows " + shadows,
                                          .isEmpty = true,
                                          .prepare = prepare,
                                          .finish = [&] { landscape.Finish(); }});
    };
    EXPECT_LT(Difference(draw("0"), draw("4")).GetCount(), 100u);
}

// The distances at which the level of detail changes move across the cliffs in front of a fixed camera. The water is far
// below the ground, so that it is visible only through cracks.
TEST(Landscapes, ChangeTheirLevelOfDetailWithoutCracksOrPops) {
    constexpr u32 cNumFrames = 24;
    Landscape landscape;
    View view({0, -900, 700}, {0, 1250, 60});
    std::vector<Picture> pictures;
    const auto prepare = [&](KZGameCamera* camera) {
        // A narrow view magnifies the cliffs. The target is about 2240 away, the square root of
        // 2150 * 2150 + 640 * 640.
        camera->SetFieldOfView(10);
        return view.Prepare(camera) && landscape.Prepare();
    };
    const auto update = [&](u32 frame) {
        // Replaces the -14 that Landscape::Prepare has set, so it has to come after it.
        landscape.mWater->SetWaterHeight(-300);
        TerrainSettings& settings =
            gGlobalSettings.load()->GetEngineSettings()->mGraphicsSettings.mTerrainSettings;
        // Goes from 1400 in frame 0 to 2550 in frame 23, and so passes the target, about 2240
        // away, near frame 17. The second distance stays 3000 farther out, beyond the cliffs.
        settings.mDistanceForLOD1 = 1400 + 50.0f * static_cast<f32>(frame);
        settings.mDistanceForLOD2 = settings.mDistanceForLOD1 + 3000;
        settings.mMaxHeightDeltaForLOD1 = settings.mMaxHeightDeltaForLOD2 = 1000;
        // Captures nothing, so that it can be passed as a plain function with the list as its
        // argument. It appends on the render thread, and the test reads the list only after Draw
        // has returned.
        const auto read = [](void* list, void*) {
            static_cast<std::vector<Picture>*>(list)->push_back(ReadBackBuffer());
        };
        // Frames 0 to 2 are left out, which leaves 21 of the 24.
        if (frame >= 3)
            gpJobQueue->AddJobToThread(cRenderThreadType, read, &pictures, nullptr);
    };
    Draw("detail", {"-forwardshading -gfx_quality 0", 320, 180, cNumFrames, true, prepare, update,
                    [&] { landscape.Finish(); }});

    // With too few pictures, the loop below would compare little or nothing and still pass.
    ASSERT_GT(pictures.size(), cNumFrames / 2);
    for (size_t i = 1; i < pictures.size(); ++i) {
        // A step may change fewer than 320 * 180 / 50 = 1152 pixels, or 2 %. That leaves room for
        // the morph but not for a pop. A pixel counts as changed when its green moves by more than
        // 12.
        int numChanged = 0, numBlue = 0;
        for (size_t at = 0; at < pictures[i].pixels.size(); at += 4) {
            const u8* pixel = &pictures[i].pixels[at];
            numChanged += std::abs(pixel[1] - pictures[i - 1].pixels[at + 1]) > 12;
            // Blue well above red means water seen through a crack.
            numBlue += pixel[2] > pixel[0] + 30;
        }
        // Without the morph, 13 % of the pixels jump. The morph itself changes up to 1.1 % in each step.
        EXPECT_LT(numChanged, 320 * 180 / 50) << i;
        EXPECT_LE(numBlue, 1) << i;
    }
}

TEST(Landscapes, ShowReticlesBeamsAndLightningInEveryMode) {
    // The second ring lies hidden, as one behind a tower does.
    constexpr KZVector3 cReticle = {-90, 0, -3}, cHiddenReticle = {-90, 70, -50}, cRim = {25.4f, 0, 0};
    for (const auto& [name, arguments] : cRenderModes) {
        SCOPED_TRACE(name);
        Landscape landscape;
        View view({0, -200, 200}, {0, 0, 0});
        KZAssetReference<KZTextureAsset> texture;
        LightningEffect* lightning = nullptr;
        const auto prepare = [&](KZGameCamera* camera) {
            texture.Request("Textures/beam_laser.png");
            return view.Prepare(camera) && landscape.Prepare() && texture->IsLoaded();
        };
        const auto update = [&](u32 frame) {
            // The reticles, the beam and the effect last, so they are created once and not in each
            // frame.
            if (frame == 0) {
                for (const auto& [place, state] : {std::pair(cReticle, ReticleState::UsableEmpty),
                                                   {cHiddenReticle, ReticleState::PathBlock}}) {
                    auto* reticle = KZCreate<ReticleObject>();
                    reticle->SetReticleSettings(0, true);
                    reticle->Place(place, state);
                }
                auto* beam = Show<BeamDrawable>();
                beam->mTextureFileName = "Textures/beam_laser.png";
                beam->mWidth = 10;
                beam->mTextureCycleDistance = 40;
                // The segments cover y from -50 to -10 and from 30 to 80, which leaves a gap
                // around y = 10. The beam is 10 wide, so x = -18 in the checks below is still on
                // it.
                beam->AddSegment({-20, -50, 10}, {-20, -10, 10});
                beam->AddSegment({-20, 30, 10}, {-20, 80, 10});
                beam->CommitSegments();
                lightning = Show<LightningEffect>();
            }
            // Bolts are added in every frame, whereas the beam keeps the segments committed in
            // frame 0.
            lightning->AddBolt({.mStart = {60, -60, 10},
                                .mEnd = {60, 90, 10},
                                .mColor = {0.2f, 0.3f, 1, 1},
                                .mIntensity = 4,
                                .mRadius = 1,
                                .mLineSize = 4});
            lightning->AddBolt({.mStart = {110, -60, 10},
                                .mEnd = {130, 90, 10},
                                .mColor = {0.5f, 0.6f, 1, 1},
                                .mIntensity = 4,
                                .mRadius = 25,
                                .mLineSize = 0.8f,
                                .mBranchProbability = 0.3f});
        };
        const auto finish = [&] {
            landscape.Finish();
            texture.Release();
        };
        const Picture picture =
            Draw(std::string("markers_") + name, {arguments, 640, 360, 3, true, prepare, update, finish});

        const Picture::Color free = view.See(picture, cReticle + cRim);
        const Picture::Color blocked = view.See(picture, cHiddenReticle + cRim);
        EXPECT_GT(free.g, free.r + 40);
        EXPECT_GT(blocked.r, blocked.g + 60);
        // The segments of a beam are not joined.
        const Picture::Color beam = view.See(picture, {-18, -30, 10}), gap = view.See(picture, {-18, 10, 10});
        // Red minus blue is compared between the two places, so that the colour of the ground
        // behind them does not decide the result.
        EXPECT_GT(beam.r - beam.b, gap.r - gap.b + 20);
        // This bolt has a radius of only 1 and so strays little from its line, which lets a fixed
        // point find it. The other one, with a radius of 25, is drawn but not checked.
        const Picture::Color bolt = view.See(picture, {60, 10, 10});
        EXPECT_GT(bolt.b, bolt.r + 20);
    }
}

TEST(Landscapes, KeepTheSkyPlaneInFrontOfTheCamera) {
    View view({500, 500, 10}, {0, 500, 10});
    KZAssetReference<KZTextureAsset> texture;
    const auto prepare = [&](KZGameCamera* camera) {
        texture.Request("Terrain/rock.png");
        if (!view.Prepare(camera) || !texture->IsLoaded())
            return false;
        // Created only once the texture has loaded, because the plane is given it just this once.
        auto* plane = Show<SkyPlaneDrawable>();
        plane->mTexture = texture->GetTexture();
        // The camera looks west from x = 500, so the plane stands at x = 300. Its centre is at z =
        // 10 + 40 = 50, and it covers y from 480 to 520.
        plane->mDistance = 200;
        plane->mHalfSize = 20;
        plane->mVerticalOffset = 40;
        return true;
    };
    const Picture picture =
        Draw("sky_plane", {.arguments = "-gfx_quality 0", .isEmpty = true, .prepare = prepare, .finish = [&] {
                               texture.Release();
                           }});
    // The first point is the centre of the plane. The second lies 10 beyond its edge and shows the
    // bluer background.
    EXPECT_LT(view.See(picture, {300, 500, 50}).b, view.See(picture, {300, 530, 50}).b - 40);
}

} // namespace
