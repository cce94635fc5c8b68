#pragma once

// Collects a movie's triangles into a draw list, from back to front and clipped by masks. Consecutive objects
// with the same image share a batch. Unchanged parts are copied from the previous list.

#include "host/movies/displayobject.h"

namespace host::movies {

class Atlas;

class Painter {
public:
    Painter(DrawList& list, std::shared_ptr<const DrawList> last, Atlas& atlas);

    void Paint(DisplayObject& object, const Matrix& parentMatrix, f32 parentAlpha);

private:
    bool CopyFromLast(DisplayObject& object, const Matrix& matrix, f32 alpha);
    void Remember(DisplayObject& object, const Matrix& matrix, f32 alpha, u32 vertexBegin, u32 indexBegin);
    void Add(const Mesh& mesh, f32 alpha);
    void AddCut(const Mesh& mesh, size_t indexBegin, size_t indexEnd, f32 alpha);
    void AddIndices(const u32* indices, size_t count, u32 offset);
    void SetImage(const std::shared_ptr<const Image>& image);

    DrawList& mList;
    std::shared_ptr<const DrawList> mLast;
    Atlas& mAtlas;
    std::vector<std::vector<Point>> mMasks; // convex outlines in pixels
};

} // namespace host::movies
