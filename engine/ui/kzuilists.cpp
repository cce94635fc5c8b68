#include "engine/ui/kzuilists.h"

#include "engine/fileio/kzserializecontext.h"
#include "engine/utilities/debug/kzlog.h"

bool KZUIFontList::OnSerializeComplete(KZSerializeContext* context, bool) {
    bool isSeen[cNumLanguages] = {};
    for (const KZUIFontListItem& item : mFontList) {
        const char* name = context->mStreamName.GetUtf8Ptr();
        if (!KZ_ASSERT(item.mLanguage < cNumLanguages, "Invalid language id in font list asset \"%s\"", name))
            return false;
        if (isSeen[item.mLanguage])
            KZLogPrintf(KZLogCategory::UI, KZLogLevel::Warning,
                        "Duplicate language id \"%d\"defined in font list asset \"%s\"", item.mLanguage,
                        name);
        isSeen[item.mLanguage] = true;
    }
    return true;
}
