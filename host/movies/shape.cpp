/*
 * Turns figures into triangles at pixel positions. BuildMesh picks the route: rectangles with
 * moderate corners become nine stretched quads that show a corner picture from the atlas, and
 * other figures become an outline that Tessellator surrounds with bands fading to transparent,
 * which smooths the edges. A filled arc first gets a fan around its centre. GetOutline makes every
 * outline clockwise, on which both the outward normals and IsInside depend. Each batch of
 * triangles ends with FinishPart, which receives the atlas page or null.
 */
#include "host/movies/shape.h"

#include "host/movies/atlas.h"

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

// The largest corner radius, border and soft edge that are drawn from the atlas.
constexpr f32 cMostPixels = 200.0f;

// Mixes each of the four bytes separately and rounds to nearest: halfway from 0 to 255 is 128. The
// share must lie between 0 and 1, or a byte could spill into its neighbour.
u32 MixColors(u32 from, u32 to, f32 share) {
    if (from == to)
        return from;
    u32 color = 0;
    for (u32 shift = 0; shift < 32; shift += 8) {
        const f32 first = f32(from >> shift & 0xFF);
        color |= u32(first + (f32(to >> shift & 0xFF) - first) * share + 0.5f) << shift;
    }
    return color;
}

// Coinciding points have no edge between them, and therefore no normal.
bool IsApart(Point a, Point b) {
    // The distance is the sum of both axes, in pixels, which avoids a square root.
    return std::abs(a.x - b.x) + std::abs(a.y - b.y) > 1e-3f;
}

// Returns the outward normal of an edge of a clockwise outline, with y pointing down.
Point GetNormal(Point from, Point to) {
    // A top edge that runs right, from (0, 0) to (10, 0), gives (0, -1), which is up and so
    // outward. A counter-clockwise outline would get normals that point inward.
    const Point along = to - from;
    const f32 length = std::sqrt(Dot(along, along));
    return length > 0.0f ? Point{along.y / length, -along.x / length} : Point{};
}

// Tessellates polygons and lines as bands that follow the points at given outward distances.
class Tessellator {
public:
    // Keeps references to the mesh and the points, so both must outlive it. The points must not
    // change afterwards, because the mitre vectors are computed once, here.
    Tessellator(Mesh& mesh, const std::vector<Point>& points, bool isClosed)
        : mMesh(mesh), mPoints(points), mIsClosed(isClosed) {
        // Compute each point's mitre vector, which moves both adjoining edges outwards by one unit. Its
        // length is limited at sharp corners.
        const size_t count = points.size();
        for (size_t i = 0; i < count; ++i) {
            // The two ends of an open line have one edge each, so their sum is already a unit
            // normal and needs no scaling.
            const bool isEnd = !isClosed && (i == 0 || i + 1 == count);
            const Point before =
                i == 0 && !isClosed ? Point{} : GetNormal(points[(i + count - 1) % count], points[i]);
            const Point after =
                i + 1 == count && !isClosed ? Point{} : GetNormal(points[i], points[(i + 1) % count]);
            const Point sum = before + after;
            const f32 square = Dot(sum, sum);
            // Dividing by the squared length makes the shift along either normal exactly one. At a
            // right angle the normals (0, -1) and (1, 0) add up to (1, -1), with square 2 and
            // factor 1. Sharper corners stop at factor 1.5, and opposite normals cancel out, which
            // leaves the point in place.
            mWays.push_back(sum * (isEnd ? 1.0f : square > 0.0f ? std::min(2.0f / square, 1.5f) : 0.0f));
        }
    }

    // Adds the points, offset by the distance, and returns the index of the first.
    u32 AddPoints(f32 distance, u32 color) {
        // One vertex per point, in order and without gaps, so that AddBand can pair two rows by
        // index alone.
        const u32 first = u32(mMesh.vertices.size());
        for (size_t i = 0; i < mPoints.size(); ++i) {
            const Point point = mPoints[i] + mWays[i] * distance;
            mMesh.vertices.push_back({point.x, point.y, cPlain, cPlain, color});
        }
        return first;
    }

    // Joins two rows made by AddPoints with two triangles per edge. A closed outline also joins
    // the last point to the first.
    void AddBand(u32 outer, u32 inner) {
        const u32 count = u32(mPoints.size());
        // Adding on the left instead of subtracting on the right keeps the unsigned count from
        // wrapping around when there are no points.
        for (u32 i = 0; i + (mIsClosed ? 0 : 1) < count; ++i) {
            const u32 next = (i + 1) % count;
            mMesh.indices.insert(mMesh.indices.end(),
                                 {outer + i, outer + next, inner + next, outer + i, inner + next, inner + i});
        }
    }

    // A fan from the first vertex, which covers the shape properly only if it is convex. Four
    // points give the triangles 0, 1, 2 and 0, 2, 3.
    void Fill(u32 first) {
        for (u32 i = 2; i < mPoints.size(); ++i)
            mMesh.indices.insert(mMesh.indices.end(), {first, first + i - 1, first + i});
    }

private:
    Mesh& mMesh;
    const std::vector<Point>& mPoints;
    std::vector<Point> mWays;
    const bool mIsClosed;
};

// Adds an anti-aliased band between two distances. A band that is thinner than a pixel is drawn one pixel
// wide, but fainter.
void AddStroke(Tessellator& tessellator, f32 outer, f32 thickness, u32 color) {
    // A thickness of 0.25 is drawn one pixel wide at a quarter of the opacity, so thin lines fade
    // instead of breaking up.
    const u32 middle = Fade(color, std::min(thickness, 1.0f));
    const f32 width = std::max(thickness, 1.0f);
    // Rows run from outside to inside, with a fade of one pixel centred on each border. For
    // thickness 4 and outer 2 they lie at 2.5, 1.5, -1.5 and -2.5, and the first and last are
    // transparent.
    const u32 outerEdge = tessellator.AddPoints(outer + 0.5f, Fade(color, 0.0f));
    u32 inside = tessellator.AddPoints(outer - 0.5f, middle);
    tessellator.AddBand(outerEdge, inside);
    // At a width of one pixel the second solid row would coincide with the first, so it is left
    // out.
    if (width > 1.0f) {
        const u32 end = tessellator.AddPoints(outer - width + 0.5f, middle);
        tessellator.AddBand(inside, end);
        inside = end;
    }
    tessellator.AddBand(inside, tessellator.AddPoints(outer - width - 0.5f, Fade(color, 0.0f)));
}

void AddCorner(std::vector<Point>& outline, Point center, f32 radius, f32 startAngle) {
    // The number of steps grows with the square root of the radius: 100 pixels give 20 steps.
    // Small corners still get 4, and the largest stop at 64.
    const int steps = int(std::clamp(std::sqrt(radius) * 2.0f, 4.0f, 64.0f));
    for (int i = 0; i <= steps; ++i) {
        const f32 angle = startAngle + std::numbers::pi_v<f32> / 2.0f * f32(i) / f32(steps);
        const Point point = center + Point{std::cos(angle), std::sin(angle)} * radius;
        // Neighbouring corners meet in one point when the radius is half a side, and the last can
        // meet the first. A repeated point would make an edge without a normal.
        if (outline.empty() || (IsApart(point, outline.back()) && IsApart(point, outline.front())))
            outline.push_back(point);
    }
}

} // namespace

// A rectangle at its on-screen size, before rotation.
struct Figure::Box {
    Box(const Figure& figure, const Matrix& toPixels) : matrix(toPixels), isUpright(toPixels.IsUpright()) {
        // The lower limit keeps ToPixels from dividing by zero when an object is scaled to
        // nothing.
        scale = std::max(matrix.GetScale(), 1e-6f);
        from = figure.points[0] * scale;
        to = figure.points[1] * scale;
        // An upright box is held in final pixels and rounded to whole ones, which keeps its edges
        // sharp. Otherwise it is only scaled here, and ToPixels applies the rest of the matrix.
        if (isUpright) {
            from = matrix.Apply(figure.points[0]);
            to = matrix.Apply(figure.points[1]);
            from = {std::round(from.x), std::round(from.y)};
            to = {std::round(to.x), std::round(to.y)};
        }
        // Opposite corners may not overlap, so a 40 by 20 box with radius 15 gets 10.
        radius = std::min({figure.radius * scale, (to.x - from.x) / 2.0f, (to.y - from.y) / 2.0f});
    }

    Point ToPixels(Point point) const { return isUpright ? point : matrix.Apply(point * (1.0f / scale)); }
    // Rounding can make a thin upright box empty: edges at 10.1 and 10.4 both land on 10.
    bool IsEmpty() const { return to.x <= from.x || to.y <= from.y; }

    // Refers to the caller's matrix, so a box must not outlive it.
    const Matrix& matrix;
    bool isUpright;
    f32 scale;
    Point from;
    Point to;
    f32 radius;
};

// Returns pixel positions without a repeated end point of its own making. Lines have no area and
// give an empty list.
std::vector<Point> Figure::GetOutline(const Matrix& matrix) const {
    std::vector<Point> outline;
    if (kind == Kind::Rectangle) {
        const Box box(*this, matrix);
        const f32 r = box.radius;
        if (r <= 0.0f) {
            outline = {box.from, {box.to.x, box.from.y}, box.to, {box.from.x, box.to.y}};
        } else {
            const f32 quarter = std::numbers::pi_v<f32> / 2.0f;
            // The corners go clockwise from the top left. With y pointing down, rising angles turn
            // clockwise too, so this one runs from the left side up to the top.
            AddCorner(outline, {box.from.x + r, box.from.y + r}, r, 2.0f * quarter);
            AddCorner(outline, {box.to.x - r, box.from.y + r}, r, 3.0f * quarter);
            AddCorner(outline, {box.to.x - r, box.to.y - r}, r, 0.0f);
            AddCorner(outline, {box.from.x + r, box.to.y - r}, r, quarter);
        }
        for (Point& point : outline)
            point = box.ToPixels(point);
    } else if (kind == Kind::Polygon) {
        for (const Point point : points)
            outline.push_back(matrix.Apply(point));
    }
    // The sum is twice the signed area, positive for clockwise with y down: (0, 0), (10, 0), (10,
    // 10), (0, 10) gives 200. A mirroring matrix or a polygon listed the other way round makes it
    // negative, and the order is reversed.
    f32 area = 0.0f;
    for (size_t i = 0; i < outline.size(); ++i) {
        const Point next = outline[(i + 1) % outline.size()];
        area += outline[i].x * next.y - next.x * outline[i].y;
    }
    if (area < 0.0f)
        std::reverse(outline.begin(), outline.end());
    return outline;
}

// A sector of more than half a circle is not convex, so it is a fan around its centre.
void Figure::AddSector(const Matrix& matrix, Mesh& mesh) const {
    // The centre becomes vertex `first`, and point i follows at first + 1 + i. Both `centre` and
    // `fill` must be set, as they are read without a check.
    const u32 first = u32(mesh.vertices.size());
    const auto addVertex = [&](Point point) {
        const Point pixel = matrix.Apply(point);
        mesh.vertices.push_back({pixel.x, pixel.y, cPlain, cPlain, *fill});
    };
    addVertex(*centre);
    for (u32 i = 0; i < points.size(); ++i) {
        addVertex(points[i]);
        if (i > 0)
            mesh.indices.insert(mesh.indices.end(), {first, first + i, first + i + 1});
    }
    mesh.FinishPart(nullptr);
}

void Figure::BuildMesh(const Matrix& matrix, Atlas& atlas, Mesh& mesh) const {
    // The sector only fills the arc. Its stroke comes from the line code further down, so there is
    // no return here.
    if (centre && fill)
        AddSector(matrix, mesh);
    if (kind == Kind::Rectangle) {
        const Box box(*this, matrix);
        if (box.IsEmpty())
            return;
        // Larger corners would fill the atlas; they are drawn as polygons.
        if (box.radius <= cMostPixels) {
            if (fill)
                AddFrame(box, 0.0f, *fill, fillEnd.value_or(*fill), atlas, mesh);
            // Added after the fill, so the border lies on top. The thickness is rounded to whole
            // pixels: a width of 1 at scale 1.4 stays 1, and at scale 1.6 it becomes 2.
            if (stroke) {
                const f32 thickness = std::clamp(std::round(strokeWidth * box.scale), 1.0f, cMostPixels);
                AddFrame(box, thickness, *stroke, *stroke, atlas, mesh);
            }
            return;
        }
    }

    std::vector<Point> outline = GetOutline(matrix);
    if (kind == Kind::Line) {
        for (const Point point : points) {
            const Point pixel = matrix.Apply(point);
            // Points that coincide on screen are dropped, as happens when a line is scaled down,
            // because they would leave an edge without a direction.
            if (outline.empty() || IsApart(pixel, outline.back()))
                outline.push_back(pixel);
        }
    }
    // A line that returns to its start, such as a full circle from an arc, counts as closed, so
    // the seam gets a mitre like any other point.
    const bool isClosed =
        kind == Kind::Polygon || (outline.size() > 3 && !IsApart(outline.front(), outline.back()));
    // The edge from last to first is implied in a closed outline, so the repeated end point has to
    // go.
    if (isClosed && outline.size() > 3 && !IsApart(outline.front(), outline.back()))
        outline.pop_back();
    if (outline.size() < (kind == Kind::Line ? 2 : 3))
        return;
    Tessellator tessellator(mesh, outline, isClosed);
    if (fill && kind != Kind::Line) {
        // The fade is centred on the outline, half a pixel to each side, and the fan fills what
        // lies within the inner row.
        const u32 edge = tessellator.AddPoints(0.5f, Fade(*fill, 0.0f));
        const u32 inside = tessellator.AddPoints(-0.5f, *fill);
        tessellator.AddBand(edge, inside);
        tessellator.Fill(inside);
    }
    if (stroke) {
        const f32 thickness = strokeWidth * matrix.GetScale();
        // A polygon's stroke starts at its outline and grows inward, while a line's is centred:
        // thickness 4 reaches from 2 to -2. The minimum of one pixel matches the width that
        // AddStroke draws.
        AddStroke(tessellator, kind == Kind::Polygon ? 0.0f : std::max(thickness, 1.0f) / 2.0f, thickness,
                  *stroke);
    }
    mesh.FinishPart(nullptr);
}

// Adds nine quads. The corners show mirrored copies of one corner image, and the edges stretch its last row
// and column.
void Figure::AddFrame(const Box& box, f32 thickness, u32 from, u32 to, Atlas& atlas, Mesh& mesh) const {
    // An edge is at least one pixel soft, which serves as its smoothing.
    const f32 soft = std::clamp(softness * box.scale, 1.0f, cMostPixels);
    // An upright box with square corners already ends on whole pixels, so a single quad without
    // the atlas is enough. A gradient still needs the rows below, since this quad has one colour.
    const bool isPlain = thickness == 0.0f && box.radius <= 0.0f && soft == 1.0f && box.isUpright;
    if (isPlain && from == to) {
        mesh.AddQuad({box.from, {box.to.x, box.from.y}, box.to, {box.from.x, box.to.y}}, {cPlain, cPlain},
                     {cPlain, cPlain}, from);
        mesh.FinishPart(nullptr);
        return;
    }
    const AtlasPicture& corner = atlas.FindCorner(std::max(box.radius, 0.0f), thickness, soft);
    // The frame is larger than the box by this margin, which gives the soft edge room outside it.
    const f32 margin = Atlas::GetMargin(soft);
    const Point first = box.from - Point{margin, margin};
    const Point last = box.to + Point{margin, margin};
    // Stops at the centre of the picture's last pixel, so that stretching repeats it without
    // blending in what lies beside it. On small boxes each corner takes half the frame instead. A
    // picture 20 wide in a frame 100 wide gives columns at 0, 19.5, 80.5 and 100.
    const Point inner = {std::min(corner.width - 0.5f, (last.x - first.x) / 2.0f),
                         std::min(corner.height - 0.5f, (last.y - first.y) / 2.0f)};
    const f32 xs[4] = {first.x, first.x + inner.x, last.x - inner.x, last.x};
    const f32 ys[4] = {first.y, first.y + inner.y, last.y - inner.y, last.y};
    // Running up and back down mirrors the picture, and the equal middle values stretch one column
    // of it across the edge.
    const f32 us[4] = {0.0f, inner.x, inner.x, 0.0f};
    const f32 vs[4] = {0.0f, inner.y, inner.y, 0.0f};
    const u32 base = u32(mesh.vertices.size());
    for (u32 row = 0; row < 4; ++row) {
        // The gradient spans the box without its margin, where the clamp holds the end colours.
        // BuildMesh has ruled out empty boxes, so the height is not zero.
        const f32 share = std::clamp((ys[row] - box.from.y) / (box.to.y - box.from.y), 0.0f, 1.0f);
        const u32 color = MixColors(from, to, share);
        for (u32 column = 0; column < 4; ++column) {
            const Point point = box.ToPixels({xs[column], ys[row]});
            mesh.vertices.push_back({point.x, point.y, (f32(corner.x) + us[column]) * Atlas::cPixel,
                                     (f32(corner.y) + vs[row]) * Atlas::cPixel, color});
        }
    }
    for (u32 cell = 0; cell < 9; ++cell) {
        // Cell 4 is the middle one, which stays open in a border.
        if (cell == 4 && thickness > 0.0f)
            continue;
        // Finds the cell's top left vertex in the grid of four per row. Cell 5 is row 1, column 2,
        // so its quad uses vertices 6, 7, 11 and 10 from the base.
        const u32 a = base + cell / 3 * 4 + cell % 3;
        mesh.indices.insert(mesh.indices.end(), {a, a + 1, a + 5, a, a + 5, a + 4});
    }
    mesh.FinishPart(atlas.GetPage(corner.page));
}

// A point is inside if it lies on the inner side of every edge, or on the edge itself. For the
// edge (0, 0) to (10, 0), the point (5, 3) passes and (5, -3) fails. The outline must be convex
// and clockwise, as GetOutline orders it; an empty one contains every point.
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
