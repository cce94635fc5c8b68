#include "engine/assets/kzstringtableasset.h"

#include "engine/core/kzgamemanager.h"
#include "engine/fileio/kzserializecontext.h"

KZStringTableAsset::~KZStringTableAsset() {
    if (gpGameManager)
        gpGameManager->RemoveStringTable(this);
}

void KZStringTableAsset::Load(bool*) {
    mLoadedTexts = Texts();
    KZSerializeContext context(GetFileName());
    mLoadSucceeded = ReadTexts(&context);
    SetStream(nullptr);
}

// The file consists of blocks of texts, each in one language. A language may have several blocks. If a key is
// repeated, its first text is kept.
bool KZStringTableAsset::ReadTexts(KZSerializeContext* context) {
    KZStream* stream = mStream;
    if (!KZSerializeContext::SerializeVersion(context, stream, false))
        return false;
    const bool swap = context->mSwapBytes;
    u32 numBlocks = 0;
    if (!stream->SerializeBytes(&mLoadedTexts.mSortKey, sizeof(i64), false, swap) ||
        !stream->ReadU32(&numBlocks, swap))
        return false;
    for (u32 block = 0; block < numBlocks; ++block) {
        u32 language = 0xFFFFFFFF;
        u32 numTexts = 0;
        if (!stream->ReadU32(&language, swap) || !stream->ReadU32(&numTexts, swap))
            return false;
        if (!KZ_ASSERT(language < cNumLanguages,
                       "Found an invalid language id \"%d\" in the string table \"%s\".", language,
                       GetFileName().GetUtf8Ptr()))
            return false;
        for (u32 i = 0; i < numTexts; ++i) {
            KZString key;
            KZString text;
            if (!stream->ReadString(&key, swap) || !stream->ReadString(&text, swap))
                return false;
            mLoadedTexts.mLanguages[language].try_emplace(std::move(key), std::move(text));
        }
    }
    return true;
}

void KZStringTableAsset::AssetLoadComplete() {
    if (gpGameManager)
        gpGameManager->RemoveStringTable(this);
    mTexts = std::move(mLoadedTexts);
    if (gpGameManager)
        gpGameManager->AddStringTable(this);
    KZAsset::AssetLoadComplete();
}

const KZString* KZStringTableAsset::FindText(u32 language, const KZString& key) const {
    if (language >= cNumLanguages)
        return nullptr;
    const auto text = mTexts.mLanguages[language].find(key);
    return text == mTexts.mLanguages[language].end() ? nullptr : &text->second;
}

KZArray<KZString> KZStringTableAsset::FindSharedKeys(u32 language, const KZStringTableAsset& other) const {
    KZArray<KZString> keys;
    for (const auto& [key, text] : mTexts.mLanguages[language]) {
        if (other.FindText(language, key))
            keys.push_back(key);
    }
    return keys;
}
