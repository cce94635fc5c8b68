#include "engine/fileio/kzclasstypes.h"
#include "engine/graphics/particleeffects/kzparticleeffectdata.h"

void InstallParticleFactories() {
    KZClassTypes::InstallFactories<KZParticleEmitterData, KZParticleEffectData>();
}
