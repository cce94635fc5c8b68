/*
 * Installs the KZClassTypes factories for the terrain's descriptions, settings, drawables and game
 * objects in one function, grouped into three calls. A terrain class that is missing from these
 * lists gets no factory here.
 */
#include "engine/fileio/kzclasstypes.h"
#include "engine/graphics/terrain/terraindrawable.h"
#include "engine/graphics/terrain/terrainmesh.h"
#include "engine/graphics/terrain/waterdrawable.h"
#include "engine/terrainwrapper/biomedescription.h"
#include "engine/terrainwrapper/tdomanager.h"
#include "engine/terrainwrapper/terrainobject.h"
#include "engine/terrainwrapper/terrainsettings.h"

void InstallTerrainFactories() {
    KZClassTypes::InstallFactories<TerrainChannel, TDODescription, TDOLayerDescription, BiomeDescription>();
    KZClassTypes::InstallFactories<TerrainObject, TDOManager, TerrainDrawable, TerrainMesh, WaterDrawable>();
    KZClassTypes::InstallFactories<TerrainSettings, WaterSettings>();
}
