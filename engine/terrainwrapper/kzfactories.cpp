#include "engine/fileio/kzclasstypes.h"
#include "engine/terrainwrapper/biomedescription.h"
#include "engine/terrainwrapper/terrainsettings.h"

void InstallTerrainFactories() {
    KZClassTypes::InstallFactories<TerrainChannel, TDODescription, TDOLayerDescription, BiomeDescription>();
    KZClassTypes::InstallFactories<TerrainSettings, WaterSettings>();
}
