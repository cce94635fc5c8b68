#include "game/core/blocks/lightblock.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "game/core/blocks/blockeditorproperties.h"

LightBlock::LightBlock() = default;

LightBlock::~LightBlock() {
    gpObjectManager->AddToDeleteList(mLight);
}

bool LightBlock::InitializeBlock(BlockDescription* description) {
    if (!InitializeAs(description, BlockAttributeFlags::Light, "light"))
        return false;
    CreateLight();
    return true;
}

KZPointLightObject* LightBlock::GetLight() const {
    return mLight;
}

void LightBlock::CreateLight() {
    KZ_ASSERT(mLightType == LightType::Point,
              "Unimplemented or undefined light type (Creating a point light instead)");
    if (!gpLightManager) // Tools have no scene to light.
        return;
    if (!mLight)
        mLight = KZCreate<KZPointLightObject>();
    mLight->mFalloffExponent = mFalloffStrength;
    mLight->mRadius = mFalloffRadius;
    mLight->mIntensity = mLightIntensity;
    mLight->mColor = mLightColor;
    UpdateLightPlacement();
}

void LightBlock::UpdateLightPlacement() {
    if (mLight)
        mLight->SetPosition(GetModelMatrix().GetTranslation());
}

void LightBlock::Update(f32 deltaTime) {
    Block::Update(deltaTime);
    UpdateLightPlacement();
}

BlockEditorProperties* LightBlock::CreateEditorProperties(const KZVector3Int<i32>& gridCoordinates) const {
    auto* properties = KZCreate<LightBlockEditorProperties>();
    properties->FillFromTarget(this, gridCoordinates);
    return properties;
}

void LightBlock::HandleMessage(KZMessage* message) {
    if (const auto* properties = dynamic_cast<LightBlockEditorProperties*>(ReadEditorProperties(message))) {
        mLightType = properties->mLightType;
        mLightColor = properties->mLightColor;
        mLightIntensity = properties->mLightIntensity;
        mFalloffRadius = properties->mFalloffRadius;
        mFalloffStrength = properties->mFalloffStrength;
        CreateLight();
    }
    Block::HandleMessage(message);
}

bool LightBlock::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    const auto field = [&](auto* member) { return KZSerialize(context, stream, isWriting, member); };
    u32 version = 1;
    const bool ok = Block::Serialize(context, stream, isWriting) && field(&version) &&
                    (version == 0 || (field(&mLightType) && field(&mLightColor) && field(&mLightIntensity) &&
                                      field(&mFalloffRadius) && field(&mFalloffStrength)));
    if (!isWriting)
        CreateLight();
    return ok;
}
