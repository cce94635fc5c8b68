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
    // The parameter reached by moving a distance along the curve, backwards when it is negative; at most that
    // of an end.
    virtual f32 GetParameterAtDistance(f32 parameter, f32 distance) const = 0;

    f32 GetMaxParameter() const {
        const u32 count = GetNumControlPoints();
        return count ? static_cast<f32>(count - 1) : 0.0f;
    }
};

// The uniform Catmull-Rom spline between p1 and p2, with their neighbours p0 and p3; fraction from 0 to 1.
template <class T>
struct KZCatmullRomImpl {
    static T Interpolate(const T& p0, const T& p1, const T& p2, const T& p3, f32 fraction);
};

// A curve made of one piece between each two neighbouring control points. At the ends the missing neighbour
// is mirrored. Used by one thread at a time, since the first question after a change measures the curve.
template <class T, class Impl>
class KZMultipointSplineBaseCurve : public KZCurve<T> {
public:
    void RemoveAllControlPoints();
    void AddControlPoint(const T& point);
    // Call it once the control points are as they shall be.
    void MarkChanged();

    u32 GetNumControlPoints() const override { return static_cast<u32>(mPoints.size()); }
    const T& GetControlPoint(u32 index) const override { return mPoints[index]; }
    T GetPosition(f32 parameter) const override;
    f32 GetParameterAtDistance(f32 parameter, f32 distance) const override;

private:
    void Measure() const;

    KZArray<T> mPoints;
    mutable KZArray<f64> mLengths; // from the start to each of the samples; empty until measured
};

// Instantiated for KZVector3.
extern template class KZMultipointSplineBaseCurve<KZVector3, KZCatmullRomImpl<KZVector3>>;
