#include "engine/fileio/xmlparser/kzxmlparser.h"

#include <expat.h>

#include <algorithm>
#include <limits>
#include <string>

namespace {

struct Pass {
    XML_Parser mParser;
    KZXmlCallback* mpCallback;
    u32 mDepth = 0;
    bool mTooDeep = false;
};

void OnStart(void* user, const char* name, const char** attributes) {
    Pass& pass = *static_cast<Pass*>(user);
    if (++pass.mDepth > KZXmlParser::cMaxDepth) {
        pass.mTooDeep = true;
        XML_StopParser(pass.mParser, XML_FALSE);
        return;
    }
    KZXmlAttributes map;
    for (; *attributes; attributes += 2)
        map.emplace(attributes[0], attributes[1]);
    pass.mpCallback->OnElementStart(name, map);
}

void OnEnd(void* user, const char* name) {
    Pass& pass = *static_cast<Pass*>(user);
    if (pass.mTooDeep)
        return;
    --pass.mDepth;
    pass.mpCallback->OnElementEnd(name);
}

void OnCharacters(void* user, const char* text, int length) {
    static_cast<Pass*>(user)->mpCallback->OnText(text, static_cast<u32>(length));
}

// Returns the position after the end mark, or the end of the text if the mark is missing.
size_t Behind(std::string_view text, const char* mark, size_t from) {
    const size_t at = text.find(mark, from);
    return at == std::string_view::npos ? text.size() : at + std::char_traits<char>::length(mark);
}

// Returns the document type declaration, or an empty view into the text.
std::string_view FindDoctype(std::string_view text) {
    size_t begin = 0;
    for (;;) {
        begin = std::min(text.find('<', begin), text.size());
        if (text.substr(begin).starts_with("<!--"))
            begin = Behind(text, "-->", begin);
        else if (text.substr(begin).starts_with("<?"))
            begin = Behind(text, "?>", begin);
        else
            break;
    }
    if (!text.substr(begin).starts_with("<!DOCTYPE"))
        return text.substr(text.size());

    bool inSubset = false;
    size_t end = begin + 1;
    while (end < text.size()) {
        const char c = text[end];
        if (text.substr(end).starts_with("<!--")) {
            end = Behind(text, "-->", end);
        } else if (text.substr(end).starts_with("<?")) {
            end = Behind(text, "?>", end);
        } else if (c == '"' || c == '\'') {
            end = Behind(text, c == '"' ? "\"" : "'", end + 1);
        } else {
            ++end;
            if (c == '>' && !inSubset)
                break;
            inSubset = c == '[' || (inSubset && c != ']');
        }
    }
    return text.substr(begin, end - begin);
}

std::string_view Trim(std::string_view text) {
    constexpr const char* cWhiteSpace = " \t\r\n";
    const size_t begin = text.find_first_not_of(cWhiteSpace);
    return begin == std::string_view::npos
               ? std::string_view()
               : text.substr(begin, text.find_last_not_of(cWhiteSpace) - begin + 1);
}

} // namespace

u32 KZXmlParser::Parse(const void* buffer, u32 size) {
    if (!mpCallback)
        return cNoCallback;

    // Expat would let the declaration define entities and defaults, so only its line breaks are passed on.
    const std::string_view text(static_cast<const char*>(buffer), size);
    const std::string_view doctype = FindDoctype(text);
    const std::string lineEnds(std::count(doctype.begin(), doctype.end(), '\n'), '\n');
    const std::string_view pieces[] = {text.substr(0, doctype.data() - text.data()), lineEnds,
                                       text.substr(doctype.data() + doctype.size() - text.data())};

    Pass pass{XML_ParserCreate("UTF-8"), mpCallback};
    XML_SetUserData(pass.mParser, &pass);
    XML_SetElementHandler(pass.mParser, OnStart, OnEnd);
    XML_SetCharacterDataHandler(pass.mParser, OnCharacters);
    bool ok = size <= static_cast<u32>(std::numeric_limits<int>::max());
    for (int i = 0; i < 3 && ok; ++i)
        ok = XML_Parse(pass.mParser, pieces[i].data(), static_cast<int>(pieces[i].size()), i == 2) ==
             XML_STATUS_OK;
    if (!ok) {
        const char* reason =
            pass.mTooDeep ? "nested too deep" : XML_ErrorString(XML_GetErrorCode(pass.mParser));
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations" // only the newest Expat has the replacement
        mpCallback->OnError(KZFormat("line %lu: %s", XML_GetCurrentLineNumber(pass.mParser), reason));
#pragma GCC diagnostic pop
    }
    XML_ParserFree(pass.mParser);
    return ok ? cSuccess : pass.mTooDeep ? cTooDeep : cNotWellFormed;
}

const KZString& KZXmlNode::GetAttribute(const char* name) const {
    static const KZString cNone;
    const auto attribute = mAttributes.find(name);
    return attribute == mAttributes.end() ? cNone : attribute->second;
}

void KZXmlDomLoader::OnElementStart(const KZString& name, const KZXmlAttributes& attributes) {
    KZArray<KZXmlNode>& siblings = mOpen.empty() ? mNodes : mOpen.back()->mChildren;
    KZXmlNode& node = siblings.emplace_back();
    node.mName = name;
    node.mAttributes = attributes;
    mOpen.push_back(&node);
}

void KZXmlDomLoader::OnText(const char* text, u32 length) {
    if (!mOpen.empty())
        mOpen.back()->mText.Append(KZString(text, length));
}

void KZXmlDomLoader::OnElementEnd(const KZString&) {
    KZString& text = mOpen.back()->mText;
    text = KZString(Trim(text.GetView()));
    mOpen.pop_back();
}

void KZXmlDomLoader::OnError(const KZString& text) {
    mErrors.push_back(text);
}
