#include "game/assetviewer/viewedmodel.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/kzgameobject3d.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzvisualcomponent.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/graphics/firstpersondrawable.h"
#include "game/ui/gameui.h"

bool ViewedModel::Load(const KZString& fileName) {
    mWantedName = fileName;
    return RequestModel();
}

bool ViewedModel::RequestModel() {
    if (!mWantedName.IsEmpty() && gpGameUI && gpGameUI->IsAwaitedFromMod(mWantedName))
        return false;
    const KZString fileName = std::exchange(mWantedName, {});
    const bool exists = fileName.EndsWith(".mid", true) && gpAssetManager->FindAssetId(fileName) != cNoRadId;
    if (!exists && !fileName.IsEmpty()) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error, "There is no model description %s.",
                    fileName.GetUtf8Ptr());
        return false;
    }
    gpObjectManager->AddToDeleteList(std::exchange(mModelObject, nullptr));
    mModelAsset.Request(fileName);
    mCurrentAnimation = -1;
    return true;
}

void ViewedModel::Update() {
    if (!mWantedName.IsEmpty())
        RequestModel();
    if (!mModelAsset)
        return;
    if (mModelObject) {
        if (mCurrentAnimation < 0)
            PlayAnimation(0);
    } else if (mModelAsset->GetState() == KZAssetState::Failed) {
        KZ_FAIL("Failed to load the requested model: %s", mModelAsset->GetFileName().GetUtf8Ptr());
        mModelAsset.Release();
    } else if (mModelAsset->IsLoaded() && gpParticleSystem->IsLoaded()) { // A model may carry effects.
        CreateObject();
    }
}

void ViewedModel::CreateObject() {
    const KZFileName& fileName = mModelAsset->GetFileName();
    const auto* description = dynamic_cast<KZModelInstanceDescription*>(mModelAsset->GetObject());
    if (!description) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error, "%s is not a model description.",
                    fileName.GetUtf8Ptr());
        mModelAsset.Release();
        return;
    }
    KZGrannyDrawable* drawable =
        fileName.EndsWith("arms.mid", true) ? KZCreate<FirstPersonDrawable>() : KZCreate<KZGrannyDrawable>();
    mModelObject = KZCreate<KZGameObject3D>("Granny");
    drawable->SetModelInstanceDescription(description, mModelObject);
    mModelObject->AddComponent<KZSimpleVisualComponent>()->SetModel(drawable);
}

KZGrannyDrawable* ViewedModel::GetDrawable() const {
    return mModelObject ? mModelObject->GetModelInstance() : nullptr;
}

bool ViewedModel::PlayAnimation(i32 index) {
    mCurrentAnimation = -1;
    const KZGrannyDrawable* drawable = GetDrawable();
    KZGrannyAnimationController* controller = drawable ? drawable->GetAnimationController() : nullptr;
    if (!controller)
        return false;
    const KZModelInstanceDescription* description = drawable->GetModelInstanceDescription();
    if (index < 0 || index >= static_cast<i32>(description->GetAnimationCount())) {
        controller->StopAllAnimations();
        return false;
    }
    mCurrentAnimation = index;
    controller->PlayAnimationByHandle(
        description->GetAnimationBucketIndex(description->GetAnimation(index)->mName));
    return true;
}

void ViewedModel::PlayNextAnimation() {
    const KZGrannyDrawable* drawable = GetDrawable();
    const u32 count = drawable ? drawable->GetModelInstanceDescription()->GetAnimationCount() : 0;
    if (count > 0)
        PlayAnimation((mCurrentAnimation + 1) % static_cast<i32>(count));
}
