#pragma once

// What a special weapon's strike does. Each controller gathers the objects around the point of the strike and
// acts on them. Update job only.

#include "engine/assets/kzassetreference.h"
#include "engine/core/kzcomponent.h"
#include "engine/math/kzvector.h"
#include "game/core/descriptions/specialweapondescription.h"

class KZGameObject3D;
class KZQuadDrawable;
class KZTextureAsset;
class SpecialWeapon;

// Damages what it gathers and gives it the weapon's auras.
class SpecialWeaponController : public KZComponent {
public:
    SpecialWeaponController();
    ~SpecialWeaponController() override;

    using KZComponent::Initialize;
    virtual bool Initialize(SpecialWeaponControllerDescription* description, SpecialWeapon* weapon);
    // Runs at each firing, and again whenever the weapon changes its target.
    void Fire(const KZVector3& point, u32 playerId);
    virtual void OnFiringEnd() { mTargets.clear(); }

protected:
    // Acts on the targets that have just been gathered.
    virtual void Strike() { DamageTargets(); }
    void DamageTargets();
    // Does the work of a subclass's Initialize. The title names the weapon in the log.
    bool InitializeAs(const KZClassType* expected, const char* title,
                      SpecialWeaponControllerDescription* description, SpecialWeapon* weapon);

    KZSafePtr<SpecialWeaponControllerDescription> mDescription;
    KZSafePtr<SpecialWeapon> mSpecialWeapon;
    u32 mPlayerId = 0;
    KZArray<KZSafePtr<KZGameObject3D>> mTargets;

private:
    // Gathers the targets. A range of nearly 0 takes only the nearest one.
    void Apply(const KZVector3& point);

    KZ_PLAIN_RECORD(SpecialWeaponController, KZComponent, 1)
};

// Makes one mob the designated target of every tower and marks it on the screen. While the weapon fires, its
// damage and auras are applied again and again.
class TargetAlienController : public SpecialWeaponController {
public:
    TargetAlienController();
    ~TargetAlienController() override;

    using KZComponent::Initialize;
    bool Initialize(SpecialWeaponControllerDescription* description, SpecialWeapon* weapon) override;
    void OnFiringEnd() override;
    void FixedUpdate(f32 deltaTime) override;
    void Update(f32 deltaTime) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

protected:
    void Strike() override;

private:
    const TargetAlienControllerDescription& GetMarkDescription() const;
    void ReleaseDesignatedTarget();
    bool PlaceMarker();

    f32 mRefreshTimer = 0.0f;
    KZAssetReference<KZTextureAsset> mMarkerTexture;
    KZSafePtr<KZQuadDrawable> mMarker;

    KZ_CLASS(TargetAlienController, SpecialWeaponController)
};

// Pays the player for the strike, and a bonus for every mob under it.
class ResourceBlastController : public SpecialWeaponController {
public:
    using KZComponent::Initialize;
    bool Initialize(SpecialWeaponControllerDescription* description, SpecialWeapon* weapon) override;

protected:
    void Strike() override;

    KZ_CLASS(ResourceBlastController, SpecialWeaponController)
};

// Sends the loose power cores under the strike back to their housings.
class TeleportCoreController : public SpecialWeaponController {
public:
    using KZComponent::Initialize;
    bool Initialize(SpecialWeaponControllerDescription* description, SpecialWeapon* weapon) override;

protected:
    void Strike() override;

    KZ_CLASS(TeleportCoreController, SpecialWeaponController)
};
