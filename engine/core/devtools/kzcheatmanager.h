#pragma once

#include "engine/core/kzmanager.h"

#include <atomic>

// The values are the cheat codes. All cheats are off at start-up.
enum class KZCheat : u32 {
    ShowFrameRate = 1,
    DontRenderParticles = 2,
    DontUpdateParticles = 3,
    UncapturableCores = 11,
    InvulnerableMobs = 12,
};
constexpr KZCheat cCheats[] = {KZCheat::ShowFrameRate, KZCheat::DontRenderParticles,
                               KZCheat::DontUpdateParticles, KZCheat::UncapturableCores,
                               KZCheat::InvulnerableMobs};

// Switches for developers and testers. They are changed in the Update job and may be read from any job.
class KZCheatManager : public KZManager {
public:
    bool IsCheatOn(KZCheat cheat) const;
    // Ignores unknown codes.
    void ToggleCheat(KZCheat cheat);

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    // Draws the frame rate and handles the keys of the debug menu and the profilers.
    void Update(f32 deltaTime) override;

private:
    std::atomic<u32> mCheats = 0; // one bit for each code

    KZ_CLASS(KZCheatManager, KZManager)
};

extern KZCheatManager* gpCheatManager;
