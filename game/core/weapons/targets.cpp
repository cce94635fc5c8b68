#include "game/core/weapons/targets.h"

#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kzpost.h"
#include "game/core/mobs/mob.h"
#include "game/core/paths/pathmovementcontroller.h"
#include "game/core/powercores/powercore.h"
#include "game/core/towers/tower.h"

namespace {

const PathMovementController* GetMovementController(KZGameObject3D* target) {
    if (const Mob* mob = AsMob(target))
        return mob->GetMovementController();
    if (const PowerCore* core = AsPowerCore(target))
        return core->GetMovementController();
    if (target)
        IsRecognizedTarget(target);
    return nullptr;
}

} // namespace

Mob* AsMob(KZGameObject3D* target) {
    return target && target->IsA(Mob::cTypeHash) ? static_cast<Mob*>(target) : nullptr;
}

PowerCore* AsPowerCore(KZGameObject3D* target) {
    return target && target->IsA(PowerCore::cTypeHash) ? static_cast<PowerCore*>(target) : nullptr;
}

bool IsRecognizedTarget(const KZGameObject3D* target) {
    return KZ_ASSERT(
        target->IsA(Mob::cTypeHash) || target->IsA(PowerCore::cTypeHash) || target->IsA(Tower::cTypeHash),
        "Unrecognized target type in Tower Controller.");
}

i32 FindTargetBone(KZGameObject3D* target, const KZString& name) {
    const KZGrannyDrawable* model = target->GetModelInstance();
    if (!model)
        return -1;
    const i32 bone = model->FindBone(name);
    return bone >= 0 ? bone : model->FindBone("b_root");
}

KZVector3 GetTargetNodePosition(KZGameObject3D* target, const KZString& name) {
    KZVector3 position = GetPosition(target);
    if (const KZGrannyDrawable* model = target->GetModelInstance())
        target->GetBonePositionByIndex(model->FindBone(name), &position);
    return position;
}

KZVector3 GetTargetDirection(KZGameObject3D* target) {
    const PathMovementController* movement = GetMovementController(target);
    return movement ? movement->GetDirection() : KZVector3();
}

f32 GetTargetSpeed(KZGameObject3D* target) {
    const PathMovementController* movement = GetMovementController(target);
    return movement ? movement->GetSpeed() : 0.0f;
}

KZVector3 PredictTargetPosition(KZGameObject3D* target, f32 seconds) {
    KZVector3 position = GetPosition(target);
    const PathMovementController* movement = GetMovementController(target);
    if (movement && !movement->PredictPosition(seconds, &position))
        position += movement->GetDirection() * (movement->GetSpeed() * seconds);
    return position;
}

KZVector3 GetShieldImpactOffset(const Mob& mob, const KZVector3& from, const KZVector3& aimPoint) {
    const MobDescription* description = mob.GetDescription();
    return (from - aimPoint).GetNormalized() * (description ? description->mShieldImpactRadius : 0.0f);
}

void ClearShieldValues(KZGameObject* owner) {
    for (const KZAuraProperty property :
         {KZAuraProperty::ShieldPenetrationPercentage, KZAuraProperty::ShieldBonusDamage,
          KZAuraProperty::ShieldEffectiveness})
        owner->GetAuraPropertyBag().SetBaseValue(property, 0.0f);
}

KZAuraShieldValues GetShieldValues(KZGameObject* owner) {
    return {
        .mBonusDamage = owner->GetAuraPropertyValue(KZAuraProperty::ShieldBonusDamage),
        .mPenetrationPercentage = owner->GetAuraPropertyValue(KZAuraProperty::ShieldPenetrationPercentage),
        .mEffectiveness = owner->GetAuraPropertyValue(KZAuraProperty::ShieldEffectiveness)};
}

void WeaponHit::ApplyAuras(const KZArray<KZOwned<KZAuraReference>>& auras, f32 factor) const {
    for (const KZAuraReference* aura : auras) {
        if (!aura)
            continue;
        const f32 stacks = aura->mStacks * factor;
        KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Verbose,
                    "Tower \"0x%08x\" Applying aura \"%s\" stacks %.2f to target \"0x%08x\"", mSender,
                    aura->mAura.GetUtf8Ptr(), static_cast<f64>(stacks), mTarget);
        SendAuraStackMessage(mTarget, aura->mAura, stacks, mSender, &mShield, cNoHandle, true);
    }
}

void WeaponHit::ApplyDamage(f32 damage) const {
    if (damage <= 0.0f)
        return;
    auto* payload = KZCreate<KZMessageData_MobDamaged>();
    payload->mHandle = mTarget;
    Describe(damage, payload);
    KZPost<MessageType::ApplyDamage>(mSender, mTarget, payload);
}

void StackAurasOnSelf(const KZGameObject& object, const KZArray<KZOwned<KZAuraReference>>& auras) {
    for (const KZAuraReference* aura : auras)
        if (aura)
            SendAuraStackMessage(object.GetHandle(), aura->mAura, aura->mStacks, object.GetHandle(), nullptr,
                                 cNoHandle, true);
}
