#include "game/core/descriptions/roaddescription.h"

#include "engine/assets/kzdataassets.h"
#include "engine/graphics/models/kzgrannymodel.h"
#include "engine/graphics/models/kzmaterialdescription.h"
#include "engine/utilities/kzcheckedcast.h"

#include <algorithm>

bool RoadSegment::OnSerializeComplete(KZSerializeContext*, bool isWriting) {
    if (!isWriting)
        mModelAsset.Find(mModelFileName);
    return true;
}

bool RoadDescription::AreAssetsLoaded() const {
    return GetMaterialList() && std::ranges::all_of(mRoadSegments, [](const RoadSegment& segment) {
               return segment.mModelAsset.Get();
           });
}

bool RoadDescription::UsesAsset(u32 assetId) const {
    const auto isMeant = [assetId](const KZAsset* asset) { return asset && asset->GetRadId() == assetId; };
    return isMeant(mMaterialList.Get()) ||
           std::ranges::any_of(
               mRoadSegments, [&](const RoadSegment& segment) { return isMeant(segment.mModelAsset.Get()); });
}

KZMaterialListDescription* RoadDescription::GetMaterialList() const {
    return mMaterialList ? KZCheckedCast<KZMaterialListDescription>(mMaterialList->GetObject()) : nullptr;
}

bool RoadDescription::OnSerializeComplete(KZSerializeContext*, bool isWriting) {
    if (isWriting)
        return true;
    mMaterialList.Find(mMaterialListName);
    mTotalWeight = 0.0f;
    for (const RoadSegment& segment : mRoadSegments)
        mTotalWeight += segment.mWeight;
    return true;
}
