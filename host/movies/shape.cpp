#include "host/movies/shape.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace host::movies {

namespace {

Point operator+(Point a, Point b) {
    return {a.x + b.x, a.y + b.y};
}
Point operator-(Point a, Point b) {
    return {a.x - b.x, a.y - b.y};
}
Point operator*(Point a, f32 factor) {
    return {a.x * factor, a.y * factor};
}
f32 Dot(Point a, Point b) {
    return a.x * b.x + a.y * b.y;
}

// The outward normal of an edge of a clockwise outline (y points down).
Point GetNormal(Point from, Point to) {
    const Point along = to - from;
    const f32 length = std::sqrt(Dot(along, along));
    return length > 0.0f ? Point{along.y / length, -along.x / length} : Point{};
}

// For each point, the way that moves both edges beside it outwards by one. Sharp corners are cut short.
std::vector<Point> GetOutwardWays(const std::vector<Point>& points, bool closed) {
    const size_t count = points.size();
    std::vector<Point> ways(count);
    for (size_t i = 0; i < count; ++i) {
        const bool isFirst = i == 0 && !closed;
        const bool isLast = i + 1 == count && !closed;
        const Point before = isFirst ? Point{} : GetNormal(points[(i + count - 1) % count], points[i]);
        const Point after = isLast ? Point{} : GetNormal(points[i], points[(i + 1) % count]);
        const Point sum = before + after;
        const f32 square = Dot(sum, sum);
        const f32 factor = isFirst || isLast ? 1.0f : square > 0.0f ? std::min(2.0f / square, 1.5f) : 0.0f;
        ways[i] = sum * factor;
    }
    return ways;
}

class Tessellator {
public:
    Tessellator(Mesh& mesh, const std::vector<Point>& points, bool closed)
        : mMesh(mesh), mPoints(points), mWays(GetOutwardWays(points, closed)), mIsClosed(closed) {
        const auto [top, bottom] =
            std::minmax_element(points.begin(), points.end(), [](Point a, Point b) { return a.y < b.y; });
        mTop = top->y;
        mHeight = std::max(bottom->y - top->y, 1e-3f);
    }

    void SetColor(u32 from, u32 to) {
        mFrom = from;
        mTo = to;
    }

    void Fill(f32 offset) {
        const u32 first = AddPoints(offset, 1.0f);
        for (u32 i = 2; i < mPoints.size(); ++i)
            mMesh.indices.insert(mMesh.indices.end(), {first, first + i - 1, first + i});
    }

    // A band along the outline, between two distances outwards from it.
    void AddBand(f32 outerOffset, f32 outerAlpha, f32 innerOffset, f32 innerAlpha) {
        const u32 outer = AddPoints(outerOffset, outerAlpha);
        const u32 inner = AddPoints(innerOffset, innerAlpha);
        const u32 count = u32(mPoints.size());
        for (u32 i = 0; i + (mIsClosed ? 0 : 1) < count; ++i) {
            const u32 next = (i + 1) % count;
            mMesh.indices.insert(mMesh.indices.end(),
                                 {outer + i, outer + next, inner + next, outer + i, inner + next, inner + i});
        }
    }

private:
    u32 AddPoints(f32 offset, f32 alpha) {
        const u32 first = u32(mMesh.vertices.size());
        for (size_t i = 0; i < mPoints.size(); ++i) {
            const Point point = mPoints[i] + mWays[i] * offset;
            mMesh.vertices.push_back({point.x, point.y, cPlain, cPlain, Fade(GetColor(point.y), alpha)});
        }
        return first;
    }

    u32 GetColor(f32 y) const {
        if (mFrom == mTo)
            return mFrom;
        const f32 share = std::clamp((y - mTop) / mHeight, 0.0f, 1.0f);
        u32 color = 0;
        for (u32 shift = 0; shift < 32; shift += 8) {
            const f32 from = f32(mFrom >> shift & 0xFF);
            const f32 to = f32(mTo >> shift & 0xFF);
            color |= u32(from + (to - from) * share + 0.5f) << shift;
        }
        return color;
    }

    Mesh& mMesh;
    const std::vector<Point>& mPoints;
    const std::vector<Point> mWays;
    const bool mIsClosed;
    f32 mTop;
    f32 mHeight;
    u32 mFrom = cWhite;
    u32 mTo = cWhite;
};

// Points that coincide have no edge between them, and so no way outwards.
bool IsApart(Point a, Point b) { return std::abs(a.x - b.x) + std::abs(a.y - b.y) > 1e-3f; }

void AddCorner(std::vector<Point>& outline, Point center, Point radius, f32 startAngle) {
    const f32 quarter = std::numbers::pi_v<f32> / 2.0f;
    const f32 largest = std::max({radius.x, radius.y, 0.5f});
    // No chord strays further than a tenth of a pixel from the arc.
    const int steps = int(std::ceil(quarter / (2.0f * std::acos(1.0f - 0.1f / largest))));
    for (int i = 0; i <= steps; ++i) {
        const f32 angle = startAngle + quarter * f32(i) / f32(steps);
        const Point point = {center.x + radius.x * std::cos(angle), center.y + radius.y * std::sin(angle)};
        if (outline.empty() || (IsApart(point, outline.back()) && IsApart(point, outline.front())))
            outline.push_back(point);
    }
}

} // namespace

std::vector<Point> Figure::GetOutline(const Matrix& matrix) const {
    std::vector<Point> outline;
    if (kind == Kind::Polygon) {
        for (const Point point : points)
            outline.push_back(matrix.Apply(point));
        f32 area = 0.0f;
        for (size_t i = 0; i < outline.size(); ++i) {
            const Point next = outline[(i + 1) % outline.size()];
            area += outline[i].x * next.y - next.x * outline[i].y;
        }
        if (area < 0.0f)
            std::reverse(outline.begin(), outline.end());
    }
    if (kind != Kind::Rectangle)
        return outline;

    // Corners are rounded before the rectangle is turned, but at the size that is seen.
    const bool isUpright = matrix.IsUpright();
    const Point scale = isUpright ? Point{matrix.a, matrix.d} : Point{matrix.GetScale(), matrix.GetScale()};
    Point from = isUpright ? matrix.Apply(points[0]) : points[0] * scale.x;
    Point to = isUpright ? matrix.Apply(points[1]) : points[1] * scale.x;
    if (isUpright) {
        from = {std::round(from.x), std::round(from.y)};
        to = {std::round(to.x), std::round(to.y)};
    }
    // A soft edge reaches inwards by half its width, which corners must leave room for.
    const f32 rounded = std::max(radius, softness * 0.55f);
    const Point rounding = {std::min(rounded * scale.x, (to.x - from.x) / 2.0f),
                            std::min(rounded * scale.y, (to.y - from.y) / 2.0f)};
    if (rounding.x <= 0.0f || rounding.y <= 0.0f) {
        outline = {from, {to.x, from.y}, to, {from.x, to.y}};
    } else {
        const f32 quarter = std::numbers::pi_v<f32> / 2.0f;
        AddCorner(outline, from + rounding, rounding, 2.0f * quarter);
        AddCorner(outline, {to.x - rounding.x, from.y + rounding.y}, rounding, 3.0f * quarter);
        AddCorner(outline, to - rounding, rounding, 0.0f);
        AddCorner(outline, {from.x + rounding.x, to.y - rounding.y}, rounding, quarter);
    }
    if (!isUpright && scale.x > 0.0f) {
        for (Point& point : outline)
            point = matrix.Apply(point * (1.0f / scale.x));
        if (matrix.a * matrix.d < matrix.b * matrix.c)
            std::reverse(outline.begin(), outline.end());
    }
    return outline;
}

void Figure::BuildMesh(const Matrix& matrix, Mesh& mesh) const {
    const f32 scale = matrix.GetScale();
    if (kind == Kind::Line) {
        std::vector<Point> line;
        for (const Point point : points) {
            const Point pixel = matrix.Apply(point);
            if (line.empty() || IsApart(pixel, line.back()))
                line.push_back(pixel);
        }
        const bool isClosed = line.size() > 3 && !IsApart(line.front(), line.back());
        if (isClosed)
            line.pop_back();
        if (line.size() < 2 || !stroke)
            return;
        Tessellator tessellator(mesh, line, isClosed);
        tessellator.SetColor(*stroke, *stroke);
        // Thinner than a pixel is a pixel's width, fainter.
        const f32 thickness = strokeWidth * scale;
        const f32 half = std::max(thickness, 1.0f) / 2.0f;
        const f32 strength = std::min(thickness, 1.0f);
        tessellator.AddBand(half + 0.5f, 0.0f, half - 0.5f, strength);
        if (half > 0.5f)
            tessellator.AddBand(half - 0.5f, strength, 0.5f - half, strength);
        tessellator.AddBand(0.5f - half, strength, -half - 0.5f, 0.0f);
        return;
    }

    const std::vector<Point> outline = GetOutline(matrix);
    if (outline.size() < 3)
        return;
    Tessellator tessellator(mesh, outline, true);
    const bool hasCrispEdges = kind == Kind::Rectangle && outline.size() == 4 && matrix.IsUpright();
    if (fill) {
        tessellator.SetColor(*fill, fillEnd.value_or(*fill));
        const f32 soft = softness * scale;
        if (soft > 1.0f) {
            // A few bands make the fading smooth: it starts and ends slowly.
            constexpr int cBands = 6;
            const auto getAlpha = [](int band) {
                const f32 share = f32(band) / cBands;
                return share * share * (3.0f - 2.0f * share);
            };
            for (int band = 0; band < cBands; ++band) {
                tessellator.AddBand(soft * (0.5f - f32(band) / cBands), getAlpha(band),
                                    soft * (0.5f - f32(band + 1) / cBands), getAlpha(band + 1));
            }
            tessellator.Fill(-soft / 2.0f);
        } else if (hasCrispEdges) {
            tessellator.Fill(0.0f);
        } else {
            tessellator.AddBand(0.5f, 0.0f, -0.5f, 1.0f);
            tessellator.Fill(-0.5f);
        }
    }
    if (stroke) {
        tessellator.SetColor(*stroke, *stroke);
        const f32 thickness = std::max(std::round(strokeWidth * scale), 1.0f);
        if (hasCrispEdges) {
            tessellator.AddBand(0.0f, 1.0f, -thickness, 1.0f);
            return;
        }
        tessellator.AddBand(0.5f, 0.0f, -0.5f, 1.0f);
        if (thickness > 1.0f)
            tessellator.AddBand(-0.5f, 1.0f, 0.5f - thickness, 1.0f);
        tessellator.AddBand(0.5f - thickness, 1.0f, -0.5f - thickness, 0.0f);
    }
}

bool IsInside(const std::vector<Point>& convexOutline, Point point) {
    for (size_t i = 0; i < convexOutline.size(); ++i) {
        const Point from = convexOutline[i];
        const Point to = convexOutline[(i + 1) % convexOutline.size()];
        if ((to.x - from.x) * (point.y - from.y) < (to.y - from.y) * (point.x - from.x))
            return false;
    }
    return true;
}

} // namespace host::movies
