#include "tools/kzassets/levelcatalog.h"

#include "engine/fileio/kzfilename.h"
#include "engine/graphics/models/kzgrannymodel.h"
#include "engine/graphics/models/kzmodelinstancedescription.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/descriptions/blockdescription.h"
#include "tools/kzassets/record.h"
#include "tools/modelmaker/maker.h"

#include <algorithm>
#include <cstring>

namespace fs = std::filesystem;

using modelmaker::Mistake;

namespace {

const KZModelInstanceLOD& GetFirstLOD(LevelCatalog& catalog, const BlockDescription& type) {
    const std::string name = type.mBlockMidAssetName.GetUtf8Ptr();
    const auto* description = catalog.GetRecord<KZModelInstanceDescription>(name);
    if (description->mModels.empty())
        throw Mistake{"\"" + name + "\" has no model"};
    return description->mModels[0];
}

} // namespace

LevelCatalog::~LevelCatalog() {
    for (const auto& [name, record] : mRecords)
        DestroySerializableObject(record);
}

fs::path LevelCatalog::FindSource(std::string name) const {
    if (!KZFileName(name.c_str()).IsSafeRelative())
        return {};
    std::ranges::replace(name, '\\', '/');
    const std::string assetName = KZFileName(name.c_str()).GetUtf8Ptr();
    for (const std::string& source :
         {name, name + ".json", name + ".png", fs::path(name).replace_extension(".model").string()}) {
        if (GetAssetName(source) == assetName && fs::is_regular_file(mContentFolder / source))
            return mContentFolder / source;
    }
    return {};
}

fs::path LevelCatalog::GetSource(const std::string& name) const {
    fs::path source = FindSource(name);
    if (source.empty())
        throw Mistake{"there is no asset \"" + name + "\""};
    return source;
}

void LevelCatalog::UseAsset(const std::string& name, u32 line) {
    if (mUsedAssets.contains(name))
        return;
    GetSource(name);
    mUsedAssets.insert(name);
    mpLevel->mReferences.push_back({name, std::to_string(line)});
}

void LevelCatalog::UseEvent(const std::string& name, u32 line) {
    mpLevel->mReferences.push_back({name, std::to_string(line), NameKind::Event});
}

KZSerializable* LevelCatalog::GetRecord(const std::string& name, const KZClassType* type, u32 line) {
    auto known = mRecords.find(name);
    if (known == mRecords.end()) {
        const fs::path path = GetSource(name);
        mpLevel->mInputs.push_back(path);
        JsonSource source;
        std::vector<std::string> errors; // The record's own build reports them.
        std::vector<AssetReference> references;
        known = mRecords
                    .emplace(name,
                             source.Read(path, &errors) ? ParseRecord(source, &errors, &references) : nullptr)
                    .first;
        for (const AssetReference& reference : references) {
            if (line != 0)
                mpLevel->mReferences.push_back({reference.mText, std::to_string(line)});
        }
    }
    if (!known->second || !known->second->IsA(type))
        throw Mistake{"\"" + name + "\" has mistakes, or is no " + type->mName};
    return known->second;
}

BlockDescription* LevelCatalog::UseBlockType(const std::string& name, u32 line) {
    const std::string assetName = name.ends_with(".block") ? name : "Blocks/" + name + ".block";
    if (!mUsedAssets.contains(assetName) && !HasAsset(assetName))
        throw Mistake{"there is no block type \"" + name + "\""};
    UseAsset(assetName, line);
    auto* type = GetRecord<BlockDescription>(assetName);
    const BlockDescription* other = gBlockContent->GetBlockDescription(type->mId);
    if (other && other != type)
        throw Mistake{"\"" + name + "\" has the same id as " +
                      gBlockContent->GetBlockAssetName(type->mId).GetUtf8Ptr()};
    gBlockContent->AddDescription(type, KZFileName(assetName.c_str()));
    return type;
}

std::map<std::string, KZVector3> LevelCatalog::ReadBones(const std::string& modelName) {
    const fs::path source = GetSource(modelName);
    const modelmaker::MakeResult file = modelmaker::MakeModel(source);
    mpLevel->mInputs.push_back(source);
    KZGrannyModel model;
    if (!file.errors.empty() || !model.Initialize(file.bytes.data(), file.bytes.size(), modelName.c_str()) ||
        !model.GetSkeleton())
        throw Mistake{"the model \"" + modelName + "\" has mistakes"};
    std::map<std::string, KZVector3> bones;
    for (const host::models::GrannyBone& bone : model.GetSkeleton()->bones) {
        KZMatrix44 inverse;
        std::memcpy(inverse.m, bone.inverseWorld, sizeof inverse.m);
        bones.emplace(bone.name ? bone.name : "", XMMatrixInverse(inverse).GetTranslation());
    }
    return bones;
}

KZVector3 LevelCatalog::GetBonePosition(const BlockDescription* type, const std::string& bone) {
    const std::string modelName = GetFirstLOD(*this, *type).mModelFileName.GetUtf8Ptr();
    if (!mBones.contains(modelName))
        mBones.emplace(modelName, ReadBones(modelName));
    const auto found = mBones[modelName].find(bone);
    if (found == mBones[modelName].end())
        throw Mistake{"the model \"" + modelName + "\" has no bone \"" + bone + "\""};
    return found->second;
}

u32 LevelCatalog::GetMaterialIndex(const BlockDescription* type, const std::string& name) {
    const KZArray<KZString>& names = GetFirstLOD(*this, *type).mMaterialListName;
    for (u32 i = 0; i < names.size(); ++i) {
        if (names[i].GetView() == name || names[i].GetView() == name + ".materials")
            return i;
    }
    throw Mistake{"\"" + std::string(type->mBlockMidAssetName.GetView()) + "\" has no material \"" + name +
                  "\""};
}
