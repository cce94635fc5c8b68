/*
 * Turns the stored weapon and aura data of a tower into damage rates, cycle times and range.
 * FiringCycle does the timing for one weapon, the controller adds the damage of its auras, and the
 * tower methods combine the weapons, passing over null entries.
 */
#include "game/core/descriptions/towerdescription.h"

#include "engine/core/auras/kzaurasystem.h"

#include <algorithm>

// A volley of 3 with a period of 0.5 and a cooldown of 2 takes 2 * 0.5 + 2 = 3. Size 0 is handled
// first, because the unsigned subtraction would wrap.
f32 FiringCycle::GetTime() const {
    return mVolleySize == 0 ? mFirePeriod : static_cast<f32>(mVolleySize - 1) * mFirePeriod + mCoolDown;
}

f32 FiringCycle::GetDamagePerSecond(f32 damagePerShot) const {
    const f32 time = GetTime();
    // A volley size of 0 counts as one shot, and a time of 0 gives 0 instead of a division by
    // zero.
    return time > 0.0f ? static_cast<f32>(std::max(mVolleySize, 1u)) * damagePerShot / time : 0.0f;
}

f32 TowerControllerDescription::GetFiringCycleTime() const {
    return FiringCycle{mWeaponVolleySize, mWeaponFirePeriod, mWeaponCoolDown}.GetTime();
}

f32 TowerControllerDescription::GetDamagePerSecond() const {
    f32 total =
        FiringCycle{mWeaponVolleySize, mWeaponFirePeriod, mWeaponCoolDown}.GetDamagePerSecond(mWeaponDamage);
    for (const KZAuraReference* reference : mWeaponAuras)
        if (const KZAuraDescription* aura = reference ? GetAuraDescription(reference->mAura) : nullptr)
            total += aura->GetDamagePerSecond();
    return total;
}

f32 TowerDescription::GetTotalDamagePerSecond() const {
    f32 total = 0.0f;
    for (const TowerControllerDescription* weapon : mControllerDescriptions)
        total += weapon ? weapon->GetDamagePerSecond() : 0.0f;
    return total;
}

f32 TowerDescription::GetAverageFiringCycleTime() const {
    if (mControllerDescriptions.empty())
        return -1.0f;
    f32 total = 0.0f;
    for (const TowerControllerDescription* weapon : mControllerDescriptions)
        total += weapon ? weapon->GetFiringCycleTime() : 0.0f;
    return total / static_cast<f32>(mControllerDescriptions.size());
}

f32 TowerDescription::GetMaxRange() const {
    f32 range = -1.0f;
    for (const TowerControllerDescription* weapon : mControllerDescriptions)
        if (weapon)
            range = std::max(range, weapon->mMaximumRange);
    return range;
}
