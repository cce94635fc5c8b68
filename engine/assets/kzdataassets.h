#pragma once

// Assets that are data and nothing else: bytes, scripts, XML, linker maps, one stored record, behaviour
// trees. All finish within Load, on a job thread.

#include "engine/assets/kzasset.h"
#include "engine/fileio/xmlparser/kzxmlparser.h"
#include "engine/math/kzdigest.h"

// The file as it is. After a reload the old bytes live until the end of the frame.
class KZRawDataAsset : public KZAsset {
public:
    ~KZRawDataAsset() override;

    void Load(bool* loadComplete) override;
    const u8* GetData() const { return mData ? mData->GetBuffer() : nullptr; }
    u64 GetStreamSize() const { return mData ? mData->GetSize() : 0; }

private:
    KZStream* mData = nullptr; // with a reference
};

class KZBinaryDataAsset : public KZRawDataAsset {
    KZ_CLASS(KZBinaryDataAsset, KZRawDataAsset)
};

class KZLuaScriptAsset : public KZRawDataAsset {
    KZ_CLASS(KZLuaScriptAsset, KZRawDataAsset)
};

// Text that is not well formed is loaded too, as far as it went: a bad manifest must not end the program.
class KZXmlAsset : public KZAsset {
public:
    void Load(bool* loadComplete) override;
    const KZXmlDomLoader& GetDom() const { return mDomLoader; }

private:
    KZXmlDomLoader mDomLoader;

    KZ_CLASS(KZXmlAsset, KZAsset)
};

struct KZMapFileSymbol {
    u32 mAddress = 0;
    KZString mName;
    KZString mObjectFile;
};

// The functions that a linker's map file lists.
class KZMapFileAsset : public KZAsset {
public:
    void Load(bool* loadComplete) override;
    void ParseMapText(const KZString& text);
    const KZArray<KZMapFileSymbol>& GetSymbols() const { return mSymbols; }

private:
    KZArray<KZMapFileSymbol> mSymbols;

    KZ_CLASS(KZMapFileAsset, KZAsset)
};

// One stored record of any class: all descriptions and settings. A reload fills the same object again, so
// pointers to it stay good.
class KZSerializedDataAsset : public KZAsset {
public:
    ~KZSerializedDataAsset() override;

    void Load(bool* loadComplete) override;
    KZSerializable* GetObject() const { return mObject; }
    // The digest of the file's bytes.
    const u8* GetHash() const { return mHash; }

private:
    KZSafePtr<KZSerializable> mObject;
    u8 mHash[cDigestSize] = {};

    KZ_CLASS(KZSerializedDataAsset, KZAsset)
};

class KZBehaviorTreeAsset : public KZAsset {
public:
    void Load(bool* loadComplete) override;
    const KZString& GetTreeText() const { return mTreeText; }

private:
    KZString mTreeText;

    KZ_CLASS(KZBehaviorTreeAsset, KZAsset)
};
