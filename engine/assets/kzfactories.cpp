/*
 * Gives KZClassTypes the factories for the asset classes, the content pack item, the feature
 * vector library and the managers and loaders that work with them.
 */
#include "engine/assets/featurevectorlibrary.h"
#include "engine/assets/kzasset.h"
#include "engine/assets/kzassetloader.h"
#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzbackgroundfileloader.h"
#include "engine/assets/kzdataassets.h"
#include "engine/assets/kzdlcmanager.h"
#include "engine/assets/kzfeaturevectorasset.h"
#include "engine/assets/kzpackfileasset.h"
#include "engine/assets/kzstringtableasset.h"
#include "engine/fileio/kzclasstypes.h"

void InstallAssetFactories() {
    // KZRawDataAsset is not listed because it has no KZ_CLASS entry of its own and serves as the
    // base of the binary and Lua assets.
    KZClassTypes::InstallFactories<KZBinaryDataAsset, KZLuaScriptAsset, KZXmlAsset, KZMapFileAsset,
                                   KZSerializedDataAsset, KZBehaviorTreeAsset>();
    KZClassTypes::InstallFactories<KZDLCItem>();
    KZClassTypes::InstallFactories<FeatureVectorLibrary, KZFeatureVectorAsset>();
    KZClassTypes::InstallFactories<KZPackFileAsset>();
    KZClassTypes::InstallFactories<KZStringTableAsset>();
    KZClassTypes::InstallFactories<KZAssetManager, KZAsset, KZBackgroundFileLoader, KZAssetLoader,
                                   KZDLCManager>();
}
