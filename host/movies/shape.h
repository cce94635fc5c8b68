#pragma once

// The figures that shapes and masks consist of, and their triangles. Edges are anti-aliased by a rim that
// fades over one pixel. Upright rectangles snap to whole pixels, so that thin borders stay crisp at every
// resolution.

#include "host/movies/mesh.h"

#include <optional>

namespace host::movies {

class Atlas;

struct Figure {
    enum class Kind : u8 {
        Rectangle, // points: upper left, lower right
        Polygon,   // convex
        Line,
    };

    Kind kind = Kind::Rectangle;
    std::vector<Point> points;
    std::optional<Point> centre; // set for a line that is an arc, whose fill is the sector
    f32 radius = 0.0f;           // the radius of a rectangle's corners
    f32 softness = 0.0f;         // the width of the edge's fade, for shadows and glows
    std::optional<u32> fill;
    std::optional<u32> fillEnd; // the colour at the lower edge of a gradient fill
    std::optional<u32> stroke;  // drawn inside the outline
    f32 strokeWidth = 1.0f;

    bool IsVisible() const { return stroke || (fill && (kind != Kind::Line || centre)); }
    // Returns the convex outline in clockwise order. A line has none.
    std::vector<Point> GetOutline(const Matrix& matrix) const;
    void BuildMesh(const Matrix& matrix, Atlas& atlas, Mesh& mesh) const;

private:
    struct Box;
    void AddSector(const Matrix& matrix, Mesh& mesh) const;
    void AddFrame(const Box& box, f32 thickness, u32 from, u32 to, Atlas& atlas, Mesh& mesh) const;
};

bool IsInside(const std::vector<Point>& convexOutline, Point point);

} // namespace host::movies
