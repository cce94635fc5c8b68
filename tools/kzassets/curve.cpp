#include "tools/kzassets/curve.h"

#include "game/utilities/curveeditor.h"
#include "tools/json/jsonsource.h"
#include "tools/kzassets/bytes.h"

#include <algorithm>

namespace {

bool IsPoint(const Json::Value& value) {
    return value.isArray() && value.size() == 3 &&
           std::all_of(value.begin(), value.end(),
                       [](const Json::Value& number) { return number.isNumeric(); });
}

bool IsPointList(const Json::Value& value) {
    return value.isArray() && std::all_of(value.begin(), value.end(), &IsPoint);
}

// A point that is missing becomes the origin.
void AppendPoint(std::string* bytes, const Json::Value& point) {
    for (u32 axis = 0; axis < 3; ++axis)
        Append(bytes, point[axis].asFloat());
}

} // namespace

void CompileCurve(const std::filesystem::path& path, CompiledAsset* asset) {
    JsonSource source;
    if (!source.Read(path, &asset->mErrors))
        return;
    const Json::Value& root = source.GetRoot();
    const auto fail = [&](const Json::Value& place, const std::string& text) {
        asset->mErrors.push_back(source.MakeError(place, text));
    };
    if (!root.isObject() || !root.isMember("points"))
        return fail(root, "must be an object with \"points\"");
    const Json::Value& points = root["points"];
    const Json::Value& lookAt = root["lookAt"];
    for (const std::string& name : root.getMemberNames()) {
        if (name != "points" && name != "lookAt")
            fail(root[name], name + ": is no member of a curve");
    }
    if (!IsPointList(points) || points.size() < 2)
        fail(points, "points: must be a list of at least two [x, y, z]");
    if (!lookAt.isNull() && (!IsPointList(lookAt) || lookAt.size() > 2))
        fail(lookAt, "lookAt: must be a list of at most two [x, y, z]");
    if (!asset->mErrors.empty())
        return;

    // This is a stored pointer to a CurveEditor. The object itself cannot be made here, as it needs a camera.
    constexpr u32 cStreamVersion = 1, cCurveVersion = 2;
    constexpr u64 cPointerKey = 1;
    std::string* bytes = &asset->mBytes;
    Append(bytes, cStreamVersion);
    Append(bytes, cPointerKey);
    Append(bytes, CurveEditor::cTypeHash);
    Append(bytes, cCurveVersion);
    Append<u32>(bytes, points.size());
    for (const Json::Value& point : points)
        AppendPoint(bytes, point);
    Append<u32>(bytes, lookAt.size() % 2);
    Append<u32>(bytes, lookAt.size());
    AppendPoint(bytes, lookAt[0]);
    AppendPoint(bytes, lookAt[1]);
}
