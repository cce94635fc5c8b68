#include "engine/fileio/kzclasstypes.h"
#include "engine/graphics/particleeffects/kzparticleeffectdrawable.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/graphics/particleeffects/kzpositionedparticleinstance.h"

void InstallParticleFactories() {
    KZClassTypes::InstallFactories<KZParticleEmitterData, KZParticleEffectData>();
    KZClassTypes::InstallFactories<KZParticleSystem, KZParticleEffectDrawable, KZParticleEmitterInstance>();
    KZClassTypes::InstallFactories<KZPositionedParticleInstance, KZAttachedParticleInstance,
                                   KZMovingParticleInstance>();
}
