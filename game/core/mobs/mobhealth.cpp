// A mob's health and shields. Every aura that modifies Shield is one shield, as strong as its stacks.

#include "game/core/mobs/mob.h"

#include "engine/core/auras/kzaura.h"
#include "engine/core/auras/kzaurasystem.h"
#include "engine/core/devtools/kzcheatmanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/core/descriptions/gamesettings.h"
#include "game/core/mobs/mobsystem.h"

#include <algorithm>

namespace {

constexpr KZLogCategory cLog = KZLogCategory::MobSystem;
constexpr f32 cPercent = 0.01f;
constexpr f32 cCharacterSpacing = 5.0f;

// Looks for ShieldEMP among the persistent effects of the description. A null description counts
// as not disabling.
bool DisablesShields(const KZAuraDescription* aura) {
    return aura && std::ranges::count(aura->mPersistentEffects, KZAuraProperty::ShieldEMP,
                                      &KZAuraPersistentEffectDescription::mPropertyType);
}

void DrawText(KZDebugPrimitiveDrawable* primitives, const KZPlacement& eye, const KZVector3& start,
              f32 height, const KZString& text, const KZColor& color) {
    // The offset follows the camera's up vector and the letters advance along its right vector, so
    // the text stays upright on the screen from wherever it is viewed.
    KZVector3 origin = start + eye.mUp * height;
    for (const char character : text.GetView()) {
        primitives->AddCharacter(eye.mUp * 1.5f, eye.mRight * 1.5f, origin, character, color);
        origin += eye.mRight * cCharacterSpacing;
    }
}

} // namespace

// Before initialisation this returns 0 without touching the property bag. MobSystem::Update
// therefore asks IsInitialized as well, or it would take such a mob for a killed one.
f32 Mob::GetBaseHealth() const {
    f32 health = 0.0f;
    if (mInitialized)
        GetAuraPropertyBag().GetBaseValue(KZAuraProperty::Health, &health);
    return health;
}

void Mob::SetBaseHealth(f32 health) {
    GetAuraPropertyBag().SetBaseValue(KZAuraProperty::Health, health);
    // A mob without health is reported here but not marked as dead. MobSystem::Update reads the
    // health again before it posts MobDied, so a mob healed above zero by then survives.
    if (health <= 0.0f && gMobSystem)
        gMobSystem->OnHealthGone(this);
}

// Scaling both values keeps their ratio. A factor of 1.5 turns 50 of 200 into 75 of 300, and the
// health bar stays at a quarter.
void Mob::ScaleHealth(f32 factor) {
    mMaximumHealth *= factor;
    SetBaseHealth(GetBaseHealth() * factor);
}

void Mob::TakeDamage(f32 amount) {
    if (!mDescription)
        return;
    f32 health = GetBaseHealth() - amount;
    // Damage leaves a drop pod at least 1 percent of its maximum, so with a maximum of 200 it
    // stops at 2. Other mobs may go below zero.
    if (mDescription->mIsDropPod)
        health = std::max(health, mMaximumHealth * cPercent);
    SetBaseHealth(health);
    KZLogPrintf(cLog, KZLogLevel::Verbose, "%s (%d) - Mob damaged: %f. New health: %f",
                mDescription->mMobName.GetUtf8Ptr(), GetHandle(), amount, health);
}

void Mob::Heal(f32 percentage) {
    if (!mDescription)
        return;
    // The percentage refers to the maximum and not to the current health. With a maximum of 200,
    // healing 25 percent adds 50, and a mob at 180 ends at 200. The log line then still shows the
    // full 50.
    const f32 amount = mMaximumHealth * (percentage * cPercent);
    const f32 health = std::min(GetBaseHealth() + amount, mMaximumHealth);
    SetBaseHealth(health);
    KZLogPrintf(cLog, KZLogLevel::Verbose, "%s (%d) - Mob healed: %f. New health: %f",
                mDescription->mMobName.GetUtf8Ptr(), GetHandle(), amount, health);
}

// Shields.

KZArray<KZAura*> Mob::GetShields() const {
    return GetAuraPropertyBag().GetAurasAffectingProperty(KZAuraProperty::Shield);
}

f32 Mob::GetShieldTotal() const {
    f32 total = 0.0f;
    for (const KZAura* shield : GetShields())
        total += shield->GetStacks();
    return total;
}

// Returns the damage that is left for the health. A dry run computes the same number but leaves
// the stacks of the auras alone.
f32 Mob::ComputeDamage(const KZMessageData_MobDamaged& hit, bool isDryRun) {
    // The strengths are copied so that both calls to AbsorbByShields work on the same remainder,
    // even in a dry run, where the auras do not change.
    KZArray<Shield> shields;
    for (KZAura* aura : GetShields())
        shields.push_back({aura, aura->GetStacks()});
    // Without shields, or while ShieldEMP is above zero, the plain damage goes through and none of
    // the shield percentages apply.
    if (shields.empty() || GetAuraPropertyValue(KZAuraProperty::ShieldEMP) > 0.0f)
        return hit.mDamage;

    const f32 penetration = hit.mShieldPenetrationPercentage * cPercent;
    const f32 effective = hit.mDamage * hit.mShieldEffectiveness * cPercent;
    // The bonus wears down the shields first, and what they cannot absorb of it is discarded. Take
    // a damage of 100 with 20 percent penetration, 100 percent effectiveness and 50 percent bonus
    // against 100 points of shield. The bonus removes 50, the remaining 80 meet 50 points and
    // leave 30, and with the 20 that penetrate the mob loses 50.
    AbsorbByShields(effective * hit.mShieldBonusDamage * cPercent, &shields, isDryRun);
    return hit.mDamage * penetration + AbsorbByShields(effective * (1.0f - penetration), &shields, isDryRun);
}

// Lent shields go first, the strongest of them first, and the mob's own last. Returns what they let through.
f32 Mob::AbsorbByShields(f32 amount, KZArray<Shield>* shields, bool isDryRun) const {
    // Each round either uses up the amount or empties one shield, so the loop ends. With an amount
    // of 70, lent shields of 30 and 50 and an own one of 40, the first round takes 50 and the
    // second takes 20 from the weaker lent shield. The own shield is not touched.
    while (amount > 0.0f) {
        Shield *lent = nullptr, *own = nullptr;
        for (Shield& shield : *shields) {
            // The copied strength decides and not the aura, so a shield emptied in an earlier
            // round or by the bonus damage is passed over.
            if (shield.mStrength <= 0.0f)
                continue;
            if (shield.mAura->GetSource() == GetHandle())
                own = &shield;
            else if (!lent || shield.mStrength > lent->mStrength)
                lent = &shield;
        }
        Shield* shield = lent ? lent : own;
        if (!shield)
            break;
        const f32 absorbed = std::min(amount, shield->mStrength);
        amount -= absorbed;
        // The copy shrinks in a dry run too. Otherwise the same shield would be chosen again and
        // again with its full strength.
        shield->mStrength -= absorbed;
        if (!isDryRun)
            shield->mAura->RemoveStacks(absorbed);
    }
    return amount;
}

void Mob::HandleHealthMessage(KZMessage* message) {
    // Stops the visible effects and leaves the stacks alone. The shields keep their strength and
    // absorb again once ShieldEMP is gone.
    const auto hideShields = [this] {
        for (KZAura* shield : GetShields())
            shield->StopAttachedEffects();
    };
    switch (message->mType) {
        case MessageType::ApplyDamage:
            if (const KZMessageData_MobDamaged* hit = KZRead<MessageType::ApplyDamage>(message)) {
                // With the cheat on, neither the health nor the last attacker changes, but
                // MobDamaged is still posted. It carries the damage of the hit before the shields
                // took their part.
                if (!gpCheatManager || !gpCheatManager->IsCheatOn(KZCheat::InvulnerableMobs)) {
                    TakeDamage(ComputeDamage(*hit, false));
                    // MobSystem::Update names this player in MobDied.
                    mLastAttacker = hit->mPlayerId;
                }
                KZPost<MessageType::MobDamaged>(GetHandle(), cSubscribers, hit->mPlayerId, hit->mDamage);
            } else {
                KZLogPrintf(cLog, KZLogLevel::Error, "Invalid message data for ApplyDamage");
            }
            break;
        case MessageType::ApplyHeal:
            if (const KZMessageData_MobHealed* heal = KZRead<MessageType::ApplyHeal>(message))
                Heal(heal->mHealPercentage);
            else
                KZLogPrintf(cLog, KZLogLevel::Error, "Invalid message data for ApplyHeal");
            break;
        case MessageType::AuraStack:
            GetAuraPropertyBag().ApplyAuraStack(message);
            message->SetHandled();
            if (const KZMessageData_AuraStack* stack = KZRead<MessageType::AuraStack>(message))
                if (!mDead && !stack->mAuraAsset.IsEmpty() &&
                    DisablesShields(GetAuraDescription(stack->mAuraAsset)))
                    hideShields();
            break;
        case MessageType::MobLoadPostSerialize:
            // A loaded mob may already be under ShieldEMP. The message is delayed until the
            // shields' effects have started, because stopping them any earlier would achieve
            // nothing.
            if (GetAuraPropertyValue(KZAuraProperty::ShieldEMP) > 0.0f)
                hideShields();
            break;
        case MessageType::AuraRemoved: {
            const u32* handle = KZRead<MessageType::AuraRemoved>(message);
            const auto* aura =
                handle ? dynamic_cast<KZAura*>(gpObjectManager->GetObjectByHandle(*handle)) : nullptr;
            // The shields reappear when the last aura affecting ShieldEMP has gone. If two
            // overlap, the end of the first changes nothing.
            if (mDead || !aura || !DisablesShields(aura->GetDescription()) ||
                !GetAuraPropertyBag().GetAurasAffectingProperty(KZAuraProperty::ShieldEMP).empty())
                break;
            // A shield that was added meanwhile is already visible, and must not be shown twice.
            hideShields();
            for (KZAura* shield : GetShields())
                shield->StartParticleEffects(true, 0.0f);
            break;
        }
        default:
            break;
    }
}

// The health bar.

void Mob::DrawHealthBar(KZGameCamera* camera, KZDebugPrimitiveDrawable* primitives) {
    const MobHealthBarDescription& bar = GetGameSettings().mMobHealthBarDescription;
    if (!bar.mHealthBarsEnabled || !camera || !primitives || !mDescription || !mDrawable || mDead ||
        mDespawned)
        return;

    const KZPlacement& eye = camera->GetWorldPlacement();
    // The bar floats above the mob by the diameter of its bounding sphere plus a general and a
    // per-type offset.
    const f32 height = 2.0f * mDrawable->GetBoundingSphere().mRadius + bar.mHealthBarHeightAboveMob +
                       mDescription->mHealthBarOffsetFromDefault;
    // The bar runs along the camera's right vector, so it lies level on the screen, and it starts
    // half its length to the left of the mob.
    const KZVector3 span = eye.mRight * bar.mHealthBarLength;
    const KZVector3 position = GetGlide().TransformPoint(GetWorldPlacement().mPosition);
    const KZVector3 left = position + KZVector3::cUnitZ * height - span * 0.5f;
    const f32 health = GetBaseHealth();
    // Health of 50 out of 200 fills a quarter of the bar. The cap keeps the bar within its
    // background when the health exceeds the maximum, and at zero or below the foreground is not
    // drawn.
    const f32 share = health > 0.0f ? std::min(health / mMaximumHealth, 1.0f) : 0.0f;
    primitives->AddLayeredBar(left, left + span, bar.mBackgroundColorInside, bar.mBackgroundColorOutside,
                              bar.mBackgroundRadiusInside, bar.mBackgroundRadiusOutside,
                              bar.mBackgroundFalloff, static_cast<i32>(bar.mBackgroundStepResolution));
    if (share > 0.0f)
        primitives->AddLayeredBar(left, left + span * share, bar.mForegroundColorInside,
                                  bar.mForegroundColorOutside, bar.mForegroundRadiusInside,
                                  bar.mForegroundRadiusOutside, bar.mForegroundFalloff,
                                  static_cast<i32>(bar.mForegroundStepResolution));

    if (!gpCommandLineArgs->IsSpecified(KZOption::DebugHealthBars))
        return;
    // Health over maximum is red and sits highest, the shield total is blue just below it, and the
    // speed is yellow underneath the bar.
    DrawText(primitives, eye, left, 15.0f, KZFormat("%0.0f / %0.0f", health, mMaximumHealth), {1, 0, 0, 1});
    DrawText(primitives, eye, left, 9.0f, KZFormat("%0.0f", GetShieldTotal()), {0, 0.5f, 1, 1});
    DrawText(primitives, eye, left, -18.0f, KZFormat("%0.0f", GetAuraPropertyValue(KZAuraProperty::Speed)),
             {1, 1, 0, 1});
}
