#pragma once

// Marks the pads on which a tower can be built: blue for the local player, orange for the other one, and red
// where the previewed tower would block the route. The world calls UpdateBuildPlaces in each of its updates.

#include "engine/assets/kzassetreference.h"
#include "engine/threads/kzframesides.h"
#include "engine/graphics/kztechniquedrawable.h"

#include <array>
#include <memory>

class GameWorld;
class KZTextureAsset;

// One square for each pad of a colour.
class BuildableSquaresMesh {
public:
    // Keeps the mesh while the places stay the same.
    void Build(const KZArray<KZVector3>& buildPositions);
    const KZArray<KZVector3>& GetBuildPositions() const { return mBuildPositions; }

    // Gives the next Render the present squares.
    void Submit() { mSubmitted.Update() = mMesh; }
    void Draw(KZGraphicsDeviceContext* context, KZEffect* effect, u32 passCount) const;

private:
    struct Vertex {
        KZPackedVector3 mPosition;
        f32 mUV[2];
        KZPackedVector3 mNormal;
    };
    using Mesh = KZTriangleMesh<Vertex, u32>;

    KZArray<KZVector3> mBuildPositions;
    std::shared_ptr<const Mesh> mMesh;
    KZFrameSides<std::shared_ptr<const Mesh>> mSubmitted;
};

class AnnotationsDrawable : public KZTechniqueDrawable {
public:
    enum Mark : u32 { cOwnPlayer, cOtherPlayer, cBlocksPath, cNumMarks };

    void UpdateBuildPlaces(GameWorld* world);

    bool Submit() override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    std::array<BuildableSquaresMesh, cNumMarks> mSquares;
    std::array<KZAssetReference<KZTextureAsset>, cNumMarks> mTextures;

    KZ_CLASS(AnnotationsDrawable, KZDrawable)
};
