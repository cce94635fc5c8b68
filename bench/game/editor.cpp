// The editor in a level of 1,000 blocks and in one of 20,000: the hover test, a stamp, and deleting everything.

#include "bench/ratio.h"
#include "engine/core/kzgamemanager.h"
#include "engine/deviceio/kzdevicemanager.h"
#include "game/core/blocks/block.h"
#include "game/core/world/gameworld.h"
#include "game/editormode/editormode.h"
#include "host/window/window.h"
#include "tests/play/gamedriver.h"
#include "tests/playerfolder.h"

namespace {

constexpr u32 cFloor = 2, cPad = 10, cRoad = 14;

struct Times {
    double mHover = 1e30, mStamp = 1e30, mDelete = 1e30;
};

EditorMode& Editor() {
    return *static_cast<EditorMode*>(gpGameManager->GetMode(KZApplicationModeId::Editor));
}

Until Settled() {
    return Until([frames = 0]() mutable { return ++frames > 3 && !Editor().IsBusy(); });
}

// The place counts blocks, which are two voxels wide.
void Stamp(i32 x, i32 y, i32 z, bool connectRoad = false) {
    Editor().GetBrush().MoveTo(CellCentre({2 * x, 2 * y, z}), 30, false);
    Editor().StampBrush(connectRoad);
}

// Makes a level of tiles around the origin. Each has 100 blocks: floor, pads, and a road of ten points above them.
void MakeLevel(i32 columns, i32 rows) {
    for (i32 i = 0; i < 100; ++i) {
        const bool isRoad = i >= 90;
        Editor().SetBrushToBlock(isRoad ? cRoad : i % 7 == 0 ? cPad : cFloor);
        if (isRoad)
            Stamp(i < 95 ? 2 * (i - 90) : 2 * (99 - i), i < 95 ? 2 : 6, 2, true);
        else
            Stamp(i % 10, i / 10, 0);
    }
    Editor().InvertSelection();
    Editor().TakeSelectionIntoBrush(true);
    for (i32 tile = 0; tile < columns * rows; ++tile)
        Stamp(10 * (tile % columns) - 5 * columns, 9 * (tile / columns) - 9 * rows / 2, 0);
    Editor().SetEditState(EditorEditState::Select);
}

// Sweeps the cursor over the middle of the window, which both levels fill. Returns the seconds that the hover tests take.
double HoverAround() {
    host::window::Window& window = *gpGameManager->GetWindow();
    u32 hits = 0;
    double seconds = 0;
    for (i32 i = 0; i < 400; ++i) {
        window.SetCursorPosition({440 + 20 * (i % 20), 260 + 10 * (i / 20)});
        gpDeviceManager->Update(0); // The editor sees the cursor's position at the start of the frame.
        seconds += bench::Seconds([] { Editor().UpdateHover(); });
        hits += Editor().GetHover() && !Editor().GetHover()->mIsOnPlane;
    }
    window.SetCursorPosition({-1, -1});
    if (hits < 200)
        std::abort();
    return seconds;
}

GameScript MeasureLevel(i32 columns, i32 rows, Times* times) {
    const auto keepBest = [](double* best, auto code) { *best = std::min(*best, bench::Seconds(code)); };
    Editor().RequestNewLevel();
    co_await Settled();
    MakeLevel(columns, rows);
    co_await Settled();
    const std::size_t count = Editor().GetGameWorld()->mBlocks.size();

    for (u32 turn = 0; turn < 9; ++turn)
        times->mHover = std::min(times->mHover, HoverAround());
    Editor().SetBrushToBlock(cPad);
    for (i32 turn = 0; turn < 9; ++turn) {
        keepBest(&times->mStamp, [=] {
            Stamp(turn, 0, 4);
            Editor().TakeRequestedCheckpoint();
        });
        co_await Frames(1);
    }
    for (u32 turn = 0; turn < 3; ++turn) {
        Editor().ClearSelection();
        Editor().InvertSelection();
        keepBest(&times->mDelete, [] {
            Editor().DeleteSelectedBlocks(true);
            Editor().TakeRequestedCheckpoint();
        });
        co_await Settled();
        Editor().Undo();
        co_await Settled();
    }
    std::printf("%zu blocks: hover %.1f us, stamp %.0f us, deleting all %.1f ms\n", count,
                times->mHover / 400 * 1e6, times->mStamp * 1e6, times->mDelete * 1e3);
}

GameScript Measure() {
    Times small, large;
    co_await Settled();
    co_await MeasureLevel(5, 2, &small);
    co_await MeasureLevel(20, 10, &large);
    bench::Report("editor: picking among 20,000 blocks against 1,000", large.mHover / small.mHover, 3.0);
    bench::Report("editor: a stamp and its checkpoint at 20 times the size", large.mStamp / small.mStamp,
                  20.0);
}

} // namespace

int main() {
    const TemporaryPlayerFolder folder;
    return RunGame({.mArguments = {"-mode", "EditorMode", "-windowsize", "1280", "720"}}, &Measure);
}
