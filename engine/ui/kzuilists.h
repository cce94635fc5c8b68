#pragma once

// The scenes of the user interface, and its fonts in each language.

#include "engine/fileio/kzrecord.h"

struct KZUISceneListItem : KZSerializable {
    KZString mAssetName;       // the movie
    KZString mCodeBehindClass; // the reflected class that implements the scene
    KZString mSceneName;       // the name by which it is loaded

    KZ_RECORD(KZUISceneListItem, KZSerializable, 0, 0x957AF791, mAssetName, mCodeBehindClass, mSceneName)
};

struct KZUISceneList : KZSerializable {
    KZArray<KZString> mImageList;
    KZArray<KZUISceneListItem> mSceneList;

    KZ_RECORD(KZUISceneList, KZSerializable, 0, 0xA5C198BE, mImageList, mSceneList)
};

struct KZUIFontMapping : KZSerializable {
    KZString mFontKey; // the name that movies use
    KZString mFontName;
    bool mIsBold = false;
    bool mIsItalic = false;

    KZ_RECORD(KZUIFontMapping, KZSerializable, 0, 0x8AD47D89, mFontKey, mFontName, mIsBold, mIsItalic)
};

struct KZUIFontListItem : KZSerializable {
    KZString mAssetName; // the movie with the embedded fonts
    KZArray<KZUIFontMapping> mFontMappings;
    u16 mLanguage = 0; // below KZUIFontList::cNumLanguages

    KZ_RECORD(KZUIFontListItem, KZSerializable, 0, 0x59576FDA, mAssetName, mFontMappings, mLanguage)
};

struct KZUIFontList : KZSerializable {
    static constexpr u32 cNumLanguages = 6;

    KZArray<KZUIFontListItem> mFontList;

    // Checks the languages.
    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(KZUIFontList, KZSerializable, 0, 0xB9616053, mFontList)
};
