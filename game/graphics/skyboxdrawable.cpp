#include "game/graphics/skyboxdrawable.h"

#include "engine/graphics/kzgraphicsmanager.h"

bool SkyBoxDrawable::Submit() {
    KZEffect* effect = GetEffectToSubmit(KZStandardEffect::SkyBox);
    if (!effect || !mTexture)
        return false;
    const KZVector3 angles = mRotationAngles * -cDegreesToRadians;
    KZMatrix44 rotation;
    rotation.SetRotationFromEuler(angles.y, angles.x, angles.z);
    SetTextureParameter(effect, "gSamplerSky", mTexture);
    mParameters.Set<KZShaderParameterMatrix>(effect, "gWorldMatrix", rotation);
    gpGraphicsManager->AddBucketRenderable(
        KZPass::SkyBox, MakeRenderable(effect, effect->FindTechnique("RenderSkyBox", true)));
    return true;
}

void SkyBoxDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/, u32 passCount,
                            KZBucketRenderable* item) {
    mMesh.Draw(context, item->GetEffect(), passCount);
}
