/*
 * Scatters a biome's models over the terrain and submits those near the cameras. AddLayer loads a
 * layer's mask, lets GenerateObjects roll the instances and sorts them into the cells, while
 * SubmitVisualComponents later walks a range of these cells. CreateCells must run before AddLayer,
 * because it sets the grid that GetCellIndex and mCells depend on. Instances and cell bounds stay
 * in the heightmap's space and get the world placement when they are tested or drawn, so moving
 * the terrain needs no rebuild.
 */
#include "engine/terrainwrapper/tdomanager.h"

#include "engine/assets/kzdataassets.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/math/kzrandom.h"
#include "engine/terrainwrapper/biomedescription.h"
#include "engine/terrainwrapper/heightmap.h"
#include "engine/terrainwrapper/maskimage.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <numbers>

namespace {

constexpr f32 cViewDistance = 2500.0f;
constexpr size_t cMaxInstancesPerLayer = 500000;
constexpr i32 cMaxCellsPerSide = 1024;

f32 Draw(KZMersenneTwister& random) {
    return static_cast<f32>(random.NextReal());
}

// Walks the list and subtracts each probability from a random share of the total. With
// probabilities 1 and 3, a total of 4 and a draw of 0.5, rest starts at 2, drops to 1 after the
// first model, and the second is picked because 3 > 1. The strict comparison skips models with
// probability 0. Index 0 is the fallback when nothing matches.
u32 PickModelIndex(const TDOLayerDescription& layer, KZMersenneTwister& random) {
    f32 rest = Draw(random) * layer.mTotalProbability;
    for (u32 i = 0; i < layer.mObjectDescriptions.size(); ++i) {
        if (layer.mObjectDescriptions[i].mPlacementProbability > rest)
            return i;
        rest -= layer.mObjectDescriptions[i].mPlacementProbability;
    }
    return 0;
}

KZMatrix44 MakeInstanceTransform(const TDOLayerDescription& layer, const KZVector3& position,
                                 const KZVector3& normal, KZMersenneTwister& random) {
    constexpr f32 cPercent = 0.01f;
    constexpr f32 cPi = std::numbers::pi_v<f32>;

    // A tracking of 0 percent keeps the model upright, and 100 percent aligns it with the ground's
    // normal.
    const KZVector3 up =
        (KZVector3::cUnitZ + layer.mNormalTracking * cPercent * (normal - KZVector3::cUnitZ)).GetNormalized();
    // The cross product almost vanishes when up is nearly parallel to the x axis, as on a steep
    // cliff, and could not be normalized reliably. A fixed axis replaces it then.
    KZVector3 forward = up.Cross(KZVector3::cUnitX);
    forward = forward.LengthSquared() < 0.001f ? -KZVector3::cUnitY : forward.GetNormalized();
    // The arcsine, scaled by 2 / pi, spans -1 to 1 and gathers around 0, so most sizes stay near
    // 1. With a variation of 100, draws of 0, 0.5 and 1 give scales of 0.5, 1 and 2.
    const f32 scale =
        std::exp2(std::asin(2 * Draw(random) - 1) * (2 / cPi) * layer.mScaleVariation * cPercent);
    KZMatrix44 ground;
    ground.SetXAxis(forward.Cross(up) * scale);
    ground.SetYAxis(forward * scale);
    ground.SetZAxis(up * scale);
    ground.SetTranslation(position);

    // Rotate the model before tilting it with the ground, or it would lean in a random direction.
    KZMatrix44 pitch, yaw;
    // The arccosine gives 0 to pi, so a randomness of 10 and a draw of 0.5 tilt the model by 9
    // degrees. The yaw follows the pitch and turns that lean to a random side.
    pitch.SetRotationAboutAxis(KZVector3::cUnitX,
                               layer.mPitchRandomness * cPercent * std::acos(2 * Draw(random) - 1));
    yaw.SetRotationAboutAxis(KZVector3::cUnitZ, Draw(random) * 2 * cPi);
    return pitch * yaw * ground;
}

// Measures the scale on the z axis alone, so the matrix must scale all axes equally, as
// MakeInstanceTransform does.
KZSphere TransformSphere(const KZSphere& sphere, const KZMatrix44& matrix) {
    return {matrix.TransformPoint(sphere.mCenter), sphere.mRadius * matrix.GetZAxis().Length()};
}

} // namespace

KZArray<TDOInstance> GenerateObjects(const TDOLayerDescription& layer, const MaskImage& mask,
                                     const Heightmap& heightmap) {
    KZArray<TDOInstance> instances;
    // This also protects the divisions by the mask's sides below and the fallback to model 0 in
    // PickModelIndex.
    if (mask.IsEmpty() || layer.mObjectDescriptions.empty())
        return instances;
    KZLogPrintf(KZLogCategory::Terrain, KZLogLevel::Info, "Generating terrain distribution object layer");
    // The draws follow a fixed order: the cell's test, x, y, model, scale, pitch, yaw. Adding or
    // moving one changes the layout that an existing seed gives.
    KZMersenneTwister random(layer.mRandomSeed);
    const f32 width = heightmap.GetWorldSize() / static_cast<f32>(mask.GetWidth());
    const f32 depth = heightmap.GetWorldSize() / static_cast<f32>(mask.GetHeight());
    for (u32 row = 0; row < mask.GetHeight(); ++row) {
        for (u32 column = 0; column < mask.GetWidth(); ++column) {
            // The density is in instances per million square units.
            f32 expected = mask.GetValue(column, row) / 255.0f * (width * depth) * layer.mDensity * 1e-6f;
            // The whole part of the expected count is certain and the fraction is a chance: 2.3
            // gives two objects, and a third in 30 percent of cases. The test against 0 keeps
            // cells without weight empty even if the draw is 0.
            for (; expected > 0.0f && expected >= Draw(random); expected -= 1.0f) {
                if (instances.size() == cMaxInstancesPerLayer) {
                    KZLogPrintf(KZLogCategory::Terrain, KZLogLevel::Error,
                                "%s: The layer scatters too many objects.", layer.mMaskFileName.GetUtf8Ptr());
                    return {};
                }
                const f32 x = Draw(random) * width + static_cast<f32>(column) * width;
                // Row 0 is the far edge, so it gets the largest y. In a mask of 4 rows, it covers
                // 3 to 4 times the depth.
                const f32 y = Draw(random) * depth + static_cast<f32>(mask.GetHeight() - row - 1) * depth;
                const u32 model = PickModelIndex(layer, random);
                instances.push_back({MakeInstanceTransform(layer, {x, y, heightmap.GetHeight(x, y)},
                                                           heightmap.GetNormal(x, y), random),
                                     model});
            }
        }
    }
    // Without any probability, every object gets the first model.
    KZ_ASSERT(layer.mTotalProbability > 0.0f || instances.empty(), "Logic in PickModelIndex failed.");
    KZLogPrintf(KZLogCategory::Terrain, KZLogLevel::Info, "Generated %i objects",
                static_cast<int>(instances.size()));
    return instances;
}

TDOManager::~TDOManager() {
    Clear();
}

// The drawables and cells must go together, since the instances in the cells hold indices into
// mDrawables.
void TDOManager::Clear() {
    for (KZGrannyDrawable* drawable : std::exchange(mDrawables, {}))
        gpObjectManager->AddToDeleteList(drawable);
    mCells.clear();
    mCellsPerSide = 0;
}

void TDOManager::CreateCells(f32 worldSize, f32 cellSize) {
    Clear();
    // Enlarges the cells where needed to limit the grid's size. A world of 512000 with cells of
    // 256 would need 2000 per side, so the cells become 500 wide and 1024 per side.
    mCellSize = std::max(cellSize, worldSize / cMaxCellsPerSide);
    mCellsPerSide = static_cast<i32>(std::ceil(worldSize / mCellSize));
    mCells.resize(mCellsPerSide * mCellsPerSide);
}

// Coordinates outside the grid go to its border cells. With 4 cells of 256, 600 gives 2 and 5000
// gives 3. Clamping comes before the cast, because converting a float that does not fit an i32 is
// undefined.
i32 TDOManager::GetCellIndex(f32 coordinate) const {
    const f32 cell = coordinate / mCellSize;
    return cell > 0.0f ? static_cast<i32>(std::min(cell, static_cast<f32>(mCellsPerSide - 1))) : 0;
}

// Layers that use the same model share one drawable. The list only grows until Clear, so indices
// already stored in instances stay valid.
u32 TDOManager::FindOrAddDrawable(const KZModelInstanceDescription* model) {
    for (u32 i = 0; i < mDrawables.size(); ++i) {
        if (mDrawables[i]->GetModelInstanceDescription() == model)
            return i;
    }
    mDrawables.push_back(KZCreate<KZGrannyDrawable>());
    mDrawables.back()->SetModelInstanceDescription(model, this);
    return static_cast<u32>(mDrawables.size() - 1);
}

void TDOManager::AddLayer(const TDOLayerDescription& layer, const Heightmap& heightmap) {
    MaskImage mask;
    if (!mask.Load(layer.mMask.Get()))
        return;
    // Runs parallel to the layer's object descriptions. All models are checked before the first
    // instance is added, so a layer is never added in part.
    KZArray<u32> drawableIndices;
    for (const TDODescription& object : layer.mObjectDescriptions) {
        if (!object.GetModel()) {
            KZLogPrintf(KZLogCategory::Terrain, KZLogLevel::Error, "The scattered model %s is not loaded.",
                        object.mModelDescriptionFilename.GetUtf8Ptr());
            return;
        }
        drawableIndices.push_back(FindOrAddDrawable(object.GetModel()));
    }
    for (TDOInstance& instance : GenerateObjects(layer, mask, heightmap)) {
        // Turns the index into the layer's descriptions into one into mDrawables, which the cell's
        // bounds and the drawing use.
        instance.mModelIndex = drawableIndices[instance.mModelIndex];
        const KZVector3 position = instance.mTransform.GetTranslation();
        TDOCell& cell = mCells[GetCellIndex(position.y) * mCellsPerSide + GetCellIndex(position.x)];
        cell.mInstances.push_back(instance);
        cell.mBounds.Merge(
            TransformSphere(mDrawables[instance.mModelIndex]->GetBoundingSphere(), instance.mTransform));
    }
}

TDOManager::CellRange TDOManager::GetCellsNearCameras() const {
    // The length of the inverse's z axis converts world distances to terrain units. If the
    // placement doubles sizes, the view distance of 2500 becomes 1250.
    const KZMatrix44 toTerrain = XMMatrixInverse(GetWorldPlacement().mMatrix);
    // The middle of a cell's bounds may lie a little outside the cell.
    const f32 reach = cViewDistance * toTerrain.GetZAxis().Length() + mCellSize;
    // One box encloses all cameras, so with a split screen the range also covers cells between
    // distant players. IsCellSeen rejects those later.
    KZBoundingBox eyes;
    for (u32 i = 0; i < gpGraphicsManager->GetScreenSegmentCount(); ++i) {
        if (const KZGameCamera* camera = gpGraphicsManager->GetScreenSegmentCamera(i))
            eyes.AddPoint(toTerrain.TransformPoint(camera->GetWorldPlacement().mPosition));
    }
    return {GetCellIndex(eyes.mMin.x - reach), GetCellIndex(eyes.mMin.y - reach),
            GetCellIndex(eyes.mMax.x + reach), GetCellIndex(eyes.mMax.y + reach)};
}

bool TDOManager::IsCellSeen(const TDOCell& cell) const {
    if (cell.mBounds.IsEmpty())
        return false;
    const KZSphere bounds = TransformSphere(cell.mBounds, GetWorldPlacement().mMatrix);
    // Bit i of the mask stands for screen segment i. A segment counts only if it has a camera,
    // sees the bounds and is near enough to their middle.
    const u32 mask = gpGraphicsManager->GetScreenSegmentVisibilityMask(bounds, false);
    for (u32 i = 0; i < gpGraphicsManager->GetScreenSegmentCount(); ++i) {
        const KZGameCamera* camera = gpGraphicsManager->GetScreenSegmentCamera(i);
        if (camera && mask >> i & 1 &&
            (bounds.mCenter - camera->GetWorldPlacement().mPosition).Length() <= cViewDistance)
            return true;
    }
    return false;
}

void TDOManager::SubmitVisualComponents() {
    if (mCells.empty() || !IsVisible() || !gpGraphicsManager)
        return;
    const bool showsAll = gpCommandLineArgs->IsSpecified(KZOption::NoCulling);
    const CellRange range =
        showsAll ? CellRange{0, 0, mCellsPerSide - 1, mCellsPerSide - 1} : GetCellsNearCameras();
    KZPlacement placement;
    for (i32 y = range.mFirstY; y <= range.mLastY; ++y) {
        for (i32 x = range.mFirstX; x <= range.mLastX; ++x) {
            const TDOCell& cell = mCells[y * mCellsPerSide + x];
            if (!showsAll && !IsCellSeen(cell))
                continue;
            for (const TDOInstance& instance : cell.mInstances) {
                // One drawable serves all instances of its model, so each Submit must directly
                // follow its own SetPlacement.
                placement.SetFromMatrix(instance.mTransform * GetWorldPlacement().mMatrix);
                mDrawables[instance.mModelIndex]->SetPlacement(placement);
                mDrawables[instance.mModelIndex]->Submit();
            }
        }
    }
}
