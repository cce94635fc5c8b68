#include "game/core/descriptions/roaddescription.h"

#include "engine/assets/kzdataassets.h"
#include "engine/graphics/models/kzmaterialdescription.h"
#include "engine/utilities/kzcheckedcast.h"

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
