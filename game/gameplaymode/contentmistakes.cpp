#include "game/gameplaymode/contentmistakes.h"

#include "engine/graphics/models/kzgrannymodel.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/descriptions/blockdescription.h"
#include "game/core/descriptions/descriptionassets.h"
#include "game/core/descriptions/gamesettings.h"
#include "game/core/descriptions/missionscript.h"
#include "game/core/descriptions/mobdescription.h"
#include "game/core/descriptions/names.h"
#include "game/core/descriptions/projectiledescription.h"
#include "game/core/descriptions/specialweapondescription.h"
#include "game/core/descriptions/towerdescription.h"
#include "game/core/missions/eventssystem.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/towers/towersystem.h"

#include <algorithm>
#include <set>
#include <string>

namespace {

// In units, of which a voxel has 30. A model that is smaller was most likely exported in another scale.
constexpr f32 cSmallestRadius = 1.0f;

void Report(const KZString& text) {
    static std::set<std::string, std::less<>> sReported;
    if (sReported.emplace(text.GetView()).second)
        KZLogPrintf(KZLogCategory::ArtError, KZLogLevel::Warning, "%s", text.GetUtf8Ptr());
}

// A model that has not loaded has every name. Whoever builds the object reports it.
bool HasBone(const KZModelInstanceDescription* model, const KZString& name) {
    const KZGrannyModel* nearest = model ? model->GetFirstModel() : nullptr;
    return !nearest || nearest->FindBone(name.GetUtf8Ptr()) >= 0;
}

bool HasAnimationBucket(const KZModelInstanceDescription& model, KZString name) {
    name.ToLower();
    return std::ranges::count(model.GetAnimationBuckets(), name, &KZAnimationBucketSettings::mName) > 0;
}

// Checks all names in a record and in those inside it that are of the kinds below.
class Checker {
public:
    // The owner is how the log calls the record. The model may be null.
    Checker(KZString owner, const KZString& modelName, const KZModelInstanceDescription* model)
        : mOwner(std::move(owner)), mModelName(modelName), mModel(model) {}

    void Check(const KZSerializable& record) const {
        for (const KZRecordType* type = record.GetRecordType(); type; type = type->mGetBase()) {
            for (const KZMember& member : *type)
                CheckMember(*member.mType, reinterpret_cast<const u8*>(&record) + member.mOffset,
                            GetNameRule(type->mName, member.mName));
        }
    }

private:
    void CheckMember(const KZStoredType& type, const void* member, const NameRule& rule) const {
        if (type.mForm == KZStoredForm::String) {
            CheckName(*static_cast<const KZString*>(member), rule);
        } else if (type.mForm == KZStoredForm::Record) {
            Check(*static_cast<const KZSerializable*>(member));
        } else if (type.mForm == KZStoredForm::Pointer) {
            if (const auto* record = dynamic_cast<const KZSerializable*>(type.mGetObject(member)))
                Check(*record);
        } else if (type.mForm == KZStoredForm::Array) {
            const auto* elements = static_cast<const u8*>(type.mGetElements(const_cast<void*>(member)));
            for (u32 i = 0; i < type.mGetCount(member); ++i)
                CheckMember(*type.mElement, elements + u64{i} * type.mElement->mSize, rule);
        }
    }

    void CheckName(const KZString& name, const NameRule& rule) const {
        if (name.IsEmpty() || rule.mRole == NameRole::Defines)
            return;
        if (rule.mKind == NameKind::ParticleEffect && gpParticleSystem &&
            !gpParticleSystem->FindEffectData(name))
            ReportMissing("particle effect", name);
        else if (rule.mKind == NameKind::Projectile && !gTowerSystem->GetProjectileDescription(name))
            ReportMissing("projectile", name);
        if (rule.mRole != NameRole::UsesOfModel || !mModel)
            return;
        if (rule.mKind == NameKind::Bone && !HasBone(mModel, name))
            ReportMissingInModel("bone", name);
        else if (rule.mKind == NameKind::Animation && mModel->GetAnimationBucketIndex(name) == cNoAnimation)
            ReportMissingInModel("animation", name);
        else if (rule.mKind == NameKind::AnimationBucket && !HasAnimationBucket(*mModel, name))
            ReportMissingInModel("animation bucket", name);
    }

    void ReportMissing(const char* kind, const KZString& name) const {
        Report(KZFormat("%s names the %s \"%s\", which does not exist.", mOwner.GetUtf8Ptr(), kind,
                        name.GetUtf8Ptr()));
    }
    void ReportMissingInModel(const char* kind, const KZString& name) const {
        Report(KZFormat("%s names the %s \"%s\", which the model %s does not have.", mOwner.GetUtf8Ptr(),
                        kind, name.GetUtf8Ptr(), mModelName.GetUtf8Ptr()));
    }

    const KZString mOwner, mModelName;
    const KZModelInstanceDescription* mModel;
};

// Checks the description of an object, and its model.
void Check(const KZString& owner, const KZSerializable& description, const KZString& modelName) {
    KZAssetReference<KZSerializedDataAsset> asset;
    const KZModelInstanceDescription* model = FindModelDescription(modelName, &asset);
    Checker(owner, modelName, model).Check(description);
    if (!model || !model->GetFirstModel())
        return;
    Checker(KZFormat("The model %s", modelName.GetUtf8Ptr()), modelName, model).Check(*model);
    if (const f32 radius = model->GetBoundingSphere().mRadius; radius < cSmallestRadius)
        Report(KZFormat("%s has the model %s, which is only %.2f units wide. A voxel has 30 units.",
                        owner.GetUtf8Ptr(), modelName.GetUtf8Ptr(), static_cast<f64>(2.0f * radius)));
}

// Towers aim at this bone of each mob.
void CheckTargetBone(const KZString& owner, const KZString& name) {
    const KZArray<MobDescription*>& mobs = gMobSystem->GetMobDescriptions();
    const auto hasBone = [&](const MobDescription* mob) {
        KZAssetReference<KZSerializedDataAsset> asset;
        return name.IsEmpty() || HasBone(FindModelDescription(mob->mModelAssetName, &asset), name);
    };
    if (std::ranges::none_of(mobs, hasBone)) {
        Report(
            KZFormat("%s aims at the bone \"%s\", which no mob has.", owner.GetUtf8Ptr(), name.GetUtf8Ptr()));
        return;
    }
    for (const MobDescription* mob : mobs) {
        if (!hasBone(mob))
            Report(KZFormat("The mob \"%s\" lacks the bone \"%s\", at which towers aim.",
                            mob->mMobName.GetUtf8Ptr(), name.GetUtf8Ptr()));
    }
}

} // namespace

void ReportContentMistakes(const EventsSystem& missionEvents) {
    const auto name = [](const char* kind, const KZString& text) {
        return KZFormat("The %s \"%s\"", kind, text.GetUtf8Ptr());
    };
    for (const TowerDescription* tower : gTowerSystem->GetTowerDescriptions()) {
        const KZString owner =
            KZFormat("The tower \"%s\" of level %u", tower->mTowerTypeName.GetUtf8Ptr(), tower->mUpgrade);
        Check(owner, *tower, tower->mModelAssetName);
        CheckTargetBone(owner, tower->mMobTargetNodeName);
    }
    for (const ProjectileDescription* projectile : gTowerSystem->GetProjectileDescriptions())
        Check(name("projectile", projectile->mProjectileTypeName), *projectile, projectile->mModelAssetName);
    for (const SpecialWeaponDescription* weapon : gTowerSystem->GetSpecialWeaponDescriptions())
        Check(name("special weapon", weapon->mTypeName), *weapon, "");
    for (const MobDescription* mob : gMobSystem->GetMobDescriptions())
        Check(name("mob", mob->mMobName), *mob, mob->mModelAssetName);
    KZArray<BlockDescription*> blocks;
    gBlockContent->GetBlockDescriptions(&blocks);
    for (const BlockDescription* block : blocks)
        Check(name("block", gBlockContent->GetBlockAssetName(block->mId)), *block, block->mBlockMidAssetName);
    Check("The game's settings", GetGameSettings(), "");
    missionEvents.ForEachEvent([&](const Event& event) { Check(name("event", event.mName), event, ""); });
}
