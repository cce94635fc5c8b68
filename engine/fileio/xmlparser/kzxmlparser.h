#pragma once

// Parses XML and reports what it finds to a callback. KZXmlDomLoader is a callback that builds a tree:
//     KZXmlDomLoader document;
//     KZXmlParser parser;
//     parser.SetCallback(&document);
//     if (parser.Parse(buffer, size) != KZXmlParser::cSuccess) ... document.GetErrors() ...
// A document type declaration is skipped, so no input can make the parser expand entities or fetch files.

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/kzstring.h"

using KZXmlAttributes = KZMap<KZString, KZString>;

class KZXmlCallback {
public:
    virtual ~KZXmlCallback() = default;
    virtual void OnElementStart(const KZString& name, const KZXmlAttributes& attributes) = 0;
    // An element's text may come in several pieces.
    virtual void OnText(const char* text, u32 length) = 0;
    virtual void OnElementEnd(const KZString& name) = 0;
    // Receives the line number and the reason for the first error, which ends parsing.
    virtual void OnError(const KZString& text) = 0;
};

class KZXmlParser {
public:
    static constexpr u32 cSuccess = 0;
    static constexpr u32 cNotWellFormed = 1;
    static constexpr u32 cTooDeep = 2;
    static constexpr u32 cNoCallback = 3;
    static constexpr u32 cMaxDepth = 256;

    void SetCallback(KZXmlCallback* callback) { mpCallback = callback; }
    u32 Parse(const void* buffer, u32 size);

private:
    KZXmlCallback* mpCallback = nullptr;
};

struct KZXmlNode {
    KZString mName;
    KZString mText; // without leading and trailing white space
    KZArray<KZXmlNode> mChildren;
    KZXmlAttributes mAttributes;

    // Returns the attribute's value, or an empty string.
    const KZString& GetAttribute(const char* name) const;
};

class KZXmlDomLoader : public KZXmlCallback {
public:
    // After an error the tree holds what came before it.
    const KZArray<KZXmlNode>& GetNodes() const { return mNodes; }
    const KZArray<KZString>& GetErrors() const { return mErrors; }

    void OnElementStart(const KZString& name, const KZXmlAttributes& attributes) override;
    void OnText(const char* text, u32 length) override;
    void OnElementEnd(const KZString& name) override;
    void OnError(const KZString& text) override;

private:
    KZArray<KZXmlNode> mNodes;
    KZArray<KZString> mErrors;
    KZArray<KZXmlNode*> mOpen; // from the top-level element to the one being read
};
