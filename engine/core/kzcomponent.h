#pragma once

// A piece of behaviour or looks that a game object carries. KZGameObject::AddComponent makes one; it works
// from the next frame on, and dies with its owner.

#include "engine/core/kzruntimehandle.h"
#include "engine/fileio/kzserializable.h"

class KZGameObject;
class KZMessage;

class KZComponent : public KZSerializable {
public:
    KZGameObject* GetOwner() const { return mOwner.Get(); }
    RuntimeHandle GetOwnerHandle() const { return mOwnerObjectHandle; }
    void SetOwner(KZGameObject* owner);

    // A disabled component gets no updates and no messages. The hooks run on every call.
    bool IsEnabled() const { return mEnabled; }
    void SetEnabled(bool enabled);

    // Before the owner's own: marking the message handled keeps it from the components behind and the owner.
    virtual void HandleMessage(KZMessage* /*message*/) {}
    virtual void FixedUpdate(f32 /*deltaTime*/) {}
    virtual void Update(f32 /*deltaTime*/) {}
    // Beside other objects' jobs: touch only what belongs to the owner.
    virtual void AsyncUpdate(f32 /*deltaTime*/) {}
    // Submits the component's drawable to the renderer, if it has one.
    virtual bool Submit() { return true; }
    // The owner is set.
    virtual void PostCreate() {}
    virtual void OnEnabled() {}
    virtual void OnDisabled() {}

private:
    bool mEnabled = true;
    RuntimeHandle mOwnerObjectHandle = cNoHandle;
    KZSafePtr<KZGameObject> mOwner;

    KZ_CLASS(KZComponent, KZSerializable)
};
