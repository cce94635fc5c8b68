/*
 * Evaluates a spline through its control points and moves along it by distance. GetPosition blends
 * the four points around a segment. GetParameterAtDistance works on a table of lengths, which
 * Measure fills by sampling GetPosition on first use. The table is kept until MarkChanged empties
 * it, and adding a point does not do that by itself.
 */
#include "engine/math/kzcurve.h"

#include <algorithm>

namespace {

constexpr u32 cSamplesPerPiece = 16;

} // namespace

template <class T>
T KZCatmullRomImpl<T>::Interpolate(const T& p0, const T& p1, const T& p2, const T& p3, f32 fraction) {
    // Fraction 0 gives p1. At 1, a + b + c is 2 * (p2 - p1), and half of that added to p1 gives
    // p2.
    const T a = p2 - p0;
    const T b = p0 * 2.0f - p1 * 5.0f + p2 * 4.0f - p3;
    const T c = p1 * 3.0f - p0 - p2 * 3.0f + p3;
    return p1 + (a + (b + c * fraction) * fraction) * (0.5f * fraction);
}

template <class T, class Impl>
void KZMultipointSplineBaseCurve<T, Impl>::RemoveAllControlPoints() {
    mPoints.clear();
    MarkChanged();
}

template <class T, class Impl>
void KZMultipointSplineBaseCurve<T, Impl>::AddControlPoint(const T& point) {
    mPoints.push_back(point);
}

template <class T, class Impl>
void KZMultipointSplineBaseCurve<T, Impl>::MarkChanged() {
    mLengths.clear();
}

template <class T, class Impl>
T KZMultipointSplineBaseCurve<T, Impl>::GetPosition(f32 parameter) const {
    if (mPoints.size() < 2)
        return mPoints.empty() ? T() : mPoints[0];
    parameter = KZClamp(parameter, 0.0f, this->GetMaxParameter());
    const std::size_t last = mPoints.size() - 1;
    // The limit keeps the curve's end in the last segment: with 4 points, parameter 3 gives i = 2
    // and fraction 1.
    const std::size_t i = std::min(static_cast<std::size_t>(parameter), last - 1);
    const T& p1 = mPoints[i];
    const T& p2 = mPoints[i + 1];
    const T p0 = i > 0 ? mPoints[i - 1] : p1 * 2.0f - p2;
    const T p3 = i + 1 < last ? mPoints[i + 2] : p2 * 2.0f - p1;
    return Impl::Interpolate(p0, p1, p2, p3, parameter - static_cast<f32>(i));
}

template <class T, class Impl>
void KZMultipointSplineBaseCurve<T, Impl>::Measure() const {
    // Needs at least two points, which the caller ensures by returning early when the maximum
    // parameter is 0. Three points give 32 steps and 33 lengths.
    const u32 count = (this->GetNumControlPoints() - 1) * cSamplesPerPiece;
    mLengths.assign(1, 0.0);
    T previous = mPoints[0];
    for (u32 i = 1; i <= count; ++i) {
        const T position = GetPosition(static_cast<f32>(i) / cSamplesPerPiece);
        mLengths.push_back(mLengths.back() + (position - previous).Length());
        previous = position;
    }
}

template <class T, class Impl>
f32 KZMultipointSplineBaseCurve<T, Impl>::GetParameterAtDistance(f32 parameter, f32 distance) const {
    const f32 end = this->GetMaxParameter();
    parameter = KZClamp(parameter, 0.0f, end);
    if (end == 0.0f || distance == 0.0f)
        return parameter;
    if (mLengths.empty())
        Measure();

    const f32 sample = parameter * cSamplesPerPiece;
    const std::size_t i = std::min(static_cast<std::size_t>(sample), mLengths.size() - 2);
    const f64 length = std::lerp(mLengths[i], mLengths[i + 1], f64(sample) - f64(i)) + distance;
    if (distance > 0.0f && length >= mLengths.back())
        return end;
    if (distance < 0.0f && length <= 0.0)
        return 0.0f;
    // Find the first sample beyond the target in the direction of travel. This skips segments of zero length.
    const auto beyond = distance > 0.0f ? std::upper_bound(mLengths.begin(), mLengths.end(), length)
                                        : std::lower_bound(mLengths.begin(), mLengths.end(), length);
    // The checks above ensure that an entry exists on both sides of the target and that the two
    // differ. If entries 4 and 5 are 2.0 and 2.5, a target of 2.2 gives fraction 0.4 and parameter
    // 4.4 / 16 = 0.275.
    const f64 fraction = (length - beyond[-1]) / (beyond[0] - beyond[-1]);
    return static_cast<f32>((f64(beyond - mLengths.begin() - 1) + fraction) / cSamplesPerPiece);
}

template class KZMultipointSplineBaseCurve<KZVector3, KZCatmullRomImpl<KZVector3>>;
