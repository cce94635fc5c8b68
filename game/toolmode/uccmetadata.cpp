#include "game/toolmode/uccmetadata.h"

#include "engine/fileio/kzstream.h"

#include <charconv>
#include <cinttypes>

namespace {

template <class Number>
bool ParseNumber(const KZString& text, Number* number) {
    const std::string_view digits = text.GetView();
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), *number);
    return error == std::errc() && end == digits.end();
}

} // namespace

std::optional<UCCMetadata> UCCMetadata::Read(const KZFileName& fileName, KZString* problem) {
    const auto fail = [problem](const char* text) {
        if (problem)
            *problem = text;
        return std::nullopt;
    };
    KZStream stream;
    if (!stream.OpenAndReadAll(fileName))
        return fail("It is empty or cannot be opened.");
    KZArray<KZString> lines;
    KZString(reinterpret_cast<const char*>(stream.GetBuffer()), static_cast<u32>(stream.GetSize()))
        .Tokenize("\r\n", &lines);
    if (lines.size() < 4)
        return fail("It must have four lines: the group, the number of an item or 0, the name, and 0.");
    UCCMetadata metadata = {lines[0], 0, lines[2], 0};
    if (!ParseNumber(lines[1], &metadata.mItemIndex))
        return fail("Its second line must be the number of an item, or 0.");
    if (!ParseNumber(lines[3], &metadata.mHandle))
        return fail(
            "Its fourth line must be 0, or the number that was written there when the mod was published.");
    if (!metadata.GetFolder().IsSafeRelative())
        return fail("Its first and its third line must be the names of folders.");
    return metadata;
}

bool UCCMetadata::Write(const KZFileName& fileName) const {
    const KZString text =
        KZFormat("%s\n%u\n%s\n%" PRIu64 "\n", mGroup.GetUtf8Ptr(), mItemIndex, mName.GetUtf8Ptr(), mHandle);
    KZStream stream;
    return stream.Open(fileName, true) && stream.Write(text.GetUtf8Ptr(), text.GetLength()) && stream.Close();
}

KZFileName UCCMetadata::GetFolder() const {
    return KZFormat("UCC\\%s\\%s\\", mGroup.GetUtf8Ptr(), mName.GetUtf8Ptr());
}
