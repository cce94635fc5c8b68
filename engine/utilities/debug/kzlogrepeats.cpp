/*
 * Counts lines per kind, with the hash of the text as the key. The digits of the log's time and
 * line number drop out of the hash, so "1.5[7]: Jobs: 3 lost" and "2.5[9]: Jobs: 40 lost" are one
 * kind. TakeSummaries removes finished kinds, and the next such line starts a new period.
 */
#include "engine/utilities/debug/kzlogrepeats.h"

namespace {

// The FNV-1a hash of the text without its digits.
u64 HashKind(std::string_view text) {
    u64 hash = 0xCBF29CE484222325;
    for (const char character : text) {
        if (character < '0' || character > '9')
            hash = (hash ^ static_cast<u8>(character)) * 0x100000001B3;
    }
    return hash;
}

} // namespace

bool KZLogRepeats::Pass(KZLogCategory category, KZLogLevel level, const char* text, f64 now) {
    Kind& kind = mKinds.try_emplace(HashKind(text), Kind{now, 0, {}}).first->second;
    if (++kind.mCount == cMostAlike + 1)
        kind.mFirstLeftOut = {text, category, level};
    return kind.mCount <= cMostAlike;
}

KZArray<KZLogLine> KZLogRepeats::TakeSummaries(f64 now, bool isEnd) {
    KZArray<KZLogLine> lines;
    if (now < mNextLook && !isEnd)
        return lines;
    mNextLook = isEnd ? 0.0 : now + 1.0;
    std::erase_if(mKinds, [&](const auto& entry) {
        const Kind& kind = entry.second;
        if (now - kind.mStart < cPeriod && !isEnd)
            return false;
        if (kind.mCount > cMostAlike) {
            KZLogLine line = kind.mFirstLeftOut;
            // With 250 lines counted, this reports 150.
            line.mText = KZFormat("%u lines like this were left out: %s", kind.mCount - cMostAlike,
                                  line.mText.GetUtf8Ptr());
            lines.push_back(std::move(line));
        }
        return true;
    });
    return lines;
}
