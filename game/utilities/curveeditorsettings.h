#pragma once

// The names of the curve editor's files. They are only stored.

#include "engine/fileio/kzrecord.h"

struct CurveEditorSettings : KZSerializable {
    KZString mFileToLoad;
    KZString mSaveAsFilename;

    KZ_RECORD(CurveEditorSettings, KZSerializable, 0, 0xD0A7C041, mFileToLoad, mSaveAsFilename)
};
