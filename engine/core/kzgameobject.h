#pragma once

// The base of everything that lives in the world and takes part in the frame.
//
// Each frame a game object gets Update, one object after the other, and then AsyncUpdate in a parallel-for,
// where it also submits its drawables to the renderer. Its components get the same passes and see its messages
// first.

#include "engine/assets/kzassetloader.h"
#include "engine/core/auras/kzaurapropertybag.h"
#include "engine/core/kzcomponent.h"

// Objects of the second phase may read those of the first, which have all finished: towers aim at posed mobs.
// Objects of the last phase only show something. They get neither Update nor FixedUpdate, have no fixed order, and
// are not among their parent's children or the object manager's GetGameObjects.
enum class KZAsyncPhase : u8 { First, Second, Effects };

class KZGameObject : public KZAssetLoader {
public:
    ~KZGameObject() override;

    // Makes a component of class T, or of a class derived from it. In the Update and End Frame jobs only.
    template <class T>
    T* AddComponent(const KZClassType* type = T::ClassType()) {
        return static_cast<T*>(AddComponent(type, T::ClassType()));
    }
    // The first component that is a T. In the Update job those still waiting for the end of the frame count
    // too.
    template <class T>
    T* GetComponent(bool includeDisabled = false) const {
        return static_cast<T*>(FindComponent(T::ClassType(), includeDisabled));
    }

    KZAuraPropertyBag& GetAuraPropertyBag() { return mAuraPropertyBag; }
    const KZAuraPropertyBag& GetAuraPropertyBag() const { return mAuraPropertyBag; }
    // 0 when the object lacks the property.
    f32 GetAuraPropertyValue(KZAuraProperty property);

    // Nothing happens when either text is empty.
    void SetLocalVariable(const KZString& name, const KZString& value);
    const KZMap<KZString, KZString>& GetLocalVariables() const { return mLocalVariables; }

    void SetUpdateEnabled(bool enabled) { mUpdateEnabled = enabled; }
    void SetVisible(bool visible) { mVisible = visible; }

    virtual void Reset() {}
    // While an animation is evaluated, on any job thread: the object may turn single bones itself.
    virtual bool WantsPoseOverride() { return false; }
    virtual void OverridePose(f32 /*elapsedSeconds*/) {}
    virtual void AnimationTextEvent(const KZString& text);

    // Not while paused, switched off or loading.
    virtual bool ShouldUpdate();
    virtual void FixedUpdate(f32 deltaTime);
    virtual void Update(f32 deltaTime);
    virtual void AsyncUpdate(f32 deltaTime);
    virtual bool WantsAsyncUpdate() { return true; }
    // These two must give the same answer all through the object's life.
    virtual KZAsyncPhase GetAsyncPhase() const { return KZAsyncPhase::First; }
    // True when Update reads no other game object and keeps to the rules of a parallel-for. Such objects are
    // updated side by side where they follow each other in the list.
    virtual bool HasIndependentUpdate() const { return false; }
    // In a crowd, the fixed steps mostly wait for memory. So this is called shortly before FixedUpdate, to prefetch
    // the object's fields at depth 0, what they point to at depth 1, and what that points to at depth 2.
    virtual void PrefetchFixedUpdate(u32 depth) const;
    virtual bool ShouldAsyncUpdate() { return ShouldUpdate(); }
    virtual bool IsVisible();

    virtual void UpdateComponents(f32 deltaTime);
    virtual void FixedUpdateComponents(f32 deltaTime);
    virtual void AsyncUpdateComponents(f32 deltaTime);
    virtual void SubmitVisualComponents();

    bool ReceiveMessage(KZMessage* message) override;
    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    friend class KZObjectManager;

    KZComponent* AddComponent(const KZClassType* type, const KZClassType* base);
    KZComponent* FindComponent(const KZClassType* type, bool includeDisabled) const;
    void ProcessComponentAdds();

    bool mUpdateEnabled = true;
    bool mVisible = true;
    KZArray<KZComponent*> mComponents;
    KZAuraPropertyBag mAuraPropertyBag;
    KZArray<KZComponent*> mPendingComponents; // until the next End Frame job
    KZMap<KZString, KZString> mLocalVariables;
    u32 mObjectIndex = 0;      // in the object manager's list
    u32 mUpdateListNumber = 0; // the last update list that took the object in

    KZ_CLASS(KZGameObject, KZAssetLoader)
};
