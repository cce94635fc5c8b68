#pragma once

// The one particle effect that the asset viewer shows. It belongs to the Update job. Without an effect, all
// operations but PlayParticleEffect and SetScale do nothing.

#include "engine/utilities/kzsafeptr.h"
#include "engine/utilities/kzstring.h"

class KZGameCamera;
class KZParticleEffectInstance;

class ViewedEffect {
public:
    // Replaces the effect, unless this one is already shown. An empty name only removes it. Returns false, and shows
    // no effect, if this one cannot be played.
    bool PlayParticleEffect(const KZString& name);
    // Lets the remaining particles run out.
    void Stop();
    void Restart();
    void RestartIfEnded();
    // Applies to later effects too.
    void SetScale(f32 scale);
    // The middle mouse button drags the effect, and the key that resets the camera restarts it at the origin.
    void FollowMouse(KZGameCamera* camera);

    KZParticleEffectInstance* GetInstance() const;

private:
    KZSafePtr<KZParticleEffectInstance> mParticleEffect;
    f32 mParticleEffectScale = 1.0f;
};
