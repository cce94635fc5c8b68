#pragma once

#include "engine/core/kzmanager.h"

#include <atomic>

// By their codes. All are off at the start.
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

// Switches for developers and testers. Thrown in the Update job, read by any.
class KZCheatManager : public KZManager {
public:
    bool IsCheatOn(KZCheat cheat) const;
    // Ignores a code that no cheat has.
    void ToggleCheat(KZCheat cheat);

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    // Serves the developers' keys: those of the debug menu and the profilers.
    void Update(f32 deltaTime) override;

private:
    std::atomic<u32> mCheats = 0; // one bit for each code

    KZ_CLASS(KZCheatManager, KZManager)
};

extern KZCheatManager* gpCheatManager;
