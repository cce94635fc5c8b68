/*
 * Draws the sky as a textured box in its own pass. Submit sets the texture and rotation and queues
 * the item, and Render draws the mesh.
 */
#include "game/graphics/skyboxdrawable.h"

#include "engine/graphics/kzgraphicsmanager.h"

KZMatrix44 SkyBoxDrawable::GetRotation() const {
    // Converts to radians and reverses the direction, so 90 degrees become -pi / 2. The Euler call
    // takes y first, then x and z.
    const KZVector3 angles = mRotationAngles * -cDegreesToRadians;
    KZMatrix44 rotation;
    rotation.SetRotationFromEuler(angles.y, angles.x, angles.z);
    return rotation;
}

bool SkyBoxDrawable::Submit() {
    KZEffect* effect = GetEffectToSubmit(KZStandardEffect::SkyBox);
    if (!effect || !mTexture)
        return false;
    SetTextureParameter(effect, "gSamplerSky", mTexture);
    mParameters.Set<KZShaderParameterMatrix>(effect, "gWorldMatrix", GetRotation());
    gpGraphicsManager->AddBucketRenderable(
        KZPass::SkyBox, MakeRenderable(effect, effect->FindTechnique("RenderSkyBox", true)));
    return true;
}

void SkyBoxDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/, u32 passCount,
                            KZBucketRenderable* item) {
    mMesh.Draw(context, item->GetEffect(), passCount);
}
