// What the player's input costs a frame: nothing worth measuring while nobody touches anything, and little under
// a thousand events a second.

#include "bench/ratio.h"
#include "engine/core/app/kzengineclasses.h"
#include "engine/deviceio/kzusermanager.h"
#include "engine/threads/kzframejob.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/deviceio/kzdevicemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/deviceio/kzinputlayermanager.h"
#include "engine/ui/kzuimanagerscaleform.h"
#include "engine/utilities/debug/kzinputrecorder.h"

namespace {

constexpr u32 cNumFrames = 10'000;
constexpr double cFrame = 1.0 / 60.0;

// Takes every button and so keeps it from the game, which is not there.
class Screen : public KZUISceneScaleform {
    // Says yes to everything asked of it, so that it takes part for whichever player a button
    // comes from.
    bool IsVisible() const override { return true; }
    bool IsForPlayer(u32) const override { return true; }
    bool HandleButton(u32, bool) override { return true; }
};

// Reports how many thousandths of a frame's time go into its input.
void Measure(const char* name, double goal, host::window::Input* input, u32 eventsPerFrame) {
    // The best of nine turns counts, which leaves out turns that something else on the machine
    // disturbed.
    double best = 1e30;
    for (int turn = 0; turn < 9; ++turn) {
        best = std::min(best, bench::Seconds([=] {
                            for (u32 frame = 0; frame < cNumFrames; ++frame) {
                                // Events come in pairs, a press and a release of one key, before
                                // the next key's turn. With 17 events, the last, i = 16, presses
                                // the key at Keyboard_A + 8 and has no release after it.
                                for (u32 i = 0; i < eventsPerFrame; ++i)
                                    input->SetKey(static_cast<u8>(Keyboard_A + i / 2), i % 2 == 0);
                                // The devices are updated before the layers, so that a frame's
                                // events are read in that same frame.
                                gpDeviceManager->Update(static_cast<f32>(cFrame));
                                gpInputLayerManager->Update(static_cast<f32>(cFrame));
                            }
                        }));
    }
    std::printf("%s: %.2f us\n", name, best / cNumFrames * 1e6);
    // 0.1 s for 10,000 frames is 10 us a frame, or 0.6 thousandths of a sixtieth of a second.
    bench::Report(name, best / cNumFrames / cFrame * 1000.0, goal);
}

} // namespace

// Builds by hand the part of the engine that input passes through. The global pointers refer to
// objects on this stack, which have to stay until the last measurement is over. Each pointer is
// set as soon as its object exists, so that what is built later can find it.
int main() {
    const KZFrameJobScope scope(KZFrameJob::Update);
    InstallEngineFactories();
    KZClassTypes::Create();
    KZGameManager game(nullptr);
    gpGameManager = &game;
    KZInputRecorder recorder(0.0f);
    gpInputRecorder = &recorder;
    KZInputTable inputs;
    gpInputTable = &inputs;
    KZInputBindingTable bindings;
    gpInputBindingTable = &bindings;
    KZUIManagerScaleform userInterface;
    gpUIManager = &userInterface;
    KZUserManager users;
    gpUserManager = &users;

    host::window::Input input;
    input.SetActive(true);
    // Gives each pad an empty state, with nothing pressed.
    for (u32 pad = 0; pad < cNumGamepads; ++pad)
        input.SetPad(pad, {});
    KZKeyboardHandler keyboard(&input);
    KZMouseHandler mouse(&input);
    KZXboxGamepadHandler pads(&input);
    KZDeviceManager devices;
    gpDeviceManager = &devices;
    const KZManagerInitParams params = {
        .mKeyboardHandler = &keyboard, .mMouseHandler = &mouse, .mGamepadHandler = &pads};
    devices.Initialize(&params);
    KZInputLayerManager layers;
    gpInputLayerManager = &layers;
    Screen screen;
    layers.AddListener(&screen, "HUD");

    Measure("input of a quiet frame, in thousandths of it", 1.0, &input, 0);
    // 17 events in each of 60 frames make 1,020 a second.
    Measure("input of a frame at 1000 events a second, in thousandths", 1.0, &input, 17);
}
