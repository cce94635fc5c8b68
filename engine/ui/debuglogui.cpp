/*
 * Collects log lines from any thread and shows them in a Flash overlay. RegisterCallbacks makes
 * the scene the current overlay and a log listener. AddLogLine then queues lines under the lock,
 * and OnNotify passes them to the movie while the overlay is visible. The wish for the mouse is
 * kept in mIsInteractive, and UpdateInteractive turns its changes into cursor messages. The
 * checked categories are loaded on registration and saved on Close, or either by key.
 */
#include "engine/ui/debuglogui.h"

#include "engine/deviceio/kzinputtable.h"
#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kzsettingspayloads.h"
#include "engine/utilities/debug/kzlogcategories.h"

DebugLogUI* gpDebugLogUI = nullptr;

namespace {

constexpr const char* cListenerName = "DebugLogUI";
constexpr const char* cSettingsFolder = "DebugLogSettings";
constexpr const char* cSettingsFile = "DebugLogSettings/settings.dbs";
constexpr KZLogCategory cDefaultCategory = KZLogCategory::UI;
// Lines pile up while the overlay is hidden. Only the latest are kept.
constexpr u32 cMostPendingLines = 200;

const char* GetLevelName(KZLogLevel level) {
    switch (level) {
        case KZLogLevel::Error:
            return "Error";
        case KZLogLevel::Warning:
            return "Warning";
        case KZLogLevel::Info:
            return "Info";
        default:
            return "Verbose";
    }
}

// Serves both directions, so reading and writing keep the same order. The first step that fails
// skips the rest and gives false.
bool SerializeCategories(KZStream* stream, bool isWriting, KZArray<KZString>* names) {
    KZSerializeContext context(cSettingsFile);
    return KZSerializeContext::SerializeVersion(&context, stream, isWriting) &&
           KZSerialize(&context, stream, isWriting, names) && context.PostSerialize(isWriting);
}

} // namespace

DebugLogUI::~DebugLogUI() {
    StopListening();
}

void DebugLogUI::RegisterCallbacks(const KZSceneParams& /*params*/) {
    // The previous overlay must leave first, because all instances register under the same
    // listener name.
    if (gpDebugLogUI)
        gpDebugLogUI->StopListening();
    gpDebugLogUI = this;
    KZArray<KZString> names;
    for (u32 category = 0; category < cLogCategoryCount; ++category)
        names.push_back(KZGetLogCategoryName(static_cast<KZLogCategory>(category)));
    Invoke("AddCategories", names);
    LoadSettings();
    // Comes after LoadSettings so that this category is checked even if the saved choice left it
    // out.
    Invoke("SetCategoryChecked", KZGetLogCategoryName(cDefaultCategory), true);
    if (gpLog)
        gpLog->AddListener(cListenerName, std::bind_front(&DebugLogUI::AddLogLine, this));
}

// Does nothing unless this scene is the current overlay. An old scene that is destroyed after its
// successor has registered therefore leaves the successor's listener in place.
void DebugLogUI::StopListening() {
    if (gpDebugLogUI != this)
        return;
    gpDebugLogUI = nullptr;
    if (gpLog)
        gpLog->RemoveListener(cListenerName);
}

void DebugLogUI::Close() {
    // The choice is read from the movie, so saving comes before the base class closes the scene.
    if (mWasShown)
        SaveSettings();
    StopListening();
    mIsInteractive = false;
    UpdateInteractive();
    KZUISceneScaleform::Close();
}

void DebugLogUI::Toggle() {
    if (IsVisible()) {
        mIsInteractive = !mIsInteractive;
        return;
    }
    mIsInteractive = mWasShown = true;
    Invoke("SetCategoryChecked", KZGetLogCategoryName(cDefaultCategory), true);
    Invoke("Show");
}

bool DebugLogUI::HandleButton(u32 inputCode, bool /*isPressed*/) {
    if (mIsInteractive && (inputCode == Mouse_WheelDown || inputCode == Mouse_WheelUp))
        Invoke(inputCode == Mouse_WheelDown ? "OnMouseWheelDown" : "OnMouseWheelUp");
    else if (inputCode == Keyboard_NUMPAD2)
        LoadSettings();
    else if (inputCode == Keyboard_NUMPAD3)
        SaveSettings();
    else if (inputCode == Keyboard_NUMPAD4 || inputCode == Keyboard_NUMPAD5)
        KZLogPrintf(KZLogCategory::Audio,
                    inputCode == Keyboard_NUMPAD4 ? KZLogLevel::Verbose : KZLogLevel::Error, "%f",
                    mSecondsAddingLines);
    // True for every input while interactive, even for keys that do nothing here. The numpad keys
    // also work otherwise, but then give false.
    return mIsInteractive;
}

void DebugLogUI::OnNotify(f32 /*deltaTime*/) {
    if (IsVisible())
        ShowPendingLines();
    else
        mIsInteractive = false;
    UpdateInteractive();
}

void DebugLogUI::UpdateInteractive() {
    // Stores the new state and compares the old one with it, so pushes and pops alternate: false
    // to true pushes once, and true to true returns here.
    if (std::exchange(mWasInteractive, mIsInteractive) == mIsInteractive)
        return;
    if (mIsInteractive)
        KZPost<MessageType::PushCursorParams>(GetHandle(), cSubscribers, KZMessageData_CursorParams());
    else
        KZPost<MessageType::PopCursorParams>(GetHandle(), cSubscribers);
    Invoke("SetInteractive", mIsInteractive);
}

void DebugLogUI::AddLogLine(KZLogCategory category, KZLogLevel level, const char* text) {
    KZScopedLock lock(mLock);
    // The 201st waiting line drops the oldest.
    if (mPendingLines.size() == cMostPendingLines)
        mPendingLines.pop_front();
    mPendingLines.push_back({text, category, level});
}

void DebugLogUI::ShowPendingLines() {
    KZDeque<KZLogLine> lines;
    {
        // The lock covers only the swap, so other threads can log during the movie calls. Lines
        // that arrive meanwhile wait for the next call.
        KZScopedLock lock(mLock);
        lines.swap(mPendingLines);
    }
    if (lines.empty())
        return;
    const auto start = std::chrono::steady_clock::now();
    for (const KZLogLine& line : lines)
        Invoke("AddString", line.mText, GetLevelName(line.mLevel), KZGetLogCategoryName(line.mCategory),
               false);
    mSecondsAddingLines += std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    Invoke("FinishUpdate");
}

void DebugLogUI::SaveSettings() const {
    const KZFlashValue checked = Invoke("GetCheckedCategories");
    KZArray<KZString> names(checked.GetArraySize());
    for (u32 i = 0; i < names.size(); ++i) {
        KZFlashValue name;
        checked.GetElement(i, &name);
        ReadStringArgument(name, &names[i]);
    }
    KZStream stream;
    if (KZFile::CreateDirectories(cSettingsFolder) && stream.Open(cSettingsFile, true) &&
        SerializeCategories(&stream, true, &names))
        stream.Close();
}

void DebugLogUI::LoadSettings() const {
    KZStream stream;
    if (!KZFile::Exists(cSettingsFile) || !stream.Open(cSettingsFile, false))
        return;
    // A file that fails to load is deleted, and the categories stay as they are.
    if (KZArray<KZString> names; SerializeCategories(&stream, false, &names))
        Invoke("SetCheckedCategories", names);
    else
        KZFile::Delete(cSettingsFile);
}
