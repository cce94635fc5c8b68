#pragma once

// The questionnaire of a trade show. It stores each visitor's answers as a new file in the folder "Surveys", and
// then ends the program, so that the next visitor starts afresh.

#include "engine/ui/kzuiscenescaleform.h"

class ZelSurveyUI : public KZUISceneScaleform {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;

private:
    void SaveAndClose(const KZString& info);

    KZ_CLASS(ZelSurveyUI, KZUISceneScaleform)
};
