#include "game/core/missions/scriptchange.h"

#include "engine/fileio/kzserialize.h"
#include "game/core/descriptions/missionscript.h"

#include <algorithm>

KZArray<ScriptStep> GetScriptSteps(const MissionScriptDescription& script) {
    KZArray<ScriptStep> steps;
    u32 wave = 0;
    for (MissionScriptEvent* event : script.mScriptEvents) {
        wave += dynamic_cast<const WaveMissionEvent*>(event) != nullptr;
        KZStream stream;
        stream.OpenGrowingBuffer();
        KZSerializeContext context;
        KZSerialize(&context, &stream, true, &event);
        const std::string_view bytes(reinterpret_cast<const char*>(stream.GetBuffer()), stream.GetSize());
        steps.push_back({std::hash<std::string_view>()(bytes), wave});
    }
    return steps;
}

// Pairs as many equal events as possible in their order. Many are the same in each wave, so if there is a choice, those of
// the same wave are paired.
u32 FindPlaceInChangedScript(const KZArray<ScriptStep>& oldScript, const KZArray<ScriptStep>& newScript,
                             u32 index) {
    constexpr u32 cPairValue = 16, cSameWaveValue = 1;
    const size_t oldSize = oldScript.size(), newSize = newScript.size();
    // The value of the best pairs behind each place in the old script and each one in the new script.
    KZArray<KZArray<u32>> values(oldSize + 1, KZArray<u32>(newSize + 1));
    const auto getValueOfPair = [&](size_t i, size_t j) {
        if (oldScript[i].mDigest != newScript[j].mDigest)
            return 0u;
        return values[i + 1][j + 1] + cPairValue +
               (oldScript[i].mWave == newScript[j].mWave ? cSameWaveValue : 0);
    };
    for (size_t i = oldSize; i-- > 0;) {
        for (size_t j = newSize; j-- > 0;)
            values[i][j] = std::max({getValueOfPair(i, j), values[i + 1][j], values[i][j + 1]});
    }

    // An event without a partner counts as edited if something new stands at its distance behind the last pair.
    size_t i = 0, j = 0, oldPlace = 0, newPlace = 0;
    while (values[i][j] > 0) {
        if (values[i][j] != getValueOfPair(i, j)) {
            values[i][j] == values[i + 1][j] ? ++i : ++j;
            continue;
        }
        if (i >= index)
            break;
        oldPlace = ++i;
        newPlace = ++j;
    }
    const size_t end = values[i][j] > 0 ? j : newSize;
    return static_cast<u32>(std::min(newPlace + index - oldPlace, end));
}
