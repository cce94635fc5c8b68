#include "game/gameplaymode/musicintensity.h"

#include "engine/threads/kzframeclock.h"
#include "game/core/descriptions/gamesettings.h"
#include "game/core/mobs/mobsystem.h"

namespace {

constexpr f32 cStep = 0.1f, cHighest = 100.0f;

f32 GetWeight(const GameMusicSettings& settings, MobStrength strength, bool hasCore) {
    if (strength == MobStrength::Boss)
        return hasCore ? settings.mBossMobIntensityWithCore : settings.mBossMobIntensity;
    if (strength == MobStrength::Strong)
        return hasCore ? settings.mStrongMobIntensityWithCore : settings.mStrongMobIntensity;
    return hasCore ? settings.mNormalMobIntensityWithCore : settings.mNormalMobIntensity;
}

} // namespace

f32 StepMusicIntensity(f32 intensity) {
    const GameMusicSettings& settings = GetGameSettings().mGameMusicSettings;
    f32 threat = 0.0f;
    for (const Mob* mob : gMobSystem->GetMobs()) {
        if (!mob || mob->IsDead() || !mob->GetDescription())
            continue;
        const MobTargetPriorityInfo info = mob->GetTargetPriorityInfo();
        if (const f32 distance = info.mTimeToExit + settings.mDistanceCurve; distance > 0.0f)
            threat += GetWeight(settings, mob->GetDescription()->mStrength, info.mCarriesCores) *
                      settings.mMagicMultiplier * settings.mDistanceCurve / distance;
        if (threat > intensity) // Only the direction matters.
            break;
    }
    if (threat != intensity)
        intensity += (threat > intensity ? cStep : -cStep) * gTimeScale;
    return KZClamp(intensity, 0.0f, cHighest);
}
