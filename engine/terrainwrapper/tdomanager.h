#pragma once

// Manages the models that a biome scatters over the terrain. They are generated once and sorted into square
// cells. Each frame, it submits the models of the nearby cells that a camera sees, and does not visit other
// cells. Its placement maps the heightmap's space to world space. It must not be changed while the objects'
// asynchronous updates run.

#include "engine/core/kzgameobject3d.h"
#include "engine/math/kzshapes.h"

class Heightmap;
class MaskImage;
struct TDOLayerDescription;

struct TDOInstance {
    KZMatrix44 mTransform;
    u32 mModelIndex = 0;
};

// Generates the instances of a layer, which refer to its models by index. The same input always gives the
// same instances.
KZArray<TDOInstance> GenerateObjects(const TDOLayerDescription& layer, const MaskImage& mask,
                                     const Heightmap& heightmap);

class TDOManager : public KZGameObject3D {
public:
    ~TDOManager() override;

    // Removes all models and makes empty cells for a terrain of this size.
    void CreateCells(f32 worldSize, f32 cellSize);
    void Clear();
    // A layer whose mask or models are missing adds nothing.
    void AddLayer(const TDOLayerDescription& layer, const Heightmap& heightmap);

    void SubmitVisualComponents() override;

private:
    struct TDOCell {
        KZArray<TDOInstance> mInstances; // their model indices refer to mDrawables
        KZSphere mBounds;
    };
    struct CellRange {
        i32 mFirstX, mFirstY, mLastX, mLastY;
    };

    u32 FindOrAddDrawable(const KZModelInstanceDescription* model);
    i32 GetCellIndex(f32 coordinate) const;
    CellRange GetCellsNearCameras() const;
    bool IsCellSeen(const TDOCell& cell) const;

    f32 mCellSize = 0.0f;
    i32 mCellsPerSide = 0;
    KZArray<TDOCell> mCells;
    KZArray<KZSafePtr<KZGrannyDrawable>> mDrawables; // one for each model, submitted once for each instance

    KZ_CLASS(TDOManager, KZGameObject3D)
};
