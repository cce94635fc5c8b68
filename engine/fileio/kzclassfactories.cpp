#include "engine/fileio/kzclasstypes.h"
#include "engine/fileio/kzstream.h"

// The engine's classes that can be made. A class joins when it exists.
void KZClassTypes::InstallEngineFactories() {
    InstallFactories<KZSerializable, KZStream>();
}
