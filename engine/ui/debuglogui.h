#pragma once

// The developers' overlay that lists the log's lines, with a check box for each category. The choice of
// categories is kept in a file.

#include "engine/ui/kzuiscenescaleform.h"
#include "engine/utilities/debug/kzlog.h"

class DebugLogUI : public KZUISceneScaleform {
public:
    ~DebugLogUI() override;

    // Shows the overlay. If it is already visible, this toggles whether it receives the mouse.
    void Toggle();

    bool HandleButton(u32 inputCode, bool isPressed) override;
    bool IsBlockingDebugLayer() const override { return mIsInteractive; }
    void OnNotify(f32 deltaTime) override;
    void RegisterCallbacks(const KZSceneParams& params) override;
    void Close() override;

private:
    void AddLogLine(KZLogCategory category, KZLogLevel level, const char* text);
    void ShowPendingLines();
    void UpdateInteractive();
    void StopListening();
    void SaveSettings() const;
    void LoadSettings() const;

    KZCriticalSection mLock{"DebugLogUI"}; // guards the lines, which come from any thread
    KZDeque<KZLogLine> mPendingLines;
    bool mIsInteractive = false;
    bool mWasInteractive = false;
    bool mWasShown = false; // the settings can only have changed once this is set
    f64 mSecondsAddingLines = 0.0;

    KZ_CLASS(DebugLogUI, KZUISceneScaleform)
};

extern DebugLogUI* gpDebugLogUI; // null while there is none
