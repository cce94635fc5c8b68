#include "engine/graphics/models/kzmaterialdescription.h"

#include "engine/graphics/models/kzgrannymodel.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

bool KZMaterialChannelDescription::OnSerializeComplete(KZSerializeContext*, bool isWriting) {
    if (!isWriting)
        mTexture.Find(mTextureName);
    return true;
}

const KZMaterialChannelDescription* KZMaterialDescription::GetChannel(u32 channel) const {
    const u8 place = channel < cNumChannels ? mChannelPlaces[channel] : 0;
    return place ? &mChannels[place - 1u] : nullptr;
}

KZTexture* KZMaterialDescription::GetChannelTexture(u32 channel) const {
    const KZMaterialChannelDescription* found = GetChannel(channel);
    return found && found->mTexture ? found->mTexture->GetTexture() : nullptr;
}

bool KZMaterialDescription::PostSerialize(KZSerializeContext*, bool isWriting) {
    if (!isWriting)
        mMaterialName.ToLower();
    return true;
}

bool KZMaterialDescription::OnSerializeComplete(KZSerializeContext*, bool isWriting) {
    if (isWriting)
        return true;
    std::ranges::fill(mChannelPlaces, u8{0});
    for (u32 i = 0; i < std::min<std::size_t>(mChannels.size(), 255); ++i) {
        if (mChannels[i].mChannel < cNumChannels)
            mChannelPlaces[mChannels[i].mChannel] = static_cast<u8>(i + 1);
    }
    return true;
}

const KZMaterialDescription* KZMaterialListDescription::FindMaterial(const KZString& name) const {
    KZString lowerName = name;
    lowerName.ToLower();
    const auto found = mPlacesByName.find(lowerName);
    if (found != mPlacesByName.end())
        return &mMaterials[found->second];
    KZLogPrintf(KZLogCategory::ArtError, KZLogLevel::Error,
                "Failed to find material named \"%s\". Do you need to update the .%s file?",
                name.GetUtf8Ptr(), "materials");
    return nullptr;
}

bool KZMaterialListDescription::OnSerializeComplete(KZSerializeContext*, bool isWriting) {
    if (isWriting)
        return true;
    ++gModelDataVersion;
    mPlacesByName.clear();
    for (u32 i = 0; i < mMaterials.size(); ++i)
        mPlacesByName.emplace(mMaterials[i].mMaterialName, i); // the first of duplicate names wins
    return true;
}
