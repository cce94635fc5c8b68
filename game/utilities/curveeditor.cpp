#include "game/utilities/curveeditor.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/kzgamecamera.h"
#include "game/utilities/curveeditorsettings.h"
#include "game/utilities/curvefollower.h"
#include "game/utilities/flycontroller.h"

#include <algorithm>

CurveEditor* gpCurveEditor = nullptr;

namespace {

constexpr u32 cVersion = 2;
constexpr f32 cSampleSpacing = 3.0f;
constexpr f32 cFlySpeed = 60.0f;
constexpr f32 cFlySensitivity = 0.0025f;

} // namespace

f32 SmootherStep(f32 edge0, f32 edge1, f32 x) {
    if (x >= edge1)
        return 1.0f;
    const f32 t = std::max((x - edge0) / (edge1 - edge0), 0.0f);
    return t * t * t * (t * (6.0f * t - 15.0f) + 10.0f);
}

void CurveEditor::Initialize() {
    KZ_ASSERT(!gpCurveEditor, "There should never be more than one CurveEditor object.");
    mFlyCamera = KZCreate<KZGameCamera>("FlyCam");
    auto* controller = mFlyCamera->AddComponent<FlyController>();
    controller->mSpeed = cFlySpeed;
    controller->mSensitivity = cFlySensitivity;
    mFlyCamera->AddComponent<CurveFollower>()->SetEnabled(false);
    mFlyCamera->SetUpdateEnabled(false);
    gpCurveEditor = this;

    mSettingsAsset = AddRequiredAsset("CurveEditor/settings.curveeditor");
    StartLoad();
}

CurveEditor::~CurveEditor() {
    if (gpCurveEditor == this)
        gpCurveEditor = nullptr;
    gpObjectManager->AddToDeleteList(mFlyCamera);
    if (mSettingsAsset)
        gpAssetManager->ReleaseAsset(mSettingsAsset->GetRadId());
}

void CurveEditor::OnLoadComplete() {
    if (const auto* asset = KZCheckedCast<KZSerializedDataAsset>(mSettingsAsset))
        mSettings = KZCheckedCast<CurveEditorSettings>(asset->GetObject());
}

void CurveEditor::Update(f32 deltaTime) {
    if (mSettings)
        UpdateComponents(deltaTime);
}

bool CurveEditor::LoadCurve(const KZString& assetName) {
    KZBinaryDataAsset* asset = nullptr;
    if (!gpCurveEditor || !gpAssetManager->GetLoadedAsset(assetName, &asset, false))
        return false;
    KZStream stream;
    stream.AttachBuffer(asset->GetData(), asset->GetStreamSize());
    KZSerializeContext context(assetName);
    CurveEditor* editor = gpCurveEditor; // As the pointer is set, the data is read into this object.
    const bool ok = KZSerializeContext::SerializeVersion(&context, &stream, false) &&
                    KZSerialize(&context, &stream, false, &editor) && editor && context.PostSerialize(false);
    gpAssetManager->ReleaseAsset(asset->GetRadId());
    return ok;
}

bool CurveEditor::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    const auto serialize = [&](auto&... values) {
        return (KZSerialize(context, stream, isWriting, &values) && ...);
    };
    u32 version = cVersion;
    if (!serialize(version) || version > cVersion)
        return false;
    if (!isWriting) {
        mControlPoints.clear();
        ClearLookAt();
    }
    if (!serialize(mControlPoints))
        return false;
    if (!isWriting)
        ResampleCurve();

    if (version == 1) {
        bool hasLookAt = false;
        const bool ok = serialize(hasLookAt, mLookAtPoints[0]);
        mLookAtCount = hasLookAt;
        return ok;
    }
    return version == 0 || serialize(mNextLookAt, mLookAtCount, mLookAtPoints[0], mLookAtPoints[1]);
}

void CurveEditor::SampleCurve(KZArray<KZVector3>* out, f32 first, f32 last) {
    mCurve.RemoveAllControlPoints();
    for (const KZVector3& point : mControlPoints)
        mCurve.AddControlPoint(point);
    mCurve.MarkChanged();

    out->clear();
    if (mControlPoints.size() == 1) {
        *out = mControlPoints;
        return;
    }
    // The parameter stops advancing at the end of the curve, and where control points coincide.
    for (f32 t = first, previous = first - 1.0f; t < last && t > previous;) {
        out->push_back(mCurve.GetPosition(t));
        previous = std::exchange(t, mCurve.GetParameterAtDistance(t, cSampleSpacing));
    }
}

void CurveEditor::ResampleCurve() {
    SampleCurve(&mSampledPoints, 0.0f, std::max(static_cast<f32>(mControlPoints.size()) - 1.0f, 0.0f));
}

void CurveEditor::ClearCurve() {
    mControlPoints.clear();
    ResampleCurve();
}

void CurveEditor::ClearLookAt() {
    mLookAtCount = mNextLookAt = 0;
    mLookAtPoints[0] = mLookAtPoints[1] = {};
}
