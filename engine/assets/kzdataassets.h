#pragma once

// Assets that hold only data: raw bytes, scripts, XML, linker maps, a serialised record or a behaviour tree.
// All of them finish loading inside Load, on a job thread.

#include "engine/assets/kzasset.h"
#include "engine/fileio/xmlparser/kzxmlparser.h"
#include "engine/math/kzdigest.h"

// Holds the file's bytes unchanged. After a reload, the old bytes stay valid until the end of the frame.
class KZRawDataAsset : public KZAsset {
public:
    ~KZRawDataAsset() override;

    void Load(bool* loadComplete) override;
    const u8* GetData() const { return mData ? mData->GetBuffer() : nullptr; }
    u64 GetStreamSize() const { return mData ? mData->GetSize() : 0; }

private:
    KZStream* mData = nullptr; // the asset holds a reference to it
};

class KZBinaryDataAsset : public KZRawDataAsset {
    KZ_CLASS(KZBinaryDataAsset, KZRawDataAsset)
};

class KZLuaScriptAsset : public KZRawDataAsset {
    KZ_CLASS(KZLuaScriptAsset, KZRawDataAsset)
};

// Malformed XML is loaded up to the error, because a bad manifest must not end the program.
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

// Holds one serialised record of any class. All descriptions and settings use it. A reload reads into the
// same object, so pointers to it stay valid.
class KZSerializedDataAsset : public KZAsset {
public:
    ~KZSerializedDataAsset() override;

    void Load(bool* loadComplete) override;
    KZSerializable* GetObject() const { return mObject; }
    // Returns the digest of the file's bytes.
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
