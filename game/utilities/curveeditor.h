#pragma once

// Holds one camera path: the control points of a curve, and up to two points to look at on the way. The gameplay
// mode creates the only instance, and uses it to load the curves of its flythroughs. Use it only in the Update job.

#include "engine/assets/kzasset.h"
#include "engine/core/kzgameobject.h"
#include "engine/math/kzcurve.h"

struct CurveEditorSettings;
class KZGameCamera;

using CameraCurve = KZMultipointSplineBaseCurve<KZVector3, KZCatmullRomImpl<KZVector3>>;

// Eases from 0 to 1 while x goes from one edge to the other.
f32 SmootherStep(f32 edge0, f32 edge1, f32 x);

class CurveEditor : public KZGameObject {
public:
    ~CurveEditor() override;

    // Reads a loaded asset into the only instance. Returns false if the asset is missing or damaged.
    static bool LoadCurve(const KZString& assetName);

    // Returns points at equal distances between two parameters of the curve.
    void SampleCurve(KZArray<KZVector3>* out, f32 first, f32 last);
    void ResampleCurve();
    void ClearCurve();
    void ClearLookAt();

    const CameraCurve& GetCurve() const { return mCurve; }
    const KZArray<KZVector3>& GetSampledPoints() const { return mSampledPoints; }
    u32 GetLookAtCount() const { return mLookAtCount; }
    const KZVector3& GetLookAtPoint(u32 index) const { return mLookAtPoints[index]; }

    void Initialize() override;
    void OnLoadComplete() override;
    void Update(f32 deltaTime) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    KZSafePtr<KZGameCamera> mFlyCamera;
    KZSafePtr<KZAsset> mSettingsAsset; // holds a reference
    KZSafePtr<CurveEditorSettings> mSettings;

    u32 mLookAtCount = 0;
    u32 mNextLookAt = 0; // the index of the point that a new one replaces
    KZVector3 mLookAtPoints[2];
    KZArray<KZVector3> mControlPoints;
    KZArray<KZVector3> mSampledPoints;
    CameraCurve mCurve;

    KZ_CLASS(CurveEditor, KZGameObject)
};

extern CurveEditor* gpCurveEditor;
