#include "engine/graphics/kzvisualcomponent.h"

#include "engine/core/kzgameobject3d.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"

KZDrawableVisualComponent::~KZDrawableVisualComponent() {
    if (mDrawable)
        gpObjectManager->DeleteObject(mDrawable);
}

void KZDrawableVisualComponent::SetDrawable(KZDrawable* drawable) {
    gpObjectManager->AddToDeleteList(mDrawable);
    mDrawable = drawable;
}

bool KZDrawableVisualComponent::Submit() {
    return mDrawable && mDrawable->Submit();
}

KZSimpleVisualComponent::~KZSimpleVisualComponent() {
    if (mModel)
        gpObjectManager->DeleteObject(mModel);
}

void KZSimpleVisualComponent::SetModel(KZDrawable* model) {
    KZGameObject* object = GetOwner();
    auto* owner =
        object && object->IsA(KZGameObject3D::cTypeHash) ? static_cast<KZGameObject3D*>(object) : nullptr;
    if (owner)
        owner->RemoveAttachedEffects(false);
    gpObjectManager->AddToDeleteList(mModel);
    mModel = model;
    if (!owner || !model || !model->IsA(KZGrannyDrawable::cTypeHash))
        return;
    const auto* drawable = static_cast<KZGrannyDrawable*>(model);
    for (const KZModelInstanceAttachedEffect& attached : drawable->GetAttachedEffects()) {
        const char* effectName = attached.mParticleEffectName.GetUtf8Ptr();
        KZParticleEffectData* effect = gpParticleSystem->FindEffectData(attached.mParticleEffectName);
        const i32 bone = drawable->FindBone(attached.mBoneName);
        if (KZ_ASSERT(effect, "Unable to find attached particle effect: %s", effectName) &&
            KZ_ASSERT(bone >= 0, "Unable to find bone (%s) for attached particle effect (%s)",
                      attached.mBoneName.GetUtf8Ptr(), effectName))
            owner->PlayEffectOnBone(effect, bone, attached.mUseStartTime, KZVector3());
    }
}

bool KZSimpleVisualComponent::Submit() {
    return mModel && !mModel->IsA(KZDebugPrimitiveDrawable::cTypeHash) && mModel->Submit();
}

void KZSimpleVisualComponent::AsyncUpdate(f32 deltaTime) {
    KZPlacement placement;
    if (KZGameObject* owner = GetOwner(); owner && owner->IsA(KZGameObject3D::cTypeHash))
        static_cast<KZGameObject3D*>(owner)->GetPlacement(placement);
    UpdateModel(placement, deltaTime);
}

void KZSimpleVisualComponent::UpdateModel(const KZPlacement& placement, f32 deltaTime) {
    if (!mModel)
        return;
    if (mModel->IsA(KZPositionedDrawable::cTypeHash))
        static_cast<KZPositionedDrawable*>(mModel.Get())->SetPlacement(placement);
    mModel->Update(deltaTime);
    if (mModel->IsA(KZGrannyDrawable::cTypeHash))
        if (auto* controller = static_cast<KZGrannyDrawable*>(mModel.Get())->GetAnimationController())
            controller->Evaluate(deltaTime, false);
}

void KZGrannyVisualComponent::AsyncUpdate(f32 deltaTime) {
    KZPlacement placement;
    if (KZGameObject* owner = GetOwner(); owner && owner->IsA(KZGameObject3D::cTypeHash))
        placement.SetFromMatrix(static_cast<KZGameObject3D*>(owner)->GetModelMatrix());
    UpdateModel(placement, deltaTime);
}
