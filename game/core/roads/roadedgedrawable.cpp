#include "game/core/roads/roadedgedrawable.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/models/kzmaterialdescription.h"
#include "engine/threads/kzframejob.h"

RoadEdgeDrawable::~RoadEdgeDrawable() {
    ClearMeshes();
}

void RoadEdgeDrawable::AddMesh(RoadEdgeMesh* mesh) {
    KZ_ASSERT_IN_UPDATE_JOB("RoadEdgeDrawable::AddMesh");
    mesh->ComputeBounds();
    mMeshes.push_back(mesh);
    mBounds.Merge(mesh->GetBounds());
}

void RoadEdgeDrawable::ClearMeshes() {
    for (RoadEdgeMesh* mesh : std::exchange(mMeshes, {}))
        gpObjectManager->AddToDeleteList(mesh);
    mBounds = {};
}

RoadEdgeDrawable::Techniques RoadEdgeDrawable::SetMaterial(KZEffect* effect,
                                                           const KZMaterialDescription& material) {
    KZTexture* normalMap = material.GetChannelTexture(KZMaterialDescription::cNormalRoughness);
    SetTextureParameter(effect, "gSamplerDiffuse",
                        material.GetChannelTexture(KZMaterialDescription::cDiffuse));
    SetTextureParameter(effect, "gSamplerNormalRoughness", normalMap);
    SetTextureParameter(effect, "gSamplerControlMask",
                        material.GetChannelTexture(KZMaterialDescription::cControlMask));

    const char* kind = !normalMap              ? "Plain"
                       : normalMap->HasAlpha() ? "NormalMappedGlowSimple"
                                               : "NormalMapped";
    Techniques techniques;
    techniques.mShadows = effect->FindTechnique("ObjectShadows_Rigid", true);
    switch (gpGraphicsManager->GetRenderMode()) {
        case KZRenderMode::DeferredLighting:
            techniques.mDepthNormal = effect->FindTechniqueVariant("DepthNormal_Rigid", {kind});
            techniques.mSolid = effect->FindTechniqueVariant("LightPrepassFinal_Rigid", {kind});
            break;
        case KZRenderMode::DeferredShading:
            techniques.mSolid = effect->FindTechniqueVariant("GBuffer_Rigid", {kind});
            break;
        case KZRenderMode::ForwardShading:
            techniques.mSolid = effect->FindTechniqueVariant(
                "ForwardRender_Rigid", {kind, gpGraphicsManager->GetQuality().mLighting < 2,
                                        gpGraphicsManager->AreShadowsEnabled()});
            break;
    }
    return techniques;
}

bool RoadEdgeDrawable::Submit() {
    KZEffect* effect = GetEffectToSubmit(KZStandardEffect::Models);
    if (!effect || mMeshes.empty())
        return false;
    const auto getMask = [this](const KZSphere& bounds) {
        return gpGraphicsManager->GetScreenSegmentVisibilityMask({bounds.mCenter + mOffset, bounds.mRadius},
                                                                 true);
    };
    if (getMask(mBounds) == 0)
        return true;
    KZMatrix44 world;
    world.SetTranslation(mOffset);
    mParameters.Set<KZShaderParameterMatrix>(effect, "gWorldMatrix", world);
    // Whatever model was drawn before has left its own values in the effect.
    for (const char* name : {"gAlphaRefDiffuse", "gAlphaRefShadows"})
        mParameters.Set<KZShaderParameterFloat>(effect, name, 0.0f);

    const KZMaterialDescription* material = nullptr;
    Techniques techniques;
    for (RoadEdgeMesh* mesh : mMeshes) {
        const u32 mask = getMask(mesh->GetBounds());
        if (mask == 0 || !mesh->GetMaterial())
            continue;
        if (std::exchange(material, mesh->GetMaterial()) != mesh->GetMaterial())
            techniques = SetMaterial(effect, *material);
        const auto submitTo = [&](KZPass pass, i32 technique) {
            KZBucketRenderableInfo info = MakeRenderable(effect, technique);
            info.mSegmentMask = mask;
            info.mMesh = mesh;
            gpGraphicsManager->AddBucketRenderable(pass, info);
        };
        submitTo(KZPass::ObjectShadows, techniques.mShadows);
        submitTo(KZPass::DepthNormal, techniques.mDepthNormal);
        submitTo(KZPass::SolidGeometry, techniques.mSolid);
    }
    return true;
}

void RoadEdgeDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/, u32 passCount,
                              KZBucketRenderable* item) {
    if (const KZMeshBase* mesh = item->mMesh)
        static_cast<const RoadEdgeMesh*>(mesh)->Render(context, item->GetEffect(), passCount);
}
