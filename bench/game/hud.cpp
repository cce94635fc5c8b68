// The HUD of a busy wave must take a small part of a step, and few draw calls.

#include "bench/ratio.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/mobs/mobsystem.h"
#include "game/ui/gameui.h"
#include "game/ui/hud/hudpanels.h"
#include "host/movies/drawlist.h"
#include "host/movies/movie.h"
#include "tests/play/planplayer.h"
#include "tests/playerfolder.h"

namespace {

// Plays a mission into its second wave, opens the mob info and a subtitle, then times the HUD
// alone. Each of nine turns feeds a hundred steps of changing figures to the panels and advances
// the movie after each step. The script does not yield inside a turn, so no frame of the game is
// timed with it.
constexpr i32 cStepsInTurn = 100;

// Every figure changes in every step, which is more than any wave does.
void AdvanceHud(host::movies::Movie* movie, i32 step) {
    const f32 time = GetSessionMissionSystem()->GetElapsedTime() + static_cast<f32>(step) * cFrameTime;
    gpGameUI->GetStatusPanel()->SetResourceCount(400 + step);
    // These are integer divisions: over a turn the first figure falls from 12 to 3 and the second
    // climbs from 0 to 4.
    gpGameUI->GetStatusPanel()->SetCoreStatus(12 - step / 10, step / 20);
    gpGameUI->GetReconPanel()->SetWaveTime(time, cFrameTime);
    gpGameUI->GetReconPanel()->SetSpecialWeaponStatus(false, static_cast<f32>(step) / cStepsInTurn,
                                                      KZFormat("0:%02d", step / 33));
    gpGameUI->GetScorePanel()->SetPlayerScore0(KZFormat("%d", 1000 + 7 * step));
    // True at steps 0, 33, 66 and 99, so a turn draws the graph four times.
    if (step % 33 == 0)
        gpGameUI->GetScorePanel()->GetGraph()->DrawGraph();
    movie->Advance(cFrameTime);
}

} // namespace

int main() {
    const TemporaryPlayerFolder folder;
    return RunGame({.mArguments = {"-noflythrough", "-windowsize", "1920", "1080"}}, []() -> GameScript {
        const MissionChoice landfall = {"Beta/Landfall.mission"};
        co_await StartMission(landfall);
        TryAction({.mPlace = {-150.0f, 60.0f}, .mName = "gun"}); // The waves wait for the first tower.
        // Asking for more than three mobs also ensures that back() below has one to show.
        co_await Until([] {
            return GetSessionMissionSystem()->GetWaveNumber() == 2 && gMobSystem->GetMobs().size() > 3;
        });
        gpGameUI->ShowMobInfo(true, 1, gMobSystem->GetMobs().back());
        gpGameUI->ShowSubtitle("Maren", "$MISSION_LANDFALL_DESC", 60.0f);
        co_await Frames(10);

        host::movies::Movie* movie = gpUIManager->GetRootMovie();
        double best = 1e30;
        for (u32 turn = 0; turn < 9; ++turn) {
            best = std::min(best, bench::Seconds([&] {
                                for (i32 step = 0; step < cStepsInTurn; ++step)
                                    AdvanceHud(movie, step);
                            }));
        }
        // With a step of 0.03 s, the 0.03 here stands for 0.9 ms per advance, or 90 ms per turn.
        bench::Report("advancing the full HUD, as a part of a step", best / cStepsInTurn / cFrameTime, 0.03);
        bench::Report("draw calls of the full HUD",
                      static_cast<double>(movie->GetDisplay()->GetNewest()->batches.size()), 16.0);
    });
}
