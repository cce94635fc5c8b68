#include "game/assetviewer/viewedeffect.h"

#include "engine/deviceio/kzdevicemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/utilities/debug/kzlog.h"

namespace {

// A reset takes effect only in the instance's next update, which may be far off while particles are paused.
void RestartAtOnce(KZParticleEffectInstance* effect) {
    effect->Reset(true);
    effect->Update(0.01);
}

} // namespace

KZParticleEffectInstance* ViewedEffect::GetInstance() const {
    return mParticleEffect;
}

bool ViewedEffect::PlayParticleEffect(const KZString& name) {
    const char* text = name.GetUtf8Ptr();
    if (mParticleEffect) {
        const KZParticleEffectData* shown = mParticleEffect->GetEffectData();
        if (shown && KZStrCmp(shown->mName.GetUtf8Ptr(), text, true) == 0)
            return true;
        std::exchange(mParticleEffect, nullptr)->Release(true);
    }
    if (name.IsEmpty())
        return true;

    KZLogPrintf(KZLogCategory::DebugChannel, KZLogLevel::Verbose,
                "Playing a particle effect ( %s ) in asset view mode", text);
    KZParticleEffectData* effect = gpParticleSystem->FindEffectData(name);
    if (!effect) {
        KZLogPrintf(KZLogCategory::Particle, KZLogLevel::Error, "Failed to find the effect ( %s )!", text);
        return false;
    }
    mParticleEffect = gpParticleSystem->CreateInstance(effect, false);
    if (!mParticleEffect) {
        KZLogPrintf(KZLogCategory::Particle, KZLogLevel::Error,
                    "Failed to create an instance of the effect ( %s )", text);
        return false;
    }
    mParticleEffect->SetScale(mParticleEffectScale);
    mParticleEffect->Start(true);
    return true;
}

void ViewedEffect::Stop() {
    KZLogPrintf(KZLogCategory::DebugChannel, KZLogLevel::Verbose,
                "Stopping the active particle effect in asset view mode");
    if (mParticleEffect)
        std::exchange(mParticleEffect, nullptr)->StopAndRelease();
}

void ViewedEffect::Restart() {
    if (mParticleEffect)
        mParticleEffect->Reset(true);
}

void ViewedEffect::RestartIfEnded() {
    if (mParticleEffect && !mParticleEffect->IsActive())
        RestartAtOnce(mParticleEffect);
}

void ViewedEffect::SetScale(f32 scale) {
    KZLogPrintf(KZLogCategory::DebugChannel, KZLogLevel::Verbose,
                "Setting the particle effect scale to %f in asset view mode", static_cast<f64>(scale));
    mParticleEffectScale = scale;
    if (mParticleEffect)
        mParticleEffect->SetScale(scale);
}

void ViewedEffect::FollowMouse(KZGameCamera* camera) {
    if (!mParticleEffect)
        return;
    const KZMouseState* mouse = gpDeviceManager->GetMouseState();
    KZVector2 cursor;
    if (mouse && mouse->mIsValid && mouse->mButtons[2] &&
        gpDeviceManager->GetCursorScreenspacePosition(&cursor)) {
        // The effect stays in the plane through the origin that faces the camera.
        const KZVector3& normal = camera->GetWorldPlacement().mForward;
        const KZVector3 start = camera->ScreenToWorld(cursor, 0.0f);
        const KZVector3 ray = camera->ScreenToWorld(cursor, 1.0f) - start;
        if (const f32 fraction = -start.Dot(normal) / ray.Dot(normal); fraction >= 0.0f && fraction <= 1.0f)
            mParticleEffect->SetPosition(start + ray * fraction);
    }
    if (gpInputBindingTable->WasPressed(KZBindingId::ResetCamera)) {
        mParticleEffect->SetPosition(KZVector3::cZero);
        RestartAtOnce(mParticleEffect);
    }
}
