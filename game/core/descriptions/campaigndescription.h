#pragma once

// Campaigns and their chapters.

#include "engine/fileio/kzrecord.h"

struct CampaignDescription : KZSerializable {
    KZString mId;
    bool mIsMultiplayerOnly = false;
    i32 mSortOrder = 0;
    KZString mStringIdDesc;
    KZString mStringIdName;

    KZ_RECORD(CampaignDescription, KZSerializable, 1, 0x2BDBF544, mId, mIsMultiplayerOnly, mSortOrder,
              mStringIdDesc, mStringIdName)
};

struct ChapterDescription : KZSerializable {
    KZString mCampaignId;            // the mId of its campaign
    KZString mChapterSelectionImage; // has no effect
    KZString mChapterSelectionSWF;   // has no effect
    KZString mId;
    KZString mMissionSelectionImage; // has no effect
    i32 mSortOrder = 0;
    KZString mStringIdDesc;
    KZString mStringIdName;

    KZ_RECORD(ChapterDescription, KZSerializable, 1, 0x109C721F, mCampaignId, mChapterSelectionImage,
              mChapterSelectionSWF, mId, mMissionSelectionImage, mSortOrder, mStringIdDesc, mStringIdName)
};
