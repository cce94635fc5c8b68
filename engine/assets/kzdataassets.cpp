/*
 * Turns the bytes in mStream into data that the asset keeps, such as a node tree, a symbol list,
 * an object or text. Load then drops the stream with SetStream(nullptr), so anything needed later
 * must be extracted before that call. Serialised records and behaviour trees report the outcome in
 * mLoadSucceeded, while XML errors are only logged.
 */
#include "engine/assets/kzdataassets.h"

#include "engine/fileio/kzserialize.h"
#include "engine/utilities/debug/kzlog.h"

#include <charconv>
#include <string>

KZRawDataAsset::~KZRawDataAsset() {
    if (mData)
        mData->Release();
}

void KZRawDataAsset::Load(bool*) {
    KZStream* old = mData;
    mData = mStream;
    // The asset's own reference must be added before SetStream gives up the stream, or the buffer
    // could be freed while mData points to it.
    mData->AddRef();
    SetStream(nullptr);
    if (old)
        old->Release();
}

void KZXmlAsset::Load(bool*) {
    // A fresh loader keeps the nodes and errors of an earlier load out of this one.
    mDomLoader = KZXmlDomLoader();
    KZXmlParser parser;
    parser.SetCallback(&mDomLoader);
    const u32 result = parser.Parse(mStream->GetBuffer(), static_cast<u32>(mStream->GetSize()));
    if (result != KZXmlParser::cSuccess) {
        KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning, "%s: Failed to parse Xml: %d!",
                    GetFileName().GetUtf8Ptr(), result);
        for (const KZString& error : mDomLoader.GetErrors())
            KZLogPrintf(KZLogCategory::General, KZLogLevel::Info, "Xml Parser Error: %s", error.GetUtf8Ptr());
    }
    SetStream(nullptr);
}

void KZMapFileAsset::Load(bool*) {
    const u8* bytes = mStream->GetBuffer();
    const u32 size = static_cast<u32>(mStream->GetSize());
    KZString text;
    if (size >= 2 && bytes[0] == 0xFE && bytes[1] == 0xFF) { // big-endian UTF-16
        KZArray<u16> units;
        // Units start after the two-byte order mark. The bytes 00 41 give 0x0041, the letter A,
        // and an odd byte at the end is ignored.
        for (u32 i = 2; i + 1 < size; i += 2)
            units.push_back(static_cast<u16>(bytes[i] << 8 | bytes[i + 1]));
        text.SetFromWide(units.data(), static_cast<u32>(units.size()));
    } else {
        text.Assign(reinterpret_cast<const char*>(bytes), size);
    }
    mSymbols.clear();
    ParseMapText(text);
    SetStream(nullptr);
}

// A function's line has the segment and offset, the name, the address, "f", further flags and the object
// file.
void KZMapFileAsset::ParseMapText(const KZString& text) {
    KZArray<KZString> lines;
    text.Tokenize("\n", &lines);
    for (const KZString& line : lines) {
        KZArray<KZString> tokens;
        line.Tokenize(" \t\r", &tokens);
        // The number of flags varies, so the object file is taken from the back instead of from a
        // fixed index.
        if (tokens.size() < 5 || !tokens[3].StartsWith("f"))
            continue;
        std::string digits(tokens[2].GetView());
        // from_chars accepts no 0x prefix in base 16, so 0x82001000 is read as 082001000. If other
        // characters remain or the value exceeds 32 bits, the symbol is still listed, with address
        // 0.
        std::erase_if(digits, [](char c) { return c == 'x' || c == 'X'; });
        u32 address = 0;
        const char* end = digits.data() + digits.size();
        const auto result = std::from_chars(digits.data(), end, address, 16);
        mSymbols.push_back(
            {result.ec == std::errc() && result.ptr == end ? address : 0, tokens[1], tokens.back()});
    }
}

KZSerializedDataAsset::~KZSerializedDataAsset() {
    DestroySerializableObject(mObject);
}

void KZSerializedDataAsset::Load(bool*) {
    if (!KZ_ASSERT(mStream, "We need a valid stream pointer to calculate the hash for a resource!")) {
        mLoadSucceeded = false;
        return;
    }
    ComputeSHA1(mStream->GetBuffer(), mStream->GetSize(), mHash);

    KZSerializeContext context(GetFileName());
    KZStream* stream = mStream;
    // The steps are chained, so a failed version check leaves the object unread, and PostSerialize
    // runs only after a successful read.
    mLoadSucceeded = KZSerializeContext::SerializeVersion(&context, stream, false) &&
                     KZSerialize(&context, stream, false, &mObject) && context.PostSerialize(false);
    KZ_ASSERT(mObject, "We loaded a NULL object for %s!", GetFileName().GetUtf8Ptr());
    SetStream(nullptr);
}

void KZBehaviorTreeAsset::Load(bool*) {
    KZSerializeContext context(GetFileName());
    KZStream* stream = mStream;
    mLoadSucceeded = KZSerializeContext::SerializeVersion(&context, stream, false) &&
                     stream->ReadString(&mTreeText, context.mSwapBytes);
    KZ_ASSERT(mLoadSucceeded, "KZBehaviorTreeAsset failed to load correctly: \"%s\"",
              GetFileName().GetUtf8Ptr());
    SetStream(nullptr);
}
