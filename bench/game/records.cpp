// Reading and writing of records against a function that handles the same bytes member by member.

#include "bench/ratio.h"
#include "engine/core/app/kzengineclasses.h"
#include "engine/fileio/kzserialize.h"
#include "game/gameclasses.h"
#include "game/core/descriptions/towerdescription.h"

namespace {

// One set of templates both writes and reads a tower description, with the direction fixed at
// compile time, so a single list of members decides the order of the bytes either way. Block
// frames a record with a header, List puts a count before its entries, and Text and Number handle
// the values. The timed loops in main go through 1,000 different descriptions 100 times over one
// stream, once with these templates and once with the serializer of the engine. Reading takes the
// bytes that the write measurement left in the stream, so writing has to run first.
constexpr u32 cNumTowers = 100000;
constexpr u32 cNumDifferent = 1000; // what fits into the cache would flatter both

template <bool IsWriting, class T>
bool Number(KZStream& stream, T& value) {
    return IsWriting ? stream.Write(&value, sizeof value) : stream.Read(&value, sizeof value);
}
template <bool IsWriting>
bool Text(KZStream& stream, KZString& value) {
    return value.Serialize(&stream, IsWriting, false);
}
// A block starts with eight bytes: a word with the version in its top 8 bits and the size in the
// lower 24, then the layout hash. The size counts the header too, so version 5 with 300 bytes
// gives 0x0500012C. A block has to stay below 16 MiB, or its size would run into the version.
template <bool IsWriting>
bool Block(KZStream& stream, u32 version, u32 layoutHash, auto&& members) {
    const u64 start = stream.GetPosition();
    u32 header[2] = {version << 24, layoutHash};
    if (!Number<IsWriting>(stream, header))
        return false;
    if (!IsWriting && (header[0] >> 24 != version || header[1] != layoutHash))
        return false;
    if (!members())
        return false;
    // When reading, the members have to end exactly where the stored size says, so a list of
    // members that takes too many or too few bytes fails here.
    if (!IsWriting)
        return stream.GetPosition() == start + (header[0] & 0xFFFFFF);
    const u32 size = static_cast<u32>(stream.GetPosition() - start) | version << 24;
    // The first word went out with a size of zero, since the size is known only now. Patching it
    // in the buffer leaves the position at the end of the block, where the next record follows.
    std::memcpy(stream.GetBuffer() + start, &size, sizeof size);
    return true;
}
template <bool IsWriting, class T>
bool List(KZStream& stream, KZArray<T>& list, auto&& element) {
    u32 count = static_cast<u32>(list.size());
    if (!Number<IsWriting>(stream, count))
        return false;
    // When writing, the count is the list's own size and this changes nothing. When reading, it
    // makes the entries that the loop then fills.
    list.resize(count);
    for (T& entry : list) {
        if (!element(entry))
            return false;
    }
    return true;
}

// The operands of && run from left to right, so the order of the members here is their order in
// the stream, and the first failure ends the record. The controller descriptions have no code for
// an element: only an empty list gets through, which is what Fill leaves.
template <bool IsWriting>
bool Tower(KZStream& s, TowerDescription& t) {
    constexpr bool w = IsWriting;
    u64 key = 0;
    return Block<w>(s, 5, 0xAAFFBE11, [&] {
        return Text<w>(s, t.mAnimate_Deploy) && Text<w>(s, t.mAnimate_FireWeapon) &&
               Text<w>(s, t.mAnimate_Idle) && Text<w>(s, t.mAnimate_ReloadWeapon) &&
               Number<w>(s, t.mAnimate_ReloadWeaponPeriod) && Text<w>(s, t.mAnimate_Retract) &&
               Text<w>(s, t.mAuraBoneAttachment) && Number<w>(s, t.mAutoDetectionRange) &&
               Number<w>(s, t.mBeamIntensity) && Text<w>(s, t.mBeamTexture) &&
               Number<w>(s, t.mBeamTextureCycleDistance) &&
               Number<w>(s, t.mBeamVerticalOffsetSpeedMultiplier) && Number<w>(s, t.mBeamWidth) &&
               List<w>(s, t.mControllerDescriptions, [&](auto&) { return false; }) && Number<w>(s, t.mCost) &&
               List<w>(s, t.mDefaultAuras,
                       [&](KZOwned<KZAuraReference>& aura) {
                           u32 typeHash = KZAuraReference::cTypeHash;
                           // Each aura is preceded by a running number, which starts at 1 for
                           // every tower, and by its type hash. When reading, both variables take
                           // what the stream holds.
                           ++key;
                           if (!Number<w>(s, key) || !Number<w>(s, typeHash))
                               return false;
                           // The list holds only pointers, so reading has to make the object
                           // before its members can be filled. The release function in main
                           // deletes it again.
                           if (!w)
                               aura = new KZAuraReference;
                           return Block<w>(s, 0, 0x2C696155, [&] {
                               return Text<w>(s, aura->mAura) && Number<w>(s, aura->mStacks);
                           });
                       }) &&
               Text<w>(s, t.mDescriptionStringTableId) &&
               List<w>(s, t.mEventMap,
                       [&](KZStringPair& pair) {
                           return Block<w>(s, 0, 0x2088E674,
                                           [&] { return Text<w>(s, pair.mKey) && Text<w>(s, pair.mValue); });
                       }) &&
               Number<w>(s, t.mFirePointHeight) &&
               List<w>(s, t.mFirePointNodeNameArray, [&](KZString& name) { return Text<w>(s, name); }) &&
               Number<w>(s, t.mFiringBeamType) && Number<w>(s, t.mIdleSeekMaxTargetLockOnTime) &&
               Number<w>(s, t.mIdleSeekMinTargetLockOnTime) && Number<w>(s, t.mIdleSeekRotationRateScale) &&
               Number<w>(s, t.mInternalBeamHeight) && Text<w>(s, t.mLongDescriptionStringTableId) &&
               Text<w>(s, t.mMobTargetNodeName) && Text<w>(s, t.mModelAssetName) &&
               Text<w>(s, t.mNameStringTableId) && Text<w>(s, t.mPitchAimNodeName) &&
               Number<w>(s, t.mPitchDownLimit) && Number<w>(s, t.mPitchRatePerSecond) &&
               Number<w>(s, t.mPitchUpLimit) && Number<w>(s, t.mSortValue) && Text<w>(s, t.mTowerTypeName) &&
               Number<w>(s, t.mTracerMaxDelayBetweenTracers) && Number<w>(s, t.mTracerMaxTargetOffsetXY) &&
               Number<w>(s, t.mTracerMaxTargetOffsetZ) && Number<w>(s, t.mTracerMinDelayBetweenTracers) &&
               Number<w>(s, t.mTracerSpeed) && Text<w>(s, t.mTypeStringTableId) && Text<w>(s, t.mUIIcon) &&
               Text<w>(s, t.mUISummaryIcon) && Text<w>(s, t.mUITypeIcon) && Number<w>(s, t.mUpgrade) &&
               Text<w>(s, t.mYawAimNodeName) && Number<w>(s, t.mYawRatePerSecond);
    });
}

// Finds the string members through the type's own table of offsets and gives each a text made of
// its name and the number, so tower 7 gets "mUIIcon 7". Other members keep their defaults, apart
// from the three lists below.
void Fill(TowerDescription& tower, u32 number) {
    for (const KZMember& member : *TowerDescription::RecordType()) {
        if (member.mType->mForm == KZStoredForm::String)
            *reinterpret_cast<KZString*>(reinterpret_cast<u8*>(&tower) + member.mOffset) =
                KZFormat("%s %u", member.mName, number);
    }
    tower.mDefaultAuras.push_back(new KZAuraReference);
    tower.mDefaultAuras[0]->mAura = "Auras/slow.aura";
    tower.mEventMap.resize(2);
    tower.mEventMap[0].mKey = tower.mEventMap[1].mKey = "fire";
    tower.mFirePointNodeNameArray = {"l_fire_left", "l_fire_right"};
}

} // namespace

int main() {
    InstallGameFactories();
    InstallEngineFactories();
    KZClassTypes::Create();
    SetPlainSerializableHooks();
    KZArray<TowerDescription> towers(cNumDifferent);
    for (u32 i = 0; i < cNumDifferent; ++i)
        Fill(towers[i], i);

    KZStream stream;
    // For 1,000 records this leaves about 67,000 bytes each.
    stream.AllocateBuffer(64 * 1024 * 1024);
    KZArray<u64> starts(cNumDifferent + 1);
    // Every 1,000 towers the position returns to the start, so tower i always meets record i, and
    // a later lap overwrites or rereads the same bytes.
    const auto forAll = [&](auto&& handle) {
        bool ok = true;
        for (u32 i = 0; i < cNumTowers; ++i) {
            if (i % cNumDifferent == 0)
                stream.SetPosition(0);
            // The call stands before ok, so a failure does not cut the remaining work short; it
            // ends the program after the loop.
            ok = handle(towers[i % cNumDifferent]) && ok;
        }
        if (!ok)
            std::abort();
    };
    bench::Ratio(
        "write 100,000 tower descriptions / by hand", 1.5,
        [&] { forAll([&](TowerDescription& tower) { return Tower<true>(stream, tower); }); },
        [&] {
            forAll([&](TowerDescription& tower) {
                KZSerializeContext context;
                return KZSerializeContext::SerializeObject(&context, &stream, true, &tower);
            });
        });
    // Reading makes new auras, so the old ones have to go first, and the assignment brings back
    // the defaults. Both ways of reading call this, so its cost is in both times.
    const auto release = [](TowerDescription& tower) {
        for (auto& aura : tower.mDefaultAuras)
            delete aura.Get();
        tower = TowerDescription();
    };
    bench::Ratio(
        "read 100,000 tower descriptions / by hand", 1.5,
        [&] {
            forAll([&](TowerDescription& tower) {
                release(tower);
                return Tower<false>(stream, tower);
            });
        },
        [&] {
            forAll([&](TowerDescription& tower) {
                release(tower);
                KZSerializeContext context;
                return KZSerializeContext::SerializeObject(&context, &stream, false, &tower);
            });
        });
    return 0;
}
