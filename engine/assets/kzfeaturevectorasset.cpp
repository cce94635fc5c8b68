#include "engine/assets/kzfeaturevectorasset.h"

#include "engine/fileio/kzserializecontext.h"

void KZFeatureVectorAsset::Load(bool*) {
    KZSerializeContext context(GetFileName());
    KZStream* stream = mStream;
    mFeatureVectors.clear();
    u32 count = 0;
    mLoadSucceeded = KZSerializeContext::SerializeVersion(&context, stream, false) &&
                     stream->ReadU32(&count, context.mSwapBytes);
    for (u32 i = 0; i < count && mLoadSucceeded; ++i) {
        KZFeatureVector& vector = mFeatureVectors.emplace_back();
        mLoadSucceeded = stream->ReadString(&vector.mName, context.mSwapBytes);
        vector.mName.ToLower();
        for (u32 component = 0; component < KZFeatureVector::cNumComponents && mLoadSucceeded; ++component) {
            u32 value = 0;
            mLoadSucceeded = stream->ReadU32(&value, context.mSwapBytes);
            if (mLoadSucceeded)
                vector.SetComponent(component, value);
        }
    }
    KZ_ASSERT(mLoadSucceeded, "KZFeatureVectorAsset failed to load correctly: \"%s\"",
              GetFileName().GetUtf8Ptr());
    SetStream(nullptr);
}
