/*
 * Installs the factories of the two basic file classes, which InstallEngineFactories sets too.
 */
#include "engine/fileio/kzclasstypes.h"
#include "engine/fileio/kzserializable.h"
#include "engine/fileio/kzstream.h"

void InstallFileIOFactories() {
    KZClassTypes::InstallFactories<KZSerializable>();
    KZClassTypes::InstallFactories<KZStream>();
}
