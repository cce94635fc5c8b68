#pragma once

#include "engine/allocator/kzcontainers.h"

#include "engine/math/kzvector.h"

// A path through control points: at parameter i it passes through point i.
template <class T>
class KZCurve {
public:
    virtual ~KZCurve() = default;

    virtual u32 GetNumControlPoints() const = 0;
    virtual const T& GetControlPoint(u32 index) const = 0;
    virtual T GetPosition(f32 parameter) const = 0;
    // Returns the parameter that is reached by moving a distance along the curve, clamped to the ends. A
    // negative distance moves backwards.
    virtual f32 GetParameterAtDistance(f32 parameter, f32 distance) const = 0;

    f32 GetMaxParameter() const {
        const u32 count = GetNumControlPoints();
        return count ? static_cast<f32>(count - 1) : 0.0f;
    }
};

// The uniform Catmull-Rom spline from p1 to p2, whose neighbours are p0 and p3. The fraction runs from 0 to
// 1.
template <class T>
struct KZCatmullRomImpl {
    static T Interpolate(const T& p0, const T& p1, const T& p2, const T& p3, f32 fraction);
};

// A curve with one segment between each pair of neighbouring control points. At the ends, the missing
// neighbour is mirrored. Even its queries are not thread-safe, because the first one after a change measures
// the curve.
template <class T, class Impl>
class KZMultipointSplineBaseCurve : public KZCurve<T> {
public:
    void RemoveAllControlPoints();
    void AddControlPoint(const T& point);
    // Call this after changing the control points.
    void MarkChanged();

    u32 GetNumControlPoints() const override { return static_cast<u32>(mPoints.size()); }
    const T& GetControlPoint(u32 index) const override { return mPoints[index]; }
    T GetPosition(f32 parameter) const override;
    f32 GetParameterAtDistance(f32 parameter, f32 distance) const override;

private:
    void Measure() const;

    KZArray<T> mPoints;
    mutable KZArray<f64> mLengths; // the length up to each sample; empty until measured
};

// Instantiated for KZVector3.
extern template class KZMultipointSplineBaseCurve<KZVector3, KZCatmullRomImpl<KZVector3>>;
