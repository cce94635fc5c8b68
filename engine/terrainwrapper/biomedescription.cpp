#include "engine/terrainwrapper/biomedescription.h"

#include "engine/assets/kzdataassets.h"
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
    mTotalProbability = 0.0f;
    for (const TDODescription& object : mObjectDescriptions)
        mTotalProbability += object.mPlacementProbability;
    return true;
}
