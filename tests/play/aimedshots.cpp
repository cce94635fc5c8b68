/*
 * Fires the shots of a plan in their order, each at the place where enough targets stand together,
 * and compares the game before and after to see whether the shot did anything. TryNext has to be
 * called repeatedly: while a condition is not met, it returns and the shot stays first in the
 * queue. The helpers read the global mob, core and tower systems, so a game must be running.
 */
#include "tests/play/aimedshots.h"

#include "engine/messages/kzpost.h"
#include "game/core/descriptions/specialweapondescription.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/towers/towersystem.h"
#include "game/core/weapons/specialweapon.h"
#include "tests/play/planplayer.h"

#include <algorithm>
#include <cstdio>

namespace {

// The name "core" stands for loose power cores, "any" for all living mobs, and another name for
// the living mobs that bear it. The height is dropped, so distances are measured in x and y alone.
std::vector<KZVector2> FindTargets(const std::string& name) {
    std::vector<KZVector2> places;
    const auto add = [&](const KZGameObject3D* object) {
        const KZVector3& position = object->GetWorldPlacement().mPosition;
        places.push_back({position.x, position.y});
    };
    for (const PowerCore* core : gPowerCoreSystem->GetCores()) {
        if (name == "core" && core && core->IsLoose())
            add(core);
    }
    for (const Mob* mob : gMobSystem->GetMobs()) {
        if (mob && !mob->IsDead() && !mob->IsDespawned() &&
            (name == "any" || name == mob->GetMobNetworkObject().mMobName.GetView()))
            add(mob);
    }
    return places;
}

// Returns the target with the most others around it, if they are enough.
std::optional<KZVector2> FindCrowd(const PlanAction& shot, f32 radius) {
    // A target counts itself, as its distance is 0. If mNumber is 3, a mob with two others within
    // the radius is enough. Of equal crowds, the first is taken.
    const std::vector<KZVector2> targets = FindTargets(shot.mName);
    const auto countAround = [&](const KZVector2& centre) {
        return std::ranges::count_if(
            targets, [&](const KZVector2& target) { return (target - centre).Length() < radius; });
    };
    const auto best = std::ranges::max_element(targets, {}, countAround);
    if (best == targets.end() || countAround(*best) < shot.mNumber)
        return std::nullopt;
    return *best;
}

// A mob that has gone adds nothing, so a kill lowers the sum just as damage does.
f32 GetTotalHealth() {
    f32 health = 0.0f;
    for (const Mob* mob : gMobSystem->GetMobs())
        health += mob ? mob->GetBaseHealth() : 0.0f;
    return health;
}

// A resource blast pays this much even if it catches nothing.
u32 GetBasePay(const SpecialWeaponDescription& weapon) {
    for (const SpecialWeaponControllerDescription* controller : weapon.mControllerDescriptions) {
        if (const auto* blast = dynamic_cast<const ResourceBlastControllerDescription*>(controller))
            return static_cast<u32>(blast->mResourceAmount);
    }
    return 0;
}

} // namespace

void AimedShots::TryNext(f32 time) {
    const SpecialWeapon* weapon = gTowerSystem->GetActiveSpecialWeapon();
    if (mWaiting.empty() || time < mWaiting[0].mTime || !weapon ||
        weapon->GetState() != SpecialWeaponState::Ready)
        return;
    const SpecialWeaponDescription& description = *weapon->GetDescription();
    PlanAction shot = mWaiting[0];
    const std::optional<KZVector2> place = FindCrowd(shot, description.mReticleRadius);
    if (!place)
        return;

    u32 pay = 0;
    // Adds up the bonuses that are awarded while this function runs, so it must exist before the
    // shot is fired.
    const MessageListener listener({MessageType::AwardBonus}, [&](const KZMessage* message) {
        pay += std::get<0>(*KZRead<MessageType::AwardBonus>(message));
    });
    const f32 health = GetTotalHealth();
    const size_t numLooseCores = FindTargets("core").size();
    shot.mPlace = *place;
    if (!TryAction(shot))
        return;

    // One of the four signs is enough. If a blast pays 100 for nothing, a pay of 100 is no hit,
    // but 101 is.
    const bool hasHit = GetTotalHealth() < health || gTowerSystem->GetDesignatedTarget() ||
                        pay > GetBasePay(description) || FindTargets("core").size() < numLooseCores;
    std::printf("The shot in line %u has %s at %.0f s.\n", shot.mLine, hasHit ? "hit" : "missed", time);
    ++(hasHit ? mNumHits : mNumMisses);
    // The shot leaves the queue whether it hit or missed, but not if TryAction refused it above.
    mWaiting = mWaiting.subspan(1);
}
