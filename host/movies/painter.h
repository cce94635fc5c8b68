#pragma once

// Gathers the triangles of a movie into a draw list: back to front, cut by masks, neighbours with the same
// image joined into one batch.

#include "host/movies/displayobject.h"

namespace host::movies {

class Atlas;

class Painter {
public:
    Painter(DrawList& list, Atlas& atlas) : mList(list), mAtlas(atlas) {}

    void Paint(DisplayObject& object, const Matrix& parentMatrix, f32 parentAlpha);

private:
    void Add(const Mesh& mesh, f32 alpha);
    void AddCut(const Mesh& mesh, size_t indexBegin, size_t indexEnd, f32 alpha);
    void SetImage(const std::shared_ptr<const Image>& image);

    DrawList& mList;
    Atlas& mAtlas;
    std::vector<std::vector<Point>> mMasks; // convex outlines in pixels
};

} // namespace host::movies
