#pragma once

// Base class for all objects in the world that are updated each frame.
//
// Each frame a game object gets Update, one object after the other, and then AsyncUpdate in a parallel-for,
// where it also submits its drawables to the renderer. Its components get the same passes and see its messages
// first.

#include "engine/assets/kzassetloader.h"
#include "engine/core/auras/kzaurapropertybag.h"
#include "engine/core/kzcomponent.h"

#include <span>

// The second phase starts after the first has finished, so its objects may read those of the first. For
// example, towers aim at mobs that are already posed. Objects of the last phase are purely visual. They get
// neither Update nor FixedUpdate, have no fixed order, and are not among their parent's children or in the
// object manager's GetGameObjects.
enum class KZAsyncPhase : u8 { First, Second, Effects };

class KZGameObject : public KZAssetLoader {
public:
    ~KZGameObject() override;

    // Creates a component of class T or of a derived class. Call it only in the Update and End Frame jobs.
    template <class T>
    T* AddComponent(const KZClassType* type = T::ClassType()) {
        return static_cast<T*>(AddComponent(type, T::ClassType()));
    }
    // Returns the first component that is a T. In the Update job this includes components added during the
    // current frame.
    template <class T>
    T* GetComponent(bool includeDisabled = false) const {
        return static_cast<T*>(FindComponent(T::ClassType(), includeDisabled));
    }

    KZAuraPropertyBag& GetAuraPropertyBag() { return mAuraPropertyBag; }
    const KZAuraPropertyBag& GetAuraPropertyBag() const { return mAuraPropertyBag; }
    // Returns 0 if the object does not have the property.
    f32 GetAuraPropertyValue(KZAuraProperty property);

    // Does nothing if the name or the value is empty.
    void SetLocalVariable(const KZString& name, const KZString& value);
    const KZMap<KZString, KZString>& GetLocalVariables() const { return mLocalVariables; }

    void SetUpdateEnabled(bool enabled) { mUpdateEnabled = enabled; }
    void SetVisible(bool visible) { mVisible = visible; }

    virtual void Reset() {}
    // These are called on any job thread while an animation is evaluated. They let the object rotate
    // individual bones itself.
    virtual bool WantsPoseOverride() { return false; }
    virtual void OverridePose(f32 /*elapsedSeconds*/) {}
    virtual void AnimationTextEvent(const KZString& text);

    // Returns false while the object is paused or loading, or its updates are disabled.
    virtual bool ShouldUpdate();
    virtual void FixedUpdate(f32 deltaTime);
    virtual void Update(f32 deltaTime);
    virtual void AsyncUpdate(f32 deltaTime);
    virtual bool WantsAsyncUpdate() { return true; }
    // These two must give the same answer all through the object's life.
    virtual KZAsyncPhase GetAsyncPhase() const { return KZAsyncPhase::First; }
    // Returns true if Update reads no other game object and follows the rules of a parallel-for. Such objects
    // are updated in parallel where they are consecutive in the list.
    virtual bool HasIndependentUpdate() const { return false; }
    // Objects with an independent Update are asked this before each fixed step. If that step follows the same
    // rules, it is taken in parallel too. Otherwise it waits until the neighbours' parallel steps are over.
    virtual bool IsFixedUpdateIndependent() const { return false; }
    // In a crowd, the updates mostly wait for memory. So this is called shortly before each parallel one, to prefetch
    // what the object points to at depth 0, and what that points to at depths 1 and 2.
    virtual void PrefetchUpdate(u32 depth) const;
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
    KZArray<KZComponent*> mPendingComponents; // added to mComponents in the next End Frame job
    KZMap<KZString, KZString> mLocalVariables;
    u32 mObjectIndex = 0;      // the index in the object manager's list
    u32 mUpdateListNumber = 0; // the last update list that included this object

    KZ_CLASS(KZGameObject, KZAssetLoader)
};

// Calls the function with each object, and meanwhile prefetches the following ones in stages.
template <class Function>
void KZForEachPrefetched(std::span<KZGameObject* const> objects, const Function& function) {
    constexpr size_t cStride = 2; // objects between two stages
    for (size_t index = 0; index < objects.size(); ++index) {
        if (index + 4 * cStride < objects.size())
            KZPrefetch(objects[index + 4 * cStride], sizeof(KZAssetLoader) + 64); // up to the list of auras
        for (u32 depth = 0; depth < 3; ++depth) {
            if (const size_t ahead = index + (3 - depth) * cStride; ahead < objects.size())
                objects[ahead]->PrefetchUpdate(depth);
        }
        function(objects[index]);
    }
}
