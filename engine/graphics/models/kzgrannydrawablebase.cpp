/*
 * Picks shader techniques by attribute bits. BuildTechniqueTable turns the keywords found in each
 * technique's name into a bit set, and FindTechnique searches that table for the closest match, so
 * the table must be built before a search can return anything but -1. The table belongs to the
 * drawable and describes the effect last passed with rebuild set. The light for techniques that
 * light a model themselves is fetched separately, by UpdateShaderConstants.
 */
#include "engine/graphics/models/kzgrannydrawablebase.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

namespace {

using enum KZTechniqueAttributes;

struct Keyword {
    KZTechniqueAttributes mAttribute;
    const char* mInName;      // in lower case
    const char* mDescription; // null for keywords that descriptions leave out
};

constexpr Keyword cKeywords[] = {
    {GBuffer, "gbuffer", "Gbuffer"},
    {DepthNormal, "depthnormal", "DepthNormal"},
    {LightPrepassFinal, "lightprepassfinal", "LightPrepassFinal"},
    {ForwardRender, "forwardrender", "ForwardRender"},
    {Translucent, "translucent", "Translucent"},
    {Glass, "glass", "Glass"},
    {Distortion, "distortion", "Distortion"},
    {ObjectShadows, "objectshadows", "Shadow"},
    {Debug, "debug", "Debug"},
    {Skinned, "skinned", "Skinned"},
    {Instanced, "instanced", nullptr},
    {NormalMapped, "normalmapped", "NormalMapped"},
    {NormalMapped, "bumped", nullptr},
    {GlowSimple, "glowsimple", "GlowSimple"},
    {GlowLookup, "glowlookup", "GlowLookup"},
};

KZString Describe(KZTechniqueAttributes attributes) {
    KZString text;
    for (const Keyword& keyword : cKeywords) {
        if (keyword.mDescription && KZHasAny(attributes, keyword.mAttribute))
            text.Append(text.IsEmpty() ? "" : " ").Append(keyword.mDescription);
    }
    return text;
}

} // namespace

// Indexed by low lighting quality, then by shadows: with mLighting at 1 and shadows on, the result
// is "_true_true". The strings are lower case because they are searched for in lowered names.
const char* KZGrannyDrawableBase::GetLightingVariant() {
    static constexpr const char* cVariants[2][2] = {{"_false_false", "_false_true"},
                                                    {"_true_false", "_true_true"}};
    return cVariants[gpGraphicsManager->GetQuality().mLighting < 2][gpGraphicsManager->AreShadowsEnabled()];
}

void KZGrannyDrawableBase::BuildTechniqueTable(KZEffect* effect, bool rebuild) {
    if (!rebuild)
        return;
    mTechniques.clear();
    for (u32 i = 0; i < effect->GetTechniqueCount(); ++i) {
        const KZEffectTechnique* technique = effect->GetTechnique(i);
        if (!technique)
            continue;
        KZString name = technique->GetName();
        name.ToLower();
        KZTechniqueAttributes attributes = None;
        for (const Keyword& keyword : cKeywords) {
            if (name.Find(keyword.mInName))
                attributes = attributes | keyword.mAttribute;
        }
        // Stores i, the index in the effect, because skipped techniques make table positions
        // differ from it.
        if (!KZHasAny(attributes, ForwardRender) || name.Find(GetLightingVariant()))
            mTechniques.push_back({attributes, static_cast<i32>(i), technique->GetName()});
    }
}

i32 KZGrannyDrawableBase::FindTechnique(KZTechniqueAttributes wanted) const {
    // Pairs compare by the first member, then the second, as numbers and not as bit counts. For
    // wanted 0x80088000, a technique with 0x80080000 scores (0, 0x8000) and beats 0x80008000 with
    // (0, 0x80000), while 0x82088000 scores (0x02000000, 0) and loses to both. On a tie the first
    // in the table wins.
    const auto best = std::ranges::min_element(mTechniques, {}, [&](const Technique& technique) {
        return std::pair(technique.mAttributes & ~wanted, wanted & ~technique.mAttributes);
    });
    if (best == mTechniques.end())
        return -1;
    if (best->mAttributes != wanted)
        KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Warning,
                    "Failed to find technique for attribute 0x%4x [%s]; best match is 0x%4x [%s] using "
                    "technique %s",
                    static_cast<u32>(wanted), Describe(wanted).GetUtf8Ptr(),
                    static_cast<u32>(best->mAttributes), Describe(best->mAttributes).GetUtf8Ptr(),
                    best->mName.GetUtf8Ptr());
    return best->mIndex;
}

void KZGrannyDrawableBase::UpdateShaderConstants() {
    const KZDirectionalLightObject* sun = gpLightManager->mSun;
    mLight = sun ? KZModelLight{sun->GetDirection(), sun->GetSettings().mColor, sun->GetSettings().mIntensity}
                 : KZModelLight();
    // Set after the assignment above, which replaces the whole struct and so resets this field to
    // 0.
    mLight.mMaxResolution = gpGraphicsManager->GetSettings().mMaxLightResolution;
}
