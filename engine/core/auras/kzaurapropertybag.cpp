/*
 * Auras sit in two lists. ApplyAuraStack puts a new one in mNewAuras under a lock, and
 * ProcessNewAuras later moves it to mAuras or merges it into a matching aura there. Values are
 * computed from mAuras alone, so a new aura counts only after that move. GetValue caches its
 * result together with mVersion, and changes to the stacks bump mVersion through MarkDirty, which
 * makes the cached results stale without clearing them.
 */
#include "engine/core/auras/kzaurapropertybag.h"

#include "engine/core/auras/kzaura.h"
#include "engine/core/auras/kzaurapropertysum.h"
#include "engine/core/auras/kzaurasystem.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "engine/threads/kzparallelfor.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>
#include <bit>

namespace {

KZString GetPropertyName(KZAuraProperty property) {
    KZArray<KZString> names;
    KZString(KZGetEnumerators(property)).Tokenize(", ", &names);
    const size_t index = static_cast<size_t>(property);
    return index < names.size() ? names[index] : KZString();
}

// Descriptions are compared by address. The same aura from two sources makes two instances, unless
// its ShareStacks flag is set. The description must not be null, because an aura without one would
// compare equal and the flags would then be read through the null pointer.
bool IsSameAura(const KZAura& aura, const KZAuraDescription* description, RuntimeHandle source) {
    return aura.GetDescription() == description &&
           (KZHasAny(description->mFlags, KZAuraFlags::ShareStacks) || aura.GetSource() == source);
}

} // namespace

KZAuraPropertyBag::~KZAuraPropertyBag() {
    // Auras that are still waiting are moved first, so that the loop below also deletes those.
    ProcessNewAuras();
    for (KZAura* aura : mAuras)
        if (aura)
            gpObjectManager->AddToDeleteList(aura);
}

bool KZAuraPropertyBag::Has(KZAuraProperty property) const {
    const u32 index = static_cast<u32>(property);
    return index < cNumProperties && (mPropertyMask >> index & 1);
}

void KZAuraPropertyBag::SetBaseValue(KZAuraProperty property, f32 value) {
    const u32 index = static_cast<u32>(property);
    if (index >= cNumProperties) // A damaged record may hold any number.
        return;
    mPropertyMask |= static_cast<u16>(1 << index);
    mBaseValues[index] = value;
    // The empty entry has version 0, whereas mVersion starts at 1 and counts up, so the next
    // GetValue recomputes this property. The other cached values stay valid.
    mValues[index].store({}, std::memory_order_relaxed);
}

bool KZAuraPropertyBag::GetBaseValue(KZAuraProperty property, f32* out) const {
    if (Has(property)) {
        *out = mBaseValues[static_cast<u32>(property)];
        return true;
    }
    KZLogPrintf(KZLogCategory::Aura, KZLogLevel::Warning,
                "Tried to get base value for non-existant aura property \"%s\" on message target \"0x%08x\".",
                GetPropertyName(property).GetUtf8Ptr(), mOwnerHandle);
    return false;
}

bool KZAuraPropertyBag::GetValue(KZAuraProperty property, f32* out) {
    KZ_ASSERT(property != KZAuraProperty::Health,
              "Getting the value of the health property will be inaccurate if any auras modify this object's "
              "health.  "
              "Use GetBaseHealth isntead!");
    if (Has(property)) {
        // The version is read before the auras are summed. If another job changes stacks
        // meanwhile, the result is stored under the old version and the next read recomputes it.
        // Read afterwards, the version could mark an outdated sum as current.
        const u32 index = static_cast<u32>(property), version = mVersion;
        CachedValue cached = mValues[index].load(std::memory_order_relaxed);
        if (cached.mVersion != version) {
            cached = {GetModifiedValue(property, mBaseValues[index]), version};
            mValues[index].store(cached, std::memory_order_relaxed);
        }
        *out = cached.mValue;
        return true;
    }
    KZLogPrintf(KZLogCategory::Aura, KZLogLevel::Warning,
                "Tried to get value for non-existant aura property \"%s\" on message target \"0x%08x\".",
                GetPropertyName(property).GetUtf8Ptr(), mOwnerHandle);
    return false;
}

// Effects add up and do not compound. With a base of 100, two stacks of an aura with a flat value
// of 10 and a ratio of 1.2 give (20 + 100) * 1.4 = 168. Three stacks of a ratio of 0.5 would make
// the factor -0.5, which is clamped to 0.
f32 KZAuraPropertyBag::GetModifiedValue(KZAuraProperty property, f32 baseValue) const {
    KZAuraPropertySum sum{property};
    for (const KZAura* aura : mAuras) {
        if (const KZAuraDescription* description = aura ? aura->GetDescription() : nullptr)
            sum.Add(*description, aura->GetStacks());
    }
    return sum.ApplyTo(baseValue);
}

KZArray<KZAura*> KZAuraPropertyBag::GetAurasAffectingProperty(KZAuraProperty property) const {
    KZArray<KZAura*> affecting;
    for (KZAura* aura : mAuras) {
        const KZAuraDescription* description = aura ? aura->GetDescription() : nullptr;
        if (description &&
            std::any_of(description->mPersistentEffects.begin(), description->mPersistentEffects.end(),
                        [&](const auto& effect) { return effect.mPropertyType == property; }))
            affecting.push_back(aura);
    }
    return affecting;
}

void KZAuraPropertyBag::ApplyAuraStack(KZMessage* message) {
    const auto* data = message ? KZRead<MessageType::AuraStack>(message) : nullptr;
    if (!data)
        return;
    const KZMessageData_AuraStack& stack = *data;
    if (stack.mAuraAsset.IsEmpty() || stack.mNumStacks <= 0.0f)
        return;
    KZAuraDescription* description = GetAuraDescription(stack.mAuraAsset);
    // The aura needs at least one flag in common with the owner's mask, so an empty mask keeps out
    // every aura.
    if (!description || !KZHasAny(description->mFlags, mTargetMask))
        return;

    // Only mAuras is searched. A second message from the same source before the next step
    // therefore creates another new aura, and ProcessNewAuras merges the two.
    const auto found = std::find_if(mAuras.begin(), mAuras.end(), [&](const KZAura* present) {
        return present && IsSameAura(*present, description, stack.mSource);
    });
    KZAura* aura = found == mAuras.end() ? nullptr : found->Get();
    if (aura && !stack.mAllowStackingOnExistingAuras)
        return;
    if (!aura) {
        aura = KZCreate<KZAura>();
        if (!aura->Initialize(description, mOwnerHandle, stack.mSource, message)) {
            gpObjectManager->AddToDeleteList(aura);
            return;
        }
        const KZScopedLock lock(mNewAurasLock);
        mNewAuras.push_back(aura);
        mHasNewAuras = true;
    }
    KZLogPrintf(
        KZLogCategory::Aura, KZLogLevel::Verbose,
        "Applying aura \"%s\" stacks (%.2f) from message target \"0x%08x\" on message target \"0x%08x\".",
        stack.mAuraAsset.GetUtf8Ptr(), static_cast<f64>(stack.mNumStacks), aura->GetSource(), mOwnerHandle);
    aura->ApplyStacks(stack.mNumStacks, stack.mSource);
    MarkDirty();
}

void KZAuraPropertyBag::ProcessNewAuras() {
    if (!mHasNewAuras)
        return;
    KZArray<KZSafePtr<KZAura>> arrived;
    {
        // Swapping the list out keeps the lock short, and ApplyAuraStack can go on adding while
        // the arrivals are merged.
        const KZScopedLock lock(mNewAurasLock);
        arrived.swap(mNewAuras);
        mHasNewAuras = false;
    }
    for (KZAura* aura : arrived) {
        const KZAuraDescription* description = aura ? aura->GetDescription() : nullptr;
        if (!aura)
            continue;
        // The search includes arrivals that this loop has already moved, so several new instances
        // of one aura also end up as one. An aura without a description matches nothing and is
        // kept apart.
        const auto same = std::find_if(mAuras.begin(), mAuras.end(), [&](const KZAura* present) {
            return present && description && IsSameAura(*present, description, aura->GetSource());
        });
        if (same == mAuras.end()) {
            mAuras.push_back(aura);
        } else {
            (*same)->MergeStacks(aura);
            aura->StopAttachedEffects(); // the existing aura shows its own effects
            gpObjectManager->AddToDeleteList(aura);
        }
    }
    MarkDirty();
}

void KZAuraPropertyBag::Update(f32 deltaTime) {
    ProcessNewAuras();
    const auto willTrigger = [=](const KZAura* aura) { return aura && aura->WillTrigger(deltaTime); };
    // No aura has advanced yet at this point, so running Update again from the start applies
    // deltaTime only once. The bag must still exist at the join, because the lambda holds a plain
    // pointer to it.
    if (KZIsInParallelSlice() && std::ranges::any_of(mAuras, willTrigger))
        return KZRunAfterJoin([this, deltaTime] { Update(deltaTime); });

    // If a message sent during this loop adds an aura to this bag, the aura goes to mNewAuras, so
    // mAuras does not grow under the iteration.
    for (KZSafePtr<KZAura>& slot : mAuras) {
        KZAura* aura = slot;
        if (!aura)
            continue;
        bool changed = false;
        aura->Update(deltaTime, &changed);
        if (changed)
            MarkDirty();
        if (aura->GetStacks() > 0.0f)
            continue;
        KZLogPrintf(
            KZLogCategory::Aura, KZLogLevel::Verbose,
            "Deleting aura \"%s\" on message target \"0x%08x\" because its total stacks is zero or less.",
            aura->GetDescription() ? aura->GetDescription()->mNameLocalized.GetUtf8Ptr() : "", mOwnerHandle);
        // The slot is cleared before the message goes out, so that a receiver that reads this bag
        // no longer finds the aura. The empty slots are erased only after the loop, which keeps
        // its iterators valid.
        slot = nullptr;
        KZPost<MessageType::AuraRemoved>(aura->GetHandle(), mOwnerHandle, aura->GetHandle());
        gpObjectManager->AddToDeleteList(aura);
    }
    std::erase_if(mAuras, [](const KZAura* aura) { return !aura; });
}

// The source is not compared, so with several instances of one aura the first in mAuras loses the
// stacks. An aura left with none stays in the list until the next Update deletes it and posts
// AuraRemoved.
void KZAuraPropertyBag::RemoveAuraStacks(const KZString& auraName, f32 stacks) {
    if (auraName.IsEmpty() || stacks <= 0.0f)
        return;
    const KZAuraDescription* description = GetAuraDescription(auraName);
    const auto found = std::find_if(mAuras.begin(), mAuras.end(), [&](const KZAura* aura) {
        return aura && description && aura->GetDescription() == description;
    });
    if (found == mAuras.end())
        return;
    KZLogPrintf(KZLogCategory::Aura, KZLogLevel::Verbose,
                "Removing aura \"%s\" stacks (%.2f) on message target \"0x%08x\".", auraName.GetUtf8Ptr(),
                static_cast<f64>(stacks), mOwnerHandle);
    (*found)->RemoveStacks(stacks);
    MarkDirty(); // must come last, or another job could cache the old value again
}

void KZAuraPropertyBag::RemoveAllAuras() {
    KZLogPrintf(KZLogCategory::Aura, KZLogLevel::Verbose, "Removing all auras on message target \"0x%08x\".",
                mOwnerHandle);
    for (KZAura* aura : mAuras)
        if (aura)
            aura->RemoveStacks(aura->GetStacks());
    MarkDirty();
}

bool KZAuraPropertyBag::HasStacks() const {
    return std::any_of(mAuras.begin(), mAuras.end(),
                       [](const KZAura* aura) { return aura && aura->GetStacks() != 0.0f; });
}

void KZAuraPropertyBag::Prefetch(u32 depth) const {
    if (depth == 0)
        KZPrefetch(mAuras.data(), static_cast<u32>(mAuras.size() * sizeof mAuras[0]));
    if (depth == 1)
        for (const KZSafePtr<KZAura>& aura : mAuras)
            aura.Prefetch(sizeof(KZMessageTarget) + 32); // up to the timers
}

bool KZAuraPropertyBag::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    // One path serves both directions, so the order of the calls below is the stored format, and
    // reordering them would break existing data.
    const auto serialize = [&](auto* value) { return KZSerialize(context, stream, isWriting, value); };
    u32 version = 3;
    if (!serialize(&version))
        return false;
    if (version < 1 || version > 3)
        return true;

    // Waiting auras are moved first, so that they are written too, or replaced on reading.
    ProcessNewAuras();
    if (!isWriting) { // The stored auras replace those that the owner has just given itself.
        for (KZAura* aura : std::exchange(mAuras, {})) {
            if (aura)
                aura->StopAttachedEffects();
            gpObjectManager->AddToDeleteList(aura);
        }
    }
    if (!serialize(&mAuras))
        return false;
    if (version < 3) { // older versions stored some auras in a second list
        KZArray<KZSafePtr<KZAura>> others;
        if (!serialize(&others))
            return false;
        mAuras.insert(mAuras.end(), others.begin(), others.end());
    }
    if (!serialize(&mTargetMask))
        return false;
    if (version == 1)
        return true;

    u32 count = static_cast<u32>(std::popcount(mPropertyMask));
    if (!serialize(&count))
        return false;
    // The last step clears the lowest set bit, so a mask of binary 1010 yields index 1 and then 3.
    // On reading, the count comes from the stream, and index 0 only provides placeholders that the
    // stream overwrites.
    for (u32 i = 0, unwritten = mPropertyMask; i < count; ++i, unwritten &= unwritten - 1) {
        const i32 index = isWriting ? std::countr_zero(unwritten) : 0;
        auto property = static_cast<KZAuraProperty>(index);
        f32 baseValue = mBaseValues[index];
        if (!serialize(&property) || !serialize(&baseValue))
            return false;
        // Properties that are missing from the data keep the base values that the owner has set.
        if (!isWriting)
            SetBaseValue(property, baseValue);
    }
    return true;
}
