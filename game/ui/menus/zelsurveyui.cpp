#include "game/ui/menus/zelsurveyui.h"

#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzstream.h"
#include "engine/messages/kzpost.h"

void ZelSurveyUI::RegisterCallbacks(const KZSceneParams& /*params*/) {
    RegisterCallback("SaveAndClose", &ZelSurveyUI::SaveAndClose, {"Info"});
}

void ZelSurveyUI::SaveAndClose(const KZString& info) {
    KZString text = info;
    text.Replace("\n", "\r\n");
    KZStream file;
    const bool isSaved = KZFile::CreateDirectories("Surveys") &&
                         file.Open(KZFile::MakeUniqueFileName("Surveys\\survey.txt"), true) &&
                         file.Write(text.GetUtf8Ptr(), text.GetLength()) && file.Close();
    if (!KZ_ASSERT(isSaved, "KZLog: IO Error creating survey file!"))
        std::fprintf(stderr, "Could not log info:\n%s\n", info.GetUtf8Ptr());
    KZPost<MessageType::QuitApplication>(GetHandle(), cGameManagerHandle);
    KZLogPrintf(KZLogCategory::UI, KZLogLevel::Info, "%s", info.GetUtf8Ptr());
}
