#pragma once

#include "engine/core/kzgameobject3d.h"

#include <list>

// An invisible object that carries area auras at a position in the world. It is deleted as soon as none of
// its auras has stacks left.
class KZAuraContainer : public KZGameObject3D {
public:
    KZAuraContainer();
    ~KZAuraContainer() override;

    // Returns all containers in order of creation. Call it only from the Update and End Frame jobs, which
    // create and delete them.
    static const std::list<KZAuraContainer*>& GetAll() { return sAll; }

    void FixedUpdate(f32 deltaTime) override;
    bool HasIndependentUpdate() const override { return true; }

private:
    static inline std::list<KZAuraContainer*> sAll;
    std::list<KZAuraContainer*>::iterator mPlace = sAll.insert(sAll.end(), this);

    KZ_CLASS(KZAuraContainer, KZGameObject3D)
};
