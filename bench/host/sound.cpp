/*
 * Writes a sound bank with one looping tone to a temporary file, plays it 64 times at once, and
 * relates the processor time this takes to the ten seconds of sound produced.
 */
#include "bench/ratio.h"
#include "host/sound/player.h"

#include <ctime>
#include <filesystem>
#include <fstream>
#include <vector>

using namespace host::sound;

// 64 positional voices with a pass every 1/60 s, as the share of one core that ten seconds of them take.
int main() {
    Bank bank;
    bank.samples.push_back({"tone", false, 44100, 1, std::vector<u8>(88200, 40)});
    Event& event = bank.events.emplace_back();
    event.name = "loop";
    event.loop = true;
    event.layers.push_back({{0}, 0.1f, Layer::Follow::Nothing, {}});
    const std::string path = std::filesystem::temp_directory_path() / "bench.msscmp";
    std::string error;
    // The temporary stream closes at the end of this statement, so the file is complete before it
    // is loaded.
    std::ofstream(path, std::ios::binary) << WriteBank(bank);
    const std::unique_ptr<Player> player = Player::Open(Player::Output::Rendered, error);
    player->AddSoundBank(path, "bench");
    std::filesystem::remove(path);
    for (u32 i = 0; i < 64; ++i) {
        const Vector position{static_cast<f32>(i) * 10, 200, 0};
        player->EnqueueEvent("bench/loop", {}, &position);
    }

    // At 44,100 Hz, 735 stereo frames last 1/60 s, so 600 passes make ten seconds.
    std::vector<i16> sound(735 * 2);
    const std::clock_t begin = std::clock();
    for (u32 frame = 0; frame < 600; ++frame) {
        player->BeginPass();
        bench::Keep(player->GetInstances().size());
        player->CompletePass();
        player->Render(sound.data(), 735);
    }
    // std::clock counts processor time, not waiting. 0.3 s of it gives 0.03, which just meets the
    // goal.
    const double seconds = static_cast<double>(std::clock() - begin) / CLOCKS_PER_SEC;
    bench::Report("64 voices, share of one core", seconds / 10.0, 0.03);
}
