// photographer: plays a plan and saves pictures of it without the HUD. scripts/drawpictures.sh shows its use.

#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "game/gameplaymode/gameplaymode.h"
#include "game/gameplaymode/playerreticles.h"
#include "game/graphics/reticleobject.h"
#include "game/ui/gameui.h"
#include "tests/play/planplayer.h"
#include "tests/playerfolder.h"

#include <cstdio>
#include <sstream>

namespace {

constexpr const char* cUsage =
    "Usage: photographer PLAN.json FOLDER 'SECONDS COUNT INTERVAL' 'CAMERA' [game options]\n"
    "Saves COUNT pictures as FOLDER/000.png and so on, starting at SECONDS of play and INTERVAL frames "
    "apart.\n"
    "CAMERA is X Y Z of the eye and X Y Z of its target, or two such views for a move from one to the "
    "other.\n"
    "If it is empty, the player's camera is used.\n";

struct Shoot {
    std::filesystem::path mFolder;
    f32 mStartTime = 0.0f;
    u32 mCount = 0;
    u32 mInterval = 0;
    std::vector<KZVector3> mPlaces; // eye and target, at the start and then at the end
};

// Moves the camera between the first view and the last, which are the same when only one was
// given, so that it then stands still. The smoothstep curve starts and ends slowly: a progress of
// 0.25 gives 0.0625 * 2.5, about 0.16. places must hold at least one whole view.
void AimCamera(KZGameCamera* camera, const std::vector<KZVector3>& places, f32 progress) {
    const f32 eased = progress * progress * (3 - 2 * progress);
    const KZVector3 eye = places[0] + (places.end()[-2] - places[0]) * eased;
    const KZVector3 target = places[1] + (places.back() - places[1]) * eased;
    KZMatrix44 placement;
    placement.SetLookDirection((target - eye).GetNormalized(), KZVector3::cUnitZ);
    placement.SetTranslation(eye);
    camera->GetWorldPlacement().SetFromMatrix(placement);
    gpGraphicsManager->RequestScreenSegmentCamera(0, camera);
}

// Steps the play itself instead of awaiting it, so that it can act between two frames. plan, shoot
// and numTaken are held by reference across frames, so the caller must keep them alive.
GameScript TakePictures(const Plan& plan, const Shoot& shoot, u32* numTaken) {
    constexpr i32 cLeadIn = 30; // frames in which the HUD fades and the camera settles
    PlayResult result;
    GameScript play = PlayPlan(plan, {}, &result);
    const i32 first = static_cast<i32>(shoot.mStartTime / cFrameTime);
    KZGameCamera* camera = nullptr;
    // The count is tested first, so the play is not stepped again once the last picture is taken.
    for (; *numTaken < shoot.mCount && !play.Step(); co_await Frames(1)) {
        // Negative before the start time, which is why both sides are signed.
        const i32 frame = static_cast<i32>(result.mSteps) - first;
        if (frame < -cLeadIn || !IsPlaying())
            continue;
        gpGameUI->ShowHud(false);
        gpGameUI->HideSubtitle();
        for (const u32 user : {1u, 2u})
            if (ReticleObject* reticle = GetGameplayMode().GetReticles()->Get(user))
                reticle->SetVisible(false);
        if (!shoot.mPlaces.empty()) {
            camera = camera ? camera : KZCreate<KZGameCamera>();
            // The progress stays at 0 during the lead-in, so the camera waits at its first view.
            // With 5 pictures 10 frames apart, the last is due at 40 / 50 = 0.8 of the way.
            AimCamera(
                camera, shoot.mPlaces,
                static_cast<f32>(std::max(frame, 0)) / static_cast<f32>(shoot.mCount * shoot.mInterval));
        }
        // Only the few frames before a picture need drawing.
        const i32 next = static_cast<i32>(*numTaken * shoot.mInterval);
        gpGraphicsManager->SetDrawingEnabled(frame >= next - 3);
        if (frame >= next)
            SaveDrawnFrame(shoot.mFolder / KZFormat("%03u.png", (*numTaken)++).GetView());
    }
    co_await Frames(1);
}

} // namespace

int main(int argumentCount, char** arguments) {
    Shoot shoot;
    if (argumentCount >= 5) {
        shoot.mFolder = std::filesystem::absolute(arguments[2]);
        // Numbers that are absent or unreadable leave the interval at 0, which leads to the usage
        // text below, as does a short command line.
        std::istringstream(arguments[3]) >> shoot.mStartTime >> shoot.mCount >> shoot.mInterval;
        std::istringstream numbers(arguments[4]);
        // Six numbers give two places and twelve give four. One or two left over at the end are
        // dropped.
        for (KZVector3 place; numbers >> place.x >> place.y >> place.z;)
            shoot.mPlaces.push_back(place);
    }
    if (shoot.mInterval == 0 || shoot.mPlaces.size() % 2 != 0) {
        std::fputs(cUsage, stderr);
        return 2;
    }
    std::vector<std::string> errors;
    const std::optional<Plan> plan = ReadPlan(arguments[1], &errors);
    for (const std::string& error : errors)
        std::fprintf(stderr, "%s\n", error.c_str());
    if (!plan)
        return 2;

    std::filesystem::create_directories(shoot.mFolder);
    const TemporaryPlayerFolder playerFolder;
    const GameOptions options = {.mArguments = {arguments + 5, arguments + argumentCount}};
    u32 numTaken = 0;
    const int status = RunGame(options, [&] { return TakePictures(*plan, shoot, &numTaken); });
    // 1 stands for a failed game or for a play that ended before all the pictures were taken; 2 is
    // returned above for bad input.
    return status == 0 && numTaken == shoot.mCount ? 0 : 1;
}
