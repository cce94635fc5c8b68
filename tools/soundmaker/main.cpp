// soundmaker SOURCE BANK: makes a sound bank.
// soundmaker play BANK EVENT [WAV]: plays an event of the bank, or writes it into a WAV file.
// soundmaker list BANK: prints the length and the level of every sound.

#include "host/sound/player.h"
#include "tools/soundmaker/bankmaker.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <thread>

namespace {

using host::sound::Player;

int Play(const char* path, const char* event, const char* wave) {
    std::string error;
    // Without a WAV path the player uses the speakers; with one, this loop fetches the sound
    // through Render.
    const std::unique_ptr<Player> player =
        Player::Open(wave ? Player::Output::Rendered : Player::Output::Speakers, error);
    // The name given to the bank here is the first part of the event path below, so the two must
    // agree.
    if (!player || !player->AddSoundBank(path, "bank") ||
        !player->EnqueueEvent(std::string("bank/") + event, {})) {
        std::fprintf(stderr, "%s: %s\n", path, player ? player->GetLastError().c_str() : error.c_str());
        return 1;
    }
    // Frames in 10 milliseconds at 44100 hertz, the same time as the sleep below.
    constexpr u32 cBlock = 441;
    std::vector<i16> sound;
    // The limit is one minute of stereo, 5292000 values, which ends the file of a looping event.
    // With speakers the vector stays empty, so the loop runs until the event ends.
    for (bool isPlaying = true; isPlaying && sound.size() < 44100 * 2 * 60;) {
        player->BeginPass();
        player->CompletePass();
        const std::vector<host::sound::InstanceInfo> instances = player->GetInstances();
        isPlaying = !instances.empty();
        // While the sound is pending, the loop waits instead of rendering, or the file would begin
        // with silence. instances[0] is read only if the list is not empty.
        const bool isDecoding = isPlaying && instances[0].status == host::sound::Status::Pending;
        if (wave && !isDecoding) {
            sound.resize(sound.size() + cBlock * 2);
            // Renders into the block just added at the end, two values per frame.
            player->Render(sound.data() + sound.size() - cBlock * 2, cBlock);
        } else {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    }
    if (wave && !host::sound::WriteWave(wave, sound)) {
        std::fprintf(stderr, "%s: cannot be written\n", wave);
        return 1;
    }
    return 0;
}

int List(const char* path) {
    std::string error;
    const std::optional<host::sound::Bank> bank = host::sound::ReadBank(path, error);
    if (!bank) {
        std::fprintf(stderr, "%s: %s\n", path, error.c_str());
        return 1;
    }
    std::printf("%-40s %8s %8s %8s\n", "sound", "seconds", "peak dB", "mean dB");
    for (const host::sound::StoredSample& sample : bank->samples) {
        const std::optional<host::sound::Pcm> pcm = host::sound::Decode(sample);
        if (!pcm)
            continue;
        // Starting at 1 instead of 0 keeps the logarithms finite for silence, whose peak then
        // prints as -90.3 dB.
        f64 peak = 1, sum = 1;
        for (const i16 value : pcm->values) {
            peak = std::max(peak, std::abs(static_cast<f64>(value)));
            sum += static_cast<f64>(value) * value;
        }
        const f64 count = static_cast<f64>(pcm->values.size());
        // The values of all channels are counted together: 88200 values in stereo at 44100 hertz
        // are 1 second. The peak is an amplitude and takes 20 times the logarithm; the mean is of
        // squares and takes 10 times.
        std::printf("%-40s %8.2f %8.1f %8.1f\n", sample.name.c_str(), count / pcm->channels / pcm->rate,
                    20 * std::log10(peak / 32768), 10 * std::log10(sum / count / 32768 / 32768));
    }
    return 0;
}

} // namespace

int main(int count, char** arguments) {
    if (count >= 4 && std::strcmp(arguments[1], "play") == 0)
        return Play(arguments[2], arguments[3], count > 4 ? arguments[4] : nullptr);
    if (count == 3 && std::strcmp(arguments[1], "list") == 0)
        return List(arguments[2]);
    // Wrong usage returns 2, and failed work returns 1.
    if (count != 3) {
        std::fputs("soundmaker SOURCE BANK | play BANK EVENT [WAV] | list BANK\n", stderr);
        return 2;
    }
    const soundmaker::BankResult result = soundmaker::MakeBank(arguments[1]);
    for (const std::string& error : result.errors)
        std::fprintf(stderr, "%s\n", error.c_str());
    // Leaves before the output is opened, so a source with mistakes does not overwrite an existing
    // bank.
    if (!result.errors.empty())
        return 1;
    std::ofstream file(arguments[2], std::ios::binary);
    file << result.bytes;
    // Closing writes out what is still buffered, so the check below also notices a failure at that
    // point.
    file.close();
    if (!file)
        std::fprintf(stderr, "%s: cannot be written\n", arguments[2]);
    return file ? 0 : 1;
}
