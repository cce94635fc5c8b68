// Roads, and what the game paints onto the level, as they appear in a running mission.

#include "engine/math/kzrays.h"
#include "engine/messages/kztowerpayloads.h"
#include "game/core/paths/heatmapdrawable.h"
#include "game/core/paths/mobpathdrawable.h"
#include "game/core/roads/roadblock.h"
#include "game/core/roads/roadedge.h"
#include "game/core/roads/roadedgedrawable.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/weapons/specialweapon.h"
#include "game/gameplaymode/playerreticles.h"
#include "game/graphics/reticleobject.h"
#include "tests/display.h"
#include "tests/game/gameplaymode/devices.h"
#include "tests/game/gameplaymode/landfall.h"
#include "tests/game/gameplaymode/takepicture.h"
#include "tests/host/window/virtualpad.h"
#include "tests/game/graphics/view.h"

// The leak checker calls this. One test opens a window, whose libraries keep some memory to the end.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libSDL2\nleak:libdbus";
}

namespace {

// The pixel at a place in the world.
Picture::Color See(const Picture& picture, const KZVector3& place) {
    return SeeThrough(GetGameplayMode().GetCamera()->GetViewProjectionMatrix(), picture, place);
}

template <class Condition>
int CountPixels(const Picture& picture, Condition&& condition) {
    int count = 0;
    for (size_t i = 0; i < picture.pixels.size(); i += 4)
        count += condition(Picture::Color{picture.pixels[i], picture.pixels[i + 1], picture.pixels[i + 2]});
    return count;
}

bool IsRoadBuilt() {
    const RoadEdge* edge = GetSessionWorld()->mRoadBlocks[0]->GetRoadEdges()[0];
    return !edge->GetDrawable()->GetMeshes().empty();
}

TEST(Markers, ShowRoadsPadsRoutesHeatAndRangeInEveryMode) {
    for (const auto& [name, arguments] : cRenderModes) {
        SCOPED_TRACE(name);
        std::istringstream words(std::string(arguments) + " -windowsize 960 540");
        const auto script = [name]() -> GameScript {
            // Two places on the road, off the arrows that run along its middle, and the pads beside them. Missiles fly over
            // the boost tower that stands between them and the road.
            const KZVector3 west(-348, 60, 3), east(194, -160, 3), nearer(194, -190, 3),
                eastPad(270, -210, 0);
            const KZVector2 westPad(-270, 60), missilePad(-150, 60);
            GetLandfall().mTowerTypeArrayMeaning = TowerTypeArrayMeaning::NoRestriction;
            co_await StartMission(cLandfall);
            co_await Until(IsRoadBuilt);
            gpGameUI->ShowHud(false);
            EXPECT_TRUE(TryAction({.mPlace = westPad, .mName = "boost"}));
            EXPECT_TRUE(TryAction({.mPlace = missilePad, .mName = "missile"}));
            co_await Within(10, "the towers", [&] {
                const Tower* missiles = FindPad(missilePad)->GetOccupantTower();
                return missiles && missiles->IsDeployed() && FindPad(westPad)->CanBuild();
            });
            Picture plain, marked;
            co_await TakePicture(std::string("level_") + name, &plain);
            const Picture::Color road = See(plain, east), sand = See(plain, east + KZVector3(-74, 70, -6));
            EXPECT_LT(road.r - road.b, sand.r - sand.b - 15);
            const auto isRoute = [](const Picture::Color& c) {
                return c.r > 215 && c.g > 180 && c.r > c.b + 100;
            };
            const auto isMark = [](const Picture::Color& c) { return c.g > 185 && c.g > c.r + 70; };
            const int routePixels = CountPixels(plain, isRoute), markPixels = CountPixels(plain, isMark);

            KZMessageData_TowerUIOverChanged hover;
            hover.mBlockHandle = GetSessionWorld()->FindBuildableBlockAt(eastPad)->GetHandle();
            hover.mTowerTypeName = "gun";
            hover.mFireOffset = 40;
            hover.mMaxRange = 97; // It reaches the road from the tower's foot, and would not from its muzzle.
            hover.mMinRange = 85;
            KZPost<MessageType::TowerUIOverChanged>(cNoHandle, cSubscribers, hover);
            for (Block* pad : GetSessionWorld()->mBuildableBlocks)
                pad->mPlayerPermissions = 2; // the second player's, who is not there
            for (MobPathDrawable* path : GetGameplayMode().GetPaths().GetPathDrawables())
                path->SetEnabled(false);
            co_await TakePicture(std::string("range_") + name, &marked);
            EXPECT_GT(routePixels, CountPixels(marked, isRoute) + 50);
            EXPECT_GT(markPixels, CountPixels(marked, isMark) + 200);
            const auto getGreen = [](const Picture::Color& color) { return color.g - color.r; };
            EXPECT_GT(getGreen(See(marked, east)), getGreen(road) + 6);
            for (const KZVector3& place : {west, nearer})
                EXPECT_NEAR(getGreen(See(marked, place)), getGreen(See(plain, place)), 3);

            KZPost<MessageType::TowerUIOverChanged>(cNoHandle, cSubscribers,
                                                    KZMessageData_TowerUIOverChanged());
            GetGameplayMode().GetHeatMap()->SetVisible(true);
            co_await TakePicture(std::string("heat_") + name, &marked);
            EXPECT_GT(See(marked, west).r, See(marked, west).g + 50);
            EXPECT_GT(See(marked, east).b - See(marked, east).r, road.b - road.r + 20);
        };
        Play(script, {std::istream_iterator<std::string>(words), {}});
    }
}

TEST(Markers, ShowTheReticlesThePathGraphAndTheChargeOfTheSpecialWeapon) {
    const auto script = []() -> GameScript {
        MissionChoice choice = cLandfall;
        choice.mCommander = "maren";
        co_await StartMission(choice);
        gpGameUI->ShowHud(false);
        Build("gun", 0);
        const SpecialWeapon* weapon = gTowerSystem->GetActiveSpecialWeapon();
        co_await Within(200, "the weapon", [=] { return weapon->GetState() == SpecialWeaponState::Ready; });
        Picture plain, marked;
        co_await TakePicture("before_charge", &plain);

        // Two players at one machine must be able to tell their reticles apart.
        const KZVector3 centre = GetGameplayMode().GetReticles()->Get(1)->GetPosition();
        GetGameplayMode().GetReticles()->Get(1)->SetReticleSettings(0, false);
        co_await TakePicture("second_reticle", &marked);
        const auto countChanges = [&](const KZVector3& side) {
            int changes = 0;
            for (f32 radius = 23; radius < 30; radius += 0.5f) { // The marks within the ring turn.
                const KZVector3 place = centre + side * radius;
                changes += std::abs(See(marked, place).g - See(plain, place).g) > 30;
            }
            return changes;
        };
        EXPECT_GT(countChanges(KZVector3::cUnitX), 2);
        EXPECT_EQ(countChanges(KZVector3::cUnitY), 0);

        GetDevices().SetKey(Keyboard_L, true);
        co_await Frames(16);
        co_await TakePicture("charge", &marked);
        EXPECT_EQ(weapon->GetState(), SpecialWeaponState::Charging);
        const auto isCharge = [](const Picture::Color& c) { return c.r > c.g + 45 && c.g > c.b; };
        EXPECT_GT(CountPixels(marked, isCharge), CountPixels(plain, isCharge) + 300);
        GetDevices().SetKey(Keyboard_L, false);

        gPathSystem->ToggleShowPathEdges();
        gPathSystem->ToggleShowCollapsedPaths();
        co_await TakePicture("path_graph", &marked);
        const auto isEdge = [](const Picture::Color& c) { return c.r > c.b + 120 && c.g >= c.r - 5; };
        const auto isShortcut = [](const Picture::Color& c) { return c.b > c.r + 120 && c.g >= c.b - 5; };
        EXPECT_GT(CountPixels(marked, isEdge), CountPixels(plain, isEdge) + 200);
        EXPECT_GT(CountPixels(marked, isShortcut), CountPixels(plain, isShortcut) + 200);
    };
    Play(script, {"-windowsize", "960", "540", "-gfx_quality", "0"});
}

TEST(Markers, TheReticleFollowsAPadThatIsPluggedIn) {
    // Only a game with a window opens pads. This display has no window manager to give that window the focus.
    if (!OpenTestDisplay("320x180"))
        GTEST_SKIP() << "There is no Xvfb.";
    SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
    const auto script = []() -> GameScript {
        co_await StartMission(cLandfall);
        const ReticleObject& reticle = *GetGameplayMode().GetReticles()->Get(1);
        const KZVector3 start = reticle.GetPosition();
        const KZVector3 right = GetGameplayMode().GetCamera()->GetWorldPlacement().mRight;
        GetDevices();
        VirtualPad pad;
        // The main thread reads the pad at a pace of its own, and SDL reports only changes, so the stick trembles.
        u32 frame = 0;
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(3);
        co_await Until([&] {
            pad.Move(SDL_CONTROLLER_AXIS_LEFTX, static_cast<i16>(32767 - ++frame % 7 * 1000));
            return (reticle.GetPosition() - start).Length() > 100 ||
                   std::chrono::steady_clock::now() > deadline;
        });
        EXPECT_GT((reticle.GetPosition() - start).Dot(right), 95);
    };
    const TemporaryPlayerFolder folder;
    EXPECT_EQ(
        RunGame({.mArguments = {"-noflythrough", "-windowsize", "320", "180"}, .mUsesDisplay = true}, script),
        0);
}

TEST(Markers, RoadsCatchRaysAndMoveWithTheirBlocks) {
    Play([]() -> GameScript {
        co_await StartMission(cLandfall);
        co_await Until(IsRoadBuilt);
        RoadBlock* first = GetSessionWorld()->mRoadBlocks[0];
        RoadEdge* edge = first->GetRoadEdges()[0];
        const KZVector3 above = edge->EvaluatePath(100).mPosition + KZVector3(0, 3, 500);
        const auto cast = [&](bool isPrecise) {
            KZRayPickResult ray;
            ray.mOrigin = above;
            ray.mDirection = -KZVector3::cUnitZ;
            EXPECT_TRUE(isPrecise ? edge->RayTest(ray, true)
                                  : GetSessionWorld()->RayCast(ray, cRayCast_Roads));
            EXPECT_EQ(ray.mObjectHit, edge);
            return ray.mHitPoint.z;
        };
        EXPECT_NEAR(cast(false), 0, 0.01);
        EXPECT_NEAR(cast(true), 0, 1.6); // on a slab

        const RoadEdgeMesh* mesh = edge->GetDrawable()->GetMeshes()[0];
        for (Block* block : GetSessionWorld()->mRoadBlocks)
            block->SetPlacement(block->GetPosition() + KZVector3(0, 0, 30),
                                block->GetWorldPlacement().mForward);
        co_await Frames(2);
        EXPECT_NEAR(cast(false), 30, 0.01);
        EXPECT_EQ(edge->GetDrawable()->GetMeshes()[0], mesh);
    });
}

} // namespace
