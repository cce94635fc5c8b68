/*
 * Feeds XML texts to KZXmlParser and checks the tree and the errors that KZXmlDomLoader collects
 * as its callback. The callback must be set before Parse, which takes a pointer and a length, so
 * the text needs no terminating null. After an error, the nodes built so far stay available beside
 * a single message with the line number.
 */
#include "engine/fileio/xmlparser/kzxmlparser.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

namespace {

u32 Parse(const std::string& text, KZXmlDomLoader* document) {
    // Exactly as large as the text, so that a sanitizer sees what is read behind it.
    const auto buffer = std::make_unique<char[]>(text.size());
    text.copy(buffer.get(), text.size());
    KZXmlParser parser;
    parser.SetCallback(document);
    return parser.Parse(buffer.get(), static_cast<u32>(text.size()));
}

TEST(Xml, BuildsTheTree) {
    KZXmlDomLoader document;
    // The quoted "]>" must not end the declaration, and the apostrophe in the comment must not
    // open a string. The default attribute of Name is not added. Its text is joined across the b
    // element and trimmed at both ends: the B from &#x42; and "rot" become "Brot".
    const std::string text =
        "\xEF\xBB\xBF<?xml version='1.0'?><!-- <!DOCTYPE x> -->\n"
        "<!DOCTYPE Manifest [<!ENTITY a \"]>\"><!-- ' --><!ATTLIST Name lang CDATA 'en'>]>\n"
        "<Manifest id=\"one\"><Name> K\xC3\xA4se &amp; &#x42;<b/>rot<![CDATA[ <2>]]>\n</Name></Manifest>";
    ASSERT_EQ(Parse(text, &document), KZXmlParser::cSuccess);
    ASSERT_EQ(document.GetNodes().size(), 1u);
    const KZXmlNode& manifest = document.GetNodes()[0];
    EXPECT_TRUE(manifest.GetAttribute("id") == "one");
    EXPECT_TRUE(manifest.GetAttribute("name").IsEmpty());
    ASSERT_EQ(manifest.mChildren.size(), 1u);
    EXPECT_TRUE(manifest.mChildren[0].mText == "K\xC3\xA4se & Brot <2>");
    EXPECT_TRUE(manifest.mChildren[0].mAttributes.empty());
}

TEST(Xml, KeepsWhatCameBeforeAnError) {
    std::string deep;
    // Running up to and including cMaxDepth makes exactly one level too many.
    for (u32 i = 0; i <= KZXmlParser::cMaxDepth; ++i)
        deep += "<a>";
    const struct {
        std::string text;
        u32 result;
        const char* error;
    } cases[] = {
        {"<a>\n<b>", KZXmlParser::cNotWellFormed, "line 2: no element found"},
        {"<a><b></c></a>", KZXmlParser::cNotWellFormed, "line 1: mismatched tag"},
        {"<!DOCTYPE a [\n<!ENTITY x 'x'>]>\n<a>&x;</a>", KZXmlParser::cNotWellFormed,
         "line 3: undefined entity"},
        {deep, KZXmlParser::cTooDeep, "line 1: nested too deep"},
        {"", KZXmlParser::cNotWellFormed, "line 1: no element found"},
    };
    for (const auto& c : cases) {
        KZXmlDomLoader document;
        EXPECT_EQ(Parse(c.text, &document), c.result) << c.error;
        ASSERT_EQ(document.GetErrors().size(), 1u);
        EXPECT_STREQ(document.GetErrors()[0].GetUtf8Ptr(), c.error);
        EXPECT_EQ(document.GetNodes().size(), c.text.empty() ? 0u : 1u);
    }
    EXPECT_EQ(KZXmlParser().Parse("<a/>", 4), KZXmlParser::cNoCallback);
}

} // namespace
