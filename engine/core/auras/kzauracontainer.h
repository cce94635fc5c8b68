#pragma once

#include "engine/core/kzgameobject3d.h"

#include <list>

// Carries auras at a place in the world, for those that act on what is around them. Unseen; gone as soon as
// none of its auras has stacks left.
class KZAuraContainer : public KZGameObject3D {
public:
    KZAuraContainer();
    ~KZAuraContainer() override;

    // In the order of their creation. For the Update and End Frame jobs, which alone create and delete them.
    static const std::list<KZAuraContainer*>& GetAll() { return sAll; }

    void FixedUpdate(f32 deltaTime) override;
    bool HasIndependentUpdate() const override { return true; }

private:
    static inline std::list<KZAuraContainer*> sAll;
    std::list<KZAuraContainer*>::iterator mPlace = sAll.insert(sAll.end(), this);

    KZ_CLASS(KZAuraContainer, KZGameObject3D)
};
