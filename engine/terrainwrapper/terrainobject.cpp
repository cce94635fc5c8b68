/*
 * Turns a biome into ground and scattered models, and answers queries about them. SetBiomeFileName
 * requests the asset, OnLoadComplete extracts the biome from it, and SetBiome builds the drawable,
 * applies the transform and scatters the models. The drawable owns the heightmap that the queries
 * and the scattering read, so without a drawable there is no terrain. World positions reach the
 * heightmap through mInverseWorldMatrix, which SetTransform keeps in step with mWorldMatrix.
 */
#include "engine/terrainwrapper/terrainobject.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/graphics/terrain/terraindrawable.h"
#include "engine/messages/kzpost.h"
#include "engine/terrainwrapper/tdomanager.h"

TerrainObject::TerrainObject() : mDistributionObjects(KZCreate<TDOManager>()) {}

// The drawable and the manager were created by this object and go to the delete list. The biome
// belongs to its asset, so just the reference to that is released.
TerrainObject::~TerrainObject() {
    ReleaseBiome();
    gpObjectManager->AddToDeleteList(mDrawable);
    gpObjectManager->AddToDeleteList(mDistributionObjects);
}

void TerrainObject::ReleaseBiome() {
    if (const KZAsset* asset = std::exchange(mBiomeAsset, nullptr))
        gpAssetManager->ReleaseAsset(asset->GetRadId());
}

void TerrainObject::SetBiomeFileName(const KZString& fileName) {
    // Setting the same file again keeps the current terrain and does not restart the load.
    if (mBiomeAsset && mBiomeAsset->GetFileName() == KZFileName(fileName))
        return;
    StopWaiting();
    ReleaseBiome();
    SetBiome(nullptr);
    if (!fileName.IsEmpty() && gpAssetManager) {
        // The name may come from another player's map.
        if (gpAssetManager->FindAssetId(fileName) != cNoRadId)
            mBiomeAsset = AddRequiredAsset(fileName);
        else
            KZLogPrintf(KZLogCategory::Terrain, KZLogLevel::Error, "There is no biome %s.",
                        fileName.GetUtf8Ptr());
    }
    StartLoad();
}

// A file of another type yields a null biome here, and SetBiome then leaves no terrain.
void TerrainObject::OnLoadComplete() {
    if (!mBiomeAsset || !mBiomeAsset->HasData())
        return;
    const auto* data = dynamic_cast<KZSerializedDataAsset*>(mBiomeAsset.Get());
    auto* biome = data ? dynamic_cast<BiomeDescription*>(data->GetObject()) : nullptr;
    if (!biome)
        KZLogPrintf(KZLogCategory::Terrain, KZLogLevel::Error, "%s is not a biome.",
                    mBiomeAsset->GetFileName().GetUtf8Ptr());
    SetBiome(biome);
}

// If the drawable rejects the biome, it is discarded but mBiome stays set. IsReady then returns
// false, yet a later reload of the biome or its heightfield can still try again through
// HandleMessage.
void TerrainObject::SetBiome(BiomeDescription* biome) {
    gpObjectManager->AddToDeleteList(std::exchange(mDrawable, nullptr));
    mBiome = biome;
    if (biome) {
        mDrawable = KZCreate<TerrainDrawable>();
        if (!mDrawable->SetBiome(biome))
            gpObjectManager->AddToDeleteList(std::exchange(mDrawable, nullptr));
    }
    // The offset to the middle depends on the new heightmap's size, so the stored transform must
    // be applied again for each new drawable.
    SetTransform(mTransform);
    BuildDistributionObjects();
}

void TerrainObject::BuildDistributionObjects() {
    constexpr f32 cCellSize = 256.0f;
    if (!mDistributionObjects)
        return;
    // Clearing comes before the check for a drawable, so that removing the terrain also removes
    // its models.
    mDistributionObjects->Clear();
    if (!mDrawable || !mBiome)
        return;
    const Heightmap& heightmap = mDrawable->GetHeightmap();
    mDistributionObjects->CreateCells(heightmap.GetWorldSize(), cCellSize);
    for (const TDOLayerDescription& layer : mBiome->mDistributionLayers)
        mDistributionObjects->AddLayer(layer, heightmap);
}

bool TerrainObject::IsReady() const {
    return !IsLoading() && mDrawable;
}

void TerrainObject::SetTransform(const KZMatrix44& transform) {
    mTransform = transform;
    if (!mDrawable)
        return;
    // Heightmap coordinates start at a corner, so they are shifted by half the size before the
    // transform. In a world of 1000, the point (500, 500) lands on the transform's origin and (0,
    // 0) on (-500, -500).
    const f32 half = mDrawable->GetHeightmap().GetWorldSize() / 2;
    KZMatrix44 toMiddle;
    toMiddle.SetTranslation({-half, -half, 0.0f});
    mWorldMatrix = toMiddle * transform;
    mInverseWorldMatrix = XMMatrixInverse(mWorldMatrix);
    // The drawable receives the transform without the shift, whereas the scattered models, placed
    // in heightmap coordinates, need the shifted matrix.
    mDrawable->SetTransform(transform);
    if (mDistributionObjects)
        mDistributionObjects->GetWorldPlacement().SetFromMatrix(mWorldMatrix);
}

void TerrainObject::SetTerrainVisible(bool visible) {
    mIsTerrainVisible = visible;
}

bool TerrainObject::CreateSunLight() {
    if (!mBiome)
        return false;
    gpLightManager->mSun = KZCreate<KZDirectionalLightObject>("DirectionalLight");
    return true;
}

KZVector3 TerrainObject::WorldToTerrain(const KZVector3& worldPosition) const {
    const KZVector3 local = mInverseWorldMatrix.TransformPoint(worldPosition);
    return {local.x, local.y, 0.0f};
}

f32 TerrainObject::GetHeightAtWorldXY(const KZVector3& worldPosition) const {
    // The function goes on after a failed check, so the result of the assert also guards the
    // access to the drawable.
    if (!KZ_ASSERT(mDrawable, "Can't call GetHeightAtWorldXY before drawable is generated."))
        return 0.0f;
    const KZVector3 local = WorldToTerrain(worldPosition);
    return mDrawable->GetHeightmap().GetHeight(local.x, local.y) + mTransform.GetTranslation().z;
}

f32 TerrainObject::GetLowestHeight() const {
    return mWorldMatrix.TransformPoint({0.0f, 0.0f, mDrawable->GetHeightmap().GetLowestHeight()}).z;
}

bool TerrainObject::HitTest(KZRayPickResult& ray) const {
    if (!mDrawable)
        return false;
    // The test works on a copy in the heightmap's space, so the caller's ray stays unchanged on a
    // miss.
    KZRayPickResult local = ray.ToLocal(mInverseWorldMatrix);
    if (!mDrawable->GetHeightmap().IntersectRay(local))
        return false;
    // The ground hides whatever the ray had hit behind it.
    local.mObjectHit = nullptr;
    ray.FromLocal(local, mWorldMatrix);
    return true;
}

void TerrainObject::RegisterMessages() {
    KZGameObject3D::RegisterMessages();
    Subscribe(MessageType::AssetReloaded);
}

void TerrainObject::HandleMessage(KZMessage* message) {
    const auto* reloaded = KZRead<MessageType::AssetReloaded>(message);
    if (reloaded && mBiome) {
        const auto& [fileName, id] = *reloaded;
        // A new biome or heightfield changes the ground itself and needs a full rebuild. A mask
        // affects just the blending and the scattering, so the drawable is kept; the test is by
        // extension, so any reloaded mask triggers it.
        if ((mBiomeAsset && id == mBiomeAsset->GetRadId()) ||
            (mBiome->mHeightfield && id == mBiome->mHeightfield->GetRadId())) {
            SetBiome(mBiome);
        } else if (fileName.EndsWith(".mask") && mDrawable) {
            mDrawable->InvalidateBlendTexture();
            BuildDistributionObjects();
        }
    }
    if (!message->IsHandled())
        KZGameObject3D::HandleMessage(message);
}

void TerrainObject::SubmitVisualComponents() {
    KZGameObject3D::SubmitVisualComponents();
    // mIsTerrainVisible hides the ground alone. The scattered models are submitted by TDOManager,
    // which does not look at it.
    if (mDrawable && mIsTerrainVisible && IsVisible())
        mDrawable->Submit();
}
