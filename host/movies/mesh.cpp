/*
 * Gathers vertices and indices for one object, and splits the indices into parts by image.
 */
#include "host/movies/mesh.h"

namespace host::movies {

void Mesh::Clear() {
    vertices.clear();
    indices.clear();
    parts.clear();
}

// Call this after adding the triangles of an image. A part stores only its end, so it begins where
// the previous one ended.
void Mesh::FinishPart(const std::shared_ptr<const Image>& image) {
    if (!parts.empty() && parts.back().image == image)
        parts.back().indexEnd = indices.size();
    else if (indices.size() > (parts.empty() ? 0 : parts.back().indexEnd))
        parts.push_back({image, indices.size()});
}

// Indices count from the start of the mesh: with 8 vertices present, the triangles are 8, 9, 10
// and 8, 10, 11.
void Mesh::AddQuad(const Point (&corners)[4], Point from, Point to, u32 color) {
    const u32 first = u32(vertices.size());
    const Vertex quad[] = {{corners[0].x, corners[0].y, from.x, from.y, color},
                           {corners[1].x, corners[1].y, to.x, from.y, color},
                           {corners[2].x, corners[2].y, to.x, to.y, color},
                           {corners[3].x, corners[3].y, from.x, to.y, color}};
    const u32 triangles[] = {first, first + 1, first + 2, first, first + 2, first + 3};
    vertices.insert(vertices.end(), std::begin(quad), std::end(quad));
    indices.insert(indices.end(), std::begin(triangles), std::end(triangles));
}

} // namespace host::movies
