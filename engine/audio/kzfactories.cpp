#include "engine/audio/kzaudiomanager.h"
#include "engine/audio/kzaudiomanagermiles.h"
#include "engine/fileio/kzclasstypes.h"

void InstallAudioFactories() {
    KZClassTypes::InstallFactories<KZAudioManagerNone, KZAudioManagerXact>();
    KZClassTypes::InstallFactories<KZAudioManagerMiles>();
}
