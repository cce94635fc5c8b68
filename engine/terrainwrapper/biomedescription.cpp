/*
 * Turns the file names in a biome's records into asset references as each record finishes
 * serializing. Each layer also gets the sum of its models' weights.
 */
#include "engine/terrainwrapper/biomedescription.h"

#include "engine/assets/kzdataassets.h"
#include "engine/graphics/kzgraphicsassets.h"
#include "engine/graphics/models/kzmodelinstancedescription.h"
#include "engine/utilities/kzcheckedcast.h"

KZModelInstanceDescription* TDODescription::GetModel() const {
    return mModel ? KZCheckedCast<KZModelInstanceDescription>(mModel->GetObject()) : nullptr;
}

bool TDODescription::OnSerializeComplete(KZSerializeContext*, bool) {
    mModel.Find(mModelDescriptionFilename);
    return true;
}

bool TDOLayerDescription::OnSerializeComplete(KZSerializeContext*, bool) {
    mMask.Request(mMaskFileName);
    // Starting from zero keeps a repeated call from adding to the old sum. Weights of 1 and 3 give
    // 4.
    mTotalProbability = 0.0f;
    for (const TDODescription& object : mObjectDescriptions)
        mTotalProbability += object.mPlacementProbability;
    return true;
}

bool BiomeDescription::OnSerializeComplete(KZSerializeContext*, bool isWriting) {
    if (isWriting)
        return true;
    mHeightfield.Request(mHeightfieldName);
    // With two stored channels, slots 2 to 4 take their names from this default channel. Channels
    // past the fifth are not requested.
    const TerrainChannel absent;
    for (u32 i = 0; i < cMaxChannels; ++i) {
        const TerrainChannel& channel = i < mTerrainChannels.size() ? mTerrainChannels[i] : absent;
        mChannelAssets[i].mMask.Request(channel.mMaskFileName);
        mChannelAssets[i].mDiffuse.Request(channel.mDiffuseFilename);
        mChannelAssets[i].mNormal.Request(channel.mNormalFilename);
    }
    return true;
}
