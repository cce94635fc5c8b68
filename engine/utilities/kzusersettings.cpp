#include "engine/utilities/kzusersettings.h"

KZUserSetting* KZUserSettings::GetSetting(const KZString& name, bool create) {
    for (KZUserSetting& setting : mUserSettings) {
        if (KZStrCmp(setting.mName.GetUtf8Ptr(), name.GetUtf8Ptr(), true) == 0)
            return &setting;
    }
    if (!create)
        return nullptr;
    KZUserSetting& setting = mUserSettings.emplace_back();
    setting.mName = name;
    return &setting;
}
