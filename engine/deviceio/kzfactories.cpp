#include "engine/deviceio/kzgamepadfeedbacksettings.h"
#include "engine/deviceio/kzinputserializedbindings.h"
#include "engine/fileio/kzclasstypes.h"

void InstallDeviceIOFactories() {
    KZClassTypes::InstallFactories<KZGamepadFeedbackEventSettings, KZGamepadFeedbackSettings>();
    KZClassTypes::InstallFactories<KZInputSerializedBindingItem, KZInputSerializedBindings>();
}
