#include "game/core/blocks/annotationsdrawable.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/networking/kzplayers.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/world/gamesession.h"
#include "game/core/world/gameworld.h"

void BuildableSquaresMesh::Build(const KZArray<KZVector3>& buildPositions) {
    constexpr f32 cLift = 0.5f;
    constexpr f32 cCorners[4][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};

    if (buildPositions == mBuildPositions)
        return;
    mBuildPositions = buildPositions;
    auto mesh = std::make_shared<Mesh>();
    for (const KZVector3& center : buildPositions) {
        const auto first = static_cast<u32>(mesh->mVertices.size());
        for (const auto& [u, v] : cCorners) {
            const KZVector3 offset((2 * u - 1) * cVoxelSize, (1 - 2 * v) * cVoxelSize, cLift);
            mesh->mVertices.push_back({center + offset, {u, v}, {}});
        }
        for (const u32 corner : {0, 3, 2, 0, 2, 1})
            mesh->mIndices.push_back(first + corner);
    }
    mMesh = std::move(mesh);
}

void BuildableSquaresMesh::Draw(KZGraphicsDeviceContext* context, KZEffect* effect, u32 passCount) const {
    mSubmitted.Render()->Draw(context, effect, passCount);
}

void AnnotationsDrawable::UpdateBuildPlaces(GameWorld* world) {
    // Two players at one machine need to see who owns the occupied pads as well.
    const bool sharesMachine =
        gpGameSession && gpGameSession->GetMultiplayerMode() == MultiplayerMode::OfflineTwoPlayers;
    const i32 ownBit = GetLocalPlayerId() == 1 ? 1 : 2;
    const i32 otherBit = IsOnline() || sharesMachine ? 3 - ownBit : 0;

    KZArray<KZVector3> places[cNumMarks];
    for (BuildableBlock* pad : world->mBuildableBlocks) {
        if (!pad || pad->GetOccupantBoostTower() || !pad->IsVisible() || pad->IsAnimating() ||
            (!sharesMachine && pad->GetBuildState() != BuildState::Free))
            continue;
        if (pad->mPlayerPermissions & ownBit)
            places[cOwnPlayer].push_back(pad->GetBuildPosition());
        if (pad->mPlayerPermissions & otherBit)
            places[cOtherPlayer].push_back(pad->GetBuildPosition());
    }
    for (u32 slot = 0; gPathSystem && slot < PathSystem::cNumPreviewSlots; ++slot) {
        if (const BuildableBlock* pad = gPathSystem->GetPreviewBlock(slot))
            places[cBlocksPath].push_back(pad->GetBuildPosition());
    }
    for (u32 mark = 0; mark < cNumMarks; ++mark)
        mSquares[mark].Build(places[mark]);
}

bool AnnotationsDrawable::Submit() {
    static constexpr const char* cTextureNames[cNumMarks] = {"Textures/ann_buildplace_blue.png",
                                                             "Textures/ann_buildplace_orange.png",
                                                             "Textures/ann_nobuildplace_red.png"};

    KZEffect* effect = GetEffectToSubmit(KZStandardEffect::Models);
    if (!effect)
        return false;
    mParameters.Set<KZShaderParameterMatrix>(effect, "gWorldMatrix", KZMatrix44());
    // A pad that both players may use shows the local player's colour.
    for (const Mark mark : {cOtherPlayer, cOwnPlayer, cBlocksPath}) {
        if (!mTextures[mark])
            mTextures[mark].Request(cTextureNames[mark]);
        KZTexture* texture = mTextures[mark] ? mTextures[mark]->GetTexture() : nullptr;
        if (!texture || mSquares[mark].GetBuildPositions().empty())
            continue;
        mSquares[mark].Submit();
        SetTextureParameter(effect, "gSamplerDiffuse", texture);
        KZBucketRenderableInfo info =
            MakeRenderable(effect, effect->FindTechnique("Translucent_Rigid", true));
        info.mUserValue = mark;
        gpGraphicsManager->AddBucketRenderable(KZPass::TranslucentGeometry, info);
    }
    return true;
}

void AnnotationsDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/, u32 passCount,
                                 KZBucketRenderable* item) {
    mSquares[item->mUserValue].Draw(context, item->GetEffect(), passCount);
}
