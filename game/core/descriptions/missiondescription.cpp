/*
 * Resolves the score settings by asset name once a mission has been read, not when it is written,
 * so GetScoreSettings() can later return the record or null.
 */
#include "game/core/descriptions/missiondescription.h"

#include "engine/assets/kzdataassets.h"
#include "engine/utilities/kzcheckedcast.h"
#include "game/core/descriptions/scoresystemsettings.h"

ScoreSystemSettings* MissionDescription::GetScoreSettings() const {
    return mScoreSettings ? KZCheckedCast<ScoreSystemSettings>(mScoreSettings->GetObject()) : nullptr;
}

bool MissionDescription::OnSerializeComplete(KZSerializeContext*, bool isWriting) {
    if (!isWriting)
        mScoreSettings.Find(mScoreSettingsAsset);
    return true;
}
