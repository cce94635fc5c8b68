#pragma once

// The base of drawables that choose their shader techniques by attributes. Keywords in a technique's name say
// which attributes it has: "GBuffer_Skinned_NormalMapped".

#include "engine/fileio/kzenum.h"
#include "engine/graphics/kzdrawable.h"
#include "engine/math/kzcolor.h"

class KZEffect;

// When no technique matches exactly, higher bits count for more.
KZ_FLAGS(KZTechniqueAttributes, u32, None = 0, GBuffer = 0x80000000, DepthNormal = 0x40000000,
         LightPrepassFinal = 0x20000000, ForwardRender = 0x10000000, Translucent = 0x08000000,
         ObjectShadows = 0x04000000, Debug = 0x02000000, Glass = 0x01000000, Distortion = 0x00800000,
         Skinned = 0x00080000, Instanced = 0x00040000, NormalMapped = 0x00008000, GlowSimple = 0x00004000,
         GlowLookup = 0x00002000);

// The sun, and the setting that limits its light, for techniques that light a model themselves.
struct KZModelLight {
    KZVector3 mDirection = KZVector3::cUnitY;
    KZColor mColor = KZColor::cWhite;
    f32 mIntensity = 0.0f;
    f32 mMaxResolution = 0.0f;
};

class KZGrannyDrawableBase : public KZPositionedDrawable {
public:
    // Lists the effect's techniques. Forward techniques are included only if they match the current quality.
    virtual void BuildTechniqueTable(KZEffect* effect, bool rebuild);
    // Returns the technique with the fewest unwanted attributes, and among those the one with the fewest
    // missing. Returns -1 if the table is empty.
    virtual i32 FindTechnique(KZTechniqueAttributes wanted) const;
    // Copies the current frame's sun.
    virtual void UpdateShaderConstants();
    const KZModelLight& GetLight() const { return mLight; }

protected:
    // Returns the variant of the forward techniques that matches the graphics quality.
    static const char* GetLightingVariant();

private:
    struct Technique {
        KZTechniqueAttributes mAttributes;
        i32 mIndex;
        KZString mName;
    };

    KZArray<Technique> mTechniques;
    KZModelLight mLight;

    KZ_CLASS(KZGrannyDrawableBase, KZPositionedDrawable)
};
