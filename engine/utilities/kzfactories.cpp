/*
 * Calls KZClassTypes::InstallFactories for the string pair, user setting and job profiler classes,
 * all from one function.
 */
#include "engine/fileio/kzclasstypes.h"
#include "engine/utilities/debug/kzjobprofiler.h"
#include "engine/utilities/kzstringpair.h"
#include "engine/utilities/kzusersettings.h"

void InstallUtilityFactories() {
    KZClassTypes::InstallFactories<KZStringPair>();
    KZClassTypes::InstallFactories<KZUserSetting, KZUserSettings>();
    KZClassTypes::InstallFactories<KZJobProfiler>();
}
