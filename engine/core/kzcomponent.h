#pragma once

// A component adds behaviour or a visual to a game object. KZGameObject::AddComponent creates it. It is
// active from the next frame on and is deleted with its owner.

#include "engine/core/kzruntimehandle.h"
#include "engine/fileio/kzserializable.h"

class KZGameObject;
class KZMessage;

class KZComponent : public KZSerializable {
public:
    KZGameObject* GetOwner() const { return mOwner.Get(); }
    RuntimeHandle GetOwnerHandle() const { return mOwnerObjectHandle; }
    void SetOwner(KZGameObject* owner);

    // A disabled component gets no updates and no messages. SetEnabled calls OnEnabled or OnDisabled even if
    // the state does not change.
    bool IsEnabled() const { return mEnabled; }
    void SetEnabled(bool enabled);

    // Runs before the owner's handler. Marking the message as handled hides it from later components and from
    // the owner.
    virtual void HandleMessage(KZMessage* /*message*/) {}
    virtual void FixedUpdate(f32 /*deltaTime*/) {}
    virtual void Update(f32 /*deltaTime*/) {}
    // Runs in parallel with other objects, so it may touch only what belongs to the owner.
    virtual void AsyncUpdate(f32 /*deltaTime*/) {}
    // Submits the component's drawable to the renderer, if it has one.
    virtual bool Submit() { return true; }
    // Called once the owner has been set.
    virtual void PostCreate() {}
    virtual void OnEnabled() {}
    virtual void OnDisabled() {}

private:
    bool mEnabled = true;
    RuntimeHandle mOwnerObjectHandle = cNoHandle;
    KZSafePtr<KZGameObject> mOwner;

    KZ_CLASS(KZComponent, KZSerializable)
};
