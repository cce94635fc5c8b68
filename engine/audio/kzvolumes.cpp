#include "engine/audio/kzvolumes.h"

#include "engine/utilities/kzusersettings.h"

#include <cmath>

void KZLoadUserVolumes(KZAudioManagerSettings* settings) {
    KZUserSettings user;
    user.Load();
    for (const KZVolume& volume : cVolumes) {
        const KZUserSetting* saved = user.GetSetting(volume.mName, false);
        if (saved && !saved->mValues.empty())
            settings->*volume.mValue = std::fmin(std::fmax(saved->mValues[0].ToFloat(), 0.0f), 1.0f);
    }
}

bool KZSaveUserVolumes(const KZAudioManagerSettings& settings) {
    KZUserSettings user;
    user.Load();
    for (const KZVolume& volume : cVolumes)
        user.GetSetting(volume.mName, true)->mValues = {
            KZFormat("%.2f", static_cast<f64>(settings.*volume.mValue))};
    return user.Save();
}
