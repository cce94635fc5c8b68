#include "engine/deviceio/kzcontrolmappingmanager.h"
#include "engine/deviceio/kzdevicemanager.h"
#include "engine/deviceio/kzgamepadfeedbacksettings.h"
#include "engine/deviceio/kzinputlayermanager.h"
#include "engine/deviceio/kzinputserializedbindings.h"
#include "engine/deviceio/kzusermanager.h"
#include "engine/fileio/kzclasstypes.h"

void InstallDeviceIOFactories() {
    KZClassTypes::InstallFactories<KZGamepadFeedbackEventSettings, KZGamepadFeedbackSettings>();
    KZClassTypes::InstallFactories<KZInputSerializedBindingItem, KZInputSerializedBindings>();
    KZClassTypes::InstallFactories<KZUserManager, KZUserProfile, KZDeviceManager, KZInputLayerManager, KZUser,
                                   KZControlMappingManager>();
}
