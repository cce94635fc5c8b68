#pragma once

// The terrain of a level. It loads a biome, draws the ground and the models scattered over it, and answers
// height queries and ray tests, which need no graphics device. The terrain is centred on the origin of its
// transform. Use it only in the Update job.

#include "engine/core/kzgameobject3d.h"

struct BiomeDescription;
class Heightmap;
class TDOManager;
class TerrainDrawable;

class TerrainObject : public KZGameObject3D {
public:
    TerrainObject();
    ~TerrainObject() override;

    // Starts loading the biome. An empty name removes the terrain, and so does an unknown one, with a log line.
    void SetBiomeFileName(const KZString& fileName);
    // Builds the terrain from a biome whose assets have loaded. Null removes it.
    void SetBiome(BiomeDescription* biome);
    // Returns true if the biome has loaded and is valid.
    bool IsReady() const;

    void SetTransform(const KZMatrix44& transform);
    void SetTerrainVisible(bool visible);
    // Creates the sun for a scene that has no world. Returns false if there is no biome.
    bool CreateSunLight();

    // Returns the position in the heightmap's space, with z = 0.
    KZVector3 WorldToTerrain(const KZVector3& worldPosition) const;
    // The terrain must be ready. Positions beyond the border get the border's height.
    f32 GetHeightAtWorldXY(const KZVector3& worldPosition) const;
    // The terrain must be ready.
    f32 GetLowestHeight() const;
    // Shortens the ray and returns true when it hits the ground within its distance.
    bool HitTest(KZRayPickResult& ray) const;

    bool RayTest(KZRayPickResult& ray) override { return HitTest(ray); }
    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void OnLoadComplete() override;
    void SubmitVisualComponents() override;

private:
    void ReleaseBiome();
    void BuildDistributionObjects();

    KZSafePtr<KZAsset> mBiomeAsset; // the object holds a reference to it
    KZSafePtr<BiomeDescription> mBiome;
    KZSafePtr<TerrainDrawable> mDrawable;
    KZSafePtr<TDOManager> mDistributionObjects;
    bool mIsTerrainVisible = true;
    KZMatrix44 mTransform;
    KZMatrix44 mWorldMatrix; // from the heightmap's space to world space
    KZMatrix44 mInverseWorldMatrix;

    KZ_CLASS(TerrainObject, KZGameObject3D)
};
